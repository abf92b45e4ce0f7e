/*
 * Lets the user replace the picture of the picked component, by an address or by a file from the
 * disk. Both forms end in the same onSwap callback: the address form passes a source alone, the
 * upload form a path under /images/ together with the file's content. Each form checks its input
 * first and keeps its own error message, so onSwap is not called for input that was refused. The
 * dialog changes nothing itself; the caller shows and records the new source.
 */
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
import { readAsDataUrl } from "#ui/shared/chat-stream/attachments.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { StyleToolPopover } from "./tool-popover.tsx";

interface ImageSwapDialogProps {
  currentSrc: string;
  isDynamicImage: boolean;
  /**
   * With an upload, src is the path the picture is to have, and the upload carries the data to
   * show until then.
   */
  onSwap(src: string, upload?: VisualEditingChange["imageUpload"]): void;
}

/**
 * A dynamic image brings a warning but does not block the swap. An empty currentSrc is shown as a
 * translated "none".
 */
export function ImageSwapDialog({ currentSrc, isDynamicImage, onSwap }: ImageSwapDialogProps) {
  const { t } = useTranslator("home");
  return (
    <StyleToolPopover
      icon={<ImageIcon />}
      title={t("preview.visualEditor.imageSource")}
      tooltip={t("preview.visualEditor.swapImage")}
    >
      {isDynamicImage && (
        <Banner variant="warn" className="text-small">
          {t("preview.visualEditor.imageDynamicSourceSwapping")}
        </Banner>
      )}
      <Tabs defaultValue="url" className="flex flex-col gap-3">
        <TabList>
          <Tab value="url">URL</Tab>
          <Tab value="upload">{t("help.upload")}</Tab>
        </TabList>
        <TabPanel value="url">
          <UrlForm currentSrc={currentSrc} onSwap={onSwap} />
        </TabPanel>
        <TabPanel value="upload">
          <UploadForm onSwap={onSwap} />
        </TabPanel>
      </Tabs>
      <div className="border-t pt-2 text-small text-2">
        {t("preview.visualEditor.currentSource")}
        <div title={currentSrc} className="truncate font-mono text-micro text-1">
          {currentSrc || t("preview.visualEditor.none")}
        </div>
      </div>
    </StyleToolPopover>
  );
}

function UrlForm({ currentSrc, onSwap }: Pick<ImageSwapDialogProps, "currentSrc" | "onSwap">) {
  const { t } = useTranslator("home");
  // Takes currentSrc as its starting text when the form mounts; a later change of the prop does
  // not overwrite what the user typed.
  const [text, setText] = useState(currentSrc);
  const [error, setError] = useState<string>();
  const apply = () => {
    const url = text.trim();
    if (!url) setError(t("preview.visualEditor.pleaseEnterUrl"));
    else if (/^(?:https?:\/\/|\/)/i.test(url)) onSwap(url);
    else setError(t("preview.visualEditor.pleaseEnterValidUrl"));
  };
  return (
    <div className="flex flex-col gap-2">
      <Field label={t("preview.visualEditor.imageUrl")} error={error}>
        <TextField
          mono
          value={text}
          onValueChange={(value) => {
            // Typing clears the error, which comes back only with the next apply.
            setText(value);
            setError(undefined);
          }}
          onKeyDown={({ key }) => key === "Enter" && apply()}
        />
      </Field>
      <Button onClick={apply}>{t("preview.visualEditor.apply")}</Button>
    </div>
  );
}

function UploadForm({ onSwap }: Pick<ImageSwapDialogProps, "onSwap">) {
  const { t } = useTranslator("home");
  const picker = useRef<HTMLInputElement>(null);
  // Replaced as a whole after an attempt, so a success removes the old error and a failure removes
  // the old file name.
  const [outcome, setOutcome] = useState<{ fileName?: string; error?: string }>({});

  // Resolves to the outcome to display and does not reject for an unreadable file. The type is
  // checked here too, because a file picker's accept list is a hint that the user can get round.
  const upload = async (file: File): Promise<typeof outcome> => {
    const { name: fileName, type: mimeType, size } = file;
    if (!uploadImageTypes.has(mimeType))
      return { error: t("preview.visualEditor.unsupportedFileTypePlease") };
    // A file of exactly the maximum size is still accepted.
    if (size > maxUploadImageBytes) return { error: t("preview.visualEditor.imageTooLargeMax") };
    // A failed read becomes null, which is compared strictly so that an empty string would not
    // count as a failure.
    const base64Data = await readAsDataUrl(file).catch(() => null);
    if (base64Data === null) return { error: t("preview.visualEditor.failedReadFilePlease") };
    onSwap(`/images/${uploadImageName(fileName)}`, { fileName, base64Data, mimeType });
    return { fileName };
  };

  return (
    <Field
      label={t("preview.visualEditor.uploadImage")}
      description={t("preview.visualEditor.supportsJpgPngGif")}
      error={outcome.error}
    >
      <input
        ref={picker}
        hidden
        type="file"
        accept={[...uploadImageTypes.keys()].join(",")}
        onChange={({ target }) => {
          // The file must be taken before the value is reset, since the reset empties the input's
          // file list. Without a file the earlier outcome stays.
          const file = target.files?.[0];
          // So that the same file can be chosen again.
          target.value = "";
          if (file) void upload(file).then(setOutcome);
        }}
      />
      <Button onClick={() => picker.current?.click()}>
        <Upload />
        <span className="truncate">{outcome.fileName ?? t("preview.visualEditor.chooseFile")}</span>
      </Button>
    </Field>
  );
}
