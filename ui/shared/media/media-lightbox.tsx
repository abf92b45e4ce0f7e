import { Dialog } from "@base-ui/react/dialog";
import { ExternalLink, FileX, X } from "lucide-react";
import { useRef, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Picture } from "#ui/kit/picture.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { openAppMediaFile, openLocalFile } from "./media-addresses.ts";
import { mediaKindOf } from "./media-kind.ts";

interface MediaLightboxProps {
  imageUrl: string;
  alt: string;
  /** Either of these adds the button that opens the file in the system's own program. */
  filePath?: string;
  mediaFile?: { appId: number; fileName: string };
  onClose: () => void;
  /** The content could not be loaded. */
  onError?: () => void;
}

/** Shows one picture, video, sound or document over the whole window while it is mounted. */
export function MediaLightbox({ filePath, mediaFile, onClose, ...content }: MediaLightboxProps) {
  const { t } = useTranslator("home");
  const closeButton = useRef<HTMLButtonElement>(null);
  const openFile = () =>
    filePath || !mediaFile
      ? openLocalFile(filePath)
      : openAppMediaFile(mediaFile.appId, mediaFile.fileName);
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Popup
          aria-label={t("shared.media.expandedImage", { alt: content.alt })}
          initialFocus={closeButton}
          className="fixed inset-0 flex items-center justify-center bg-picture-foot outline-none"
          onClick={(event) => {
            // React would hand the click on to the card that opened the viewer.
            event.stopPropagation();
            // The second click of a double click on a picture falls on the ground of the viewer.
            if (event.target === event.currentTarget && event.detail < 2) onClose();
          }}
        >
          <MediaContent {...content} />
          <div className="absolute top-12 right-4 flex gap-2">
            {(filePath || mediaFile) && (
              <Button onClick={() => void openFile()}>
                <ExternalLink />
                {t("shared.media.openFile")}
              </Button>
            )}
            <Button ref={closeButton} onClick={onClose}>
              <X />
              {t("common:close")}
            </Button>
          </div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function MediaContent({
  imageUrl,
  alt,
  onError,
}: Pick<MediaLightboxProps, "imageUrl" | "alt" | "onError">) {
  const { t } = useTranslator("home");
  const [failedUrl, setFailedUrl] = useState<string>();
  if (failedUrl === imageUrl) {
    return (
      <div role="alert" className="rounded-3 bg-raised">
        <EmptyState icon={<FileX />} title={t("shared.media.fileCantShown")}>
          {t("shared.media.mayDamagedTooLarge")}
        </EmptyState>
      </div>
    );
  }
  const fail = () => {
    setFailedUrl(imageUrl);
    onError?.();
  };
  const props = { src: imageUrl, onError: fail, className: "max-h-9/10 max-w-9/10 rounded-2" };
  switch (mediaKindOf(imageUrl)) {
    case "video":
      return <video {...props} title={alt} controls autoPlay />;
    case "audio":
      return <audio {...props} title={alt} controls autoPlay />;
    case "image":
      return (
        <Picture
          {...props}
          alt={alt}
          className={cn(props.className, "select-none [&:is(img)]:picture-ground")}
        />
      );
    default: {
      const src = /\.pdf$/i.test(imageUrl) ? imageUrl : `${imageUrl}?text=1`;
      return (
        // The host serves these files in a sandbox of its own; the attribute would turn off PDFs.
        // oxlint-disable-next-line react/iframe-missing-sandbox
        <iframe {...props} src={src} title={alt} className="size-9/10 rounded-2 bg-on-picture" />
      );
    }
  }
}
