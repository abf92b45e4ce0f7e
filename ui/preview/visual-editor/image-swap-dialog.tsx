import { ImageIcon, Upload } from "lucide-react";
import { useRef, useState } from "react";
import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import {
  maxUploadImageBytes,
  uploadImageName,
  uploadImageTypes,
} from "#bridge/shared/preview-page/image-upload.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#ui/kit/tabs.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { readAsDataUrl } from "#ui/machines/chat-stream/attachments.ts";
import { StyleToolPopover } from "./tool-popover.tsx";

interface ImageSwapDialogProps {
  currentSrc: string;
  isDynamicImage: boolean;
  onSwap(src: string, upload?: VisualEditingChange["imageUpload"]): void;
}

export function ImageSwapDialog({ currentSrc, isDynamicImage, onSwap }: ImageSwapDialogProps) {
  return (
    <StyleToolPopover icon={<ImageIcon />} title="Image Source" tooltip="Swap Image">
      {isDynamicImage && (
        <Banner variant="warn" className="text-small">
          This image has a dynamic source. Swapping will replace it with a static value.
        </Banner>
      )}
      <Tabs defaultValue="url" className="flex flex-col gap-3">
        <TabList>
          <Tab value="url">URL</Tab>
          <Tab value="upload">Upload</Tab>
        </TabList>
        <TabPanel value="url">
          <UrlForm currentSrc={currentSrc} onSwap={onSwap} />
        </TabPanel>
        <TabPanel value="upload">
          <UploadForm onSwap={onSwap} />
        </TabPanel>
      </Tabs>
      <div className="border-t pt-2 text-small text-2">
        Current source
        <div title={currentSrc} className="truncate font-mono text-micro text-1">
          {currentSrc || "none"}
        </div>
      </div>
    </StyleToolPopover>
  );
}

function UrlForm({ currentSrc, onSwap }: Pick<ImageSwapDialogProps, "currentSrc" | "onSwap">) {
  const [text, setText] = useState(currentSrc);
  const [error, setError] = useState<string>();
  const apply = () => {
    const url = text.trim();
    if (!url) setError("Please enter a URL.");
    else if (/^(?:https?:\/\/|\/)/i.test(url)) onSwap(url);
    else setError("Please enter a valid URL (https://...) or an absolute path (/...).");
  };
  return (
    <div className="flex flex-col gap-2">
      <Field label="Image URL" error={error}>
        <TextField
          mono
          value={text}
          onValueChange={(value) => {
            setText(value);
            setError(undefined);
          }}
          onKeyDown={({ key }) => key === "Enter" && apply()}
        />
      </Field>
      <Button onClick={apply}>Apply</Button>
    </div>
  );
}

function UploadForm({ onSwap }: Pick<ImageSwapDialogProps, "onSwap">) {
  const picker = useRef<HTMLInputElement>(null);
  const [outcome, setOutcome] = useState<{ fileName?: string; error?: string }>({});

  const upload = async (file: File): Promise<typeof outcome> => {
    const { name: fileName, type: mimeType, size } = file;
    if (!uploadImageTypes.has(mimeType))
      return { error: "Unsupported file type. Please use JPG, PNG, GIF, or WebP." };
    if (size > maxUploadImageBytes)
      return { error: "Image is too large (max 7.5 MB). Please choose a smaller file." };
    const base64Data = await readAsDataUrl(file).catch(() => null);
    if (base64Data === null)
      return { error: "Failed to read the file. Please try again or choose a different file." };
    onSwap(`/images/${uploadImageName(fileName)}`, { fileName, base64Data, mimeType });
    return { fileName };
  };

  return (
    <Field label="Upload Image" description="Supports: JPG, PNG, GIF, WebP" error={outcome.error}>
      <input
        ref={picker}
        hidden
        type="file"
        accept={[...uploadImageTypes.keys()].join(",")}
        onChange={({ target }) => {
          const file = target.files?.[0];
          // So that the same file can be chosen again.
          target.value = "";
          if (file) void upload(file).then(setOutcome);
        }}
      />
      <Button onClick={() => picker.current?.click()}>
        <Upload />
        <span className="truncate">{outcome.fileName ?? "Choose File"}</span>
      </Button>
    </Field>
  );
}
