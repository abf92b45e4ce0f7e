/*
 * Turns one attachment of a prompt into something to click, either a thumbnail or a card with its
 * name. The address and the media type decide between the two, and a picture that fails to load
 * falls back to the card. A click opens the lightbox when the content can be shown in the page,
 * and otherwise the file on disk. The thumbnail and the lightbox report failures to the same
 * state, so one failure changes both.
 */
import { useAtomValue } from "jotai";
import { ExternalLink, File, ImageOff } from "lucide-react";
import { useState } from "react";
import { toPagePath } from "#bridge/shared/transport/scheme-path.ts";
import { cn } from "#ui/kit/cn.ts";
import { Picture } from "#ui/kit/picture.tsx";
import { mediaKindOf } from "#ui/shared/media/media-kind.ts";
import { MediaLightbox } from "#ui/shared/media/media-lightbox.tsx";
import { openLocalFile } from "#ui/shared/media/media-addresses.ts";
import type { MessageAttachment } from "#bridge/shared/response-tags/attachment-tags.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ToolCardTitle } from "../cards/frame/card-texts.tsx";
import { ToolCard, ToolCardBadge, ToolCardHeader } from "../cards/frame/tool-card.tsx";

/**
 * Tested against the file name, at its end and in any case: "Notes.MD" and "page.tsx" match,
 * "notes.md.zip" does not.
 */
const viewableDocument = /\.(?:pdf|html?|txt|csv|md|json|[jt]sx?|css|xml|ya?ml)$/i;

/**
 * The keys are also the allowed values of the size prop, so a size added here can be used at once.
 */
const thumbnailSizes = { sm: "size-thumb-sm", md: "size-thumb-md", lg: "size-thumb-lg" };

interface MessageAttachmentChipProps {
  attachment: MessageAttachment;
  size: keyof typeof thumbnailSizes;
}

/** The message names the file where it was when it was sent, and the app's folder may have moved since. */
const pathInApp = (path: string, appFolder: string | undefined) =>
  appFolder === undefined
    ? path
    : path.replace(/^.*(?=[/\\]\.(?:morvint|velkrinStudio)[/\\]media[/\\])/, () => appFolder);

/** A picture as a thumbnail, any other file as a small card. */
export function MessageAttachmentChip({ attachment, size }: MessageAttachmentChipProps) {
  const { t } = useTranslator("chat");
  const { name, type, attachmentType } = attachment;
  const { app } = useApp(useAtomValue(selectedAppIdAtom));
  // With the app in "/new/shop", "/old/shop/.morvint/media/a.png" becomes
  // "/new/shop/.morvint/media/a.png". A path without such a media folder stays as it is, and so
  // does every path while the app is not known.
  const path = pathInApp(attachment.path, app?.resolvedPath);
  const url = toPagePath(attachment.url);
  const [isViewing, setViewing] = useState(false);
  // Keeps the address that failed instead of a flag, so a different address gets its own attempt.
  const [failedUrl, setFailedUrl] = useState<string>();
  const isImage = type.startsWith("image/");
  // Anybody can write the tag into a prompt, so an address that is not the host's is not loaded.
  const isLoadable = url !== attachment.url && url !== failedUrl;
  // Either the type or the name is enough. The result may be a media kind and not a boolean, so
  // use it only as a condition.
  const isViewable =
    /^(?:image|video|audio)\//.test(type) || mediaKindOf(name) || viewableDocument.test(name);
  const openFile = path ? () => void openLocalFile(path) : undefined;
  // The lightbox comes first, then the file on disk. With neither a loadable address nor a path
  // this is undefined, and a click does nothing.
  const open = isLoadable && isViewable ? () => setViewing(true) : openFile;
  const isUpload = attachmentType === "upload-to-codebase";
  // Makes isLoadable false for this address: the thumbnail gives way to the card, an open lightbox
  // goes away, and the next click goes to the file on disk.
  const onError = () => setFailedUrl(url);

  return (
    <>
      {isImage && isLoadable ? (
        <button
          type="button"
          title={name}
          aria-label={t("transcript.message.expandImage", { name })}
          onClick={open}
          className={cn(
            "cursor-zoom-in overflow-hidden rounded-3 border bg-sunken",
            thumbnailSizes[size],
          )}
        >
          <Picture
            src={url}
            alt={name}
            type={type}
            onError={onError}
            className="size-full object-cover"
          />
        </button>
      ) : (
        <ToolCard accentColor={isUpload ? "blue" : "green"} onClick={open} className="max-w-md">
          <ToolCardHeader
            icon={isImage ? <ImageOff /> : <File />}
            end={path && <ExternalLink className="text-3 icon-14" />}
          >
            <ToolCardTitle>
              {isImage && url && mediaKindOf(name)
                ? t("transcript.message.imageUnavailable")
                : name}
            </ToolCardTitle>
            <ToolCardBadge>
              {isUpload ? t("transcript.message.upload") : t("transcript.message.context")}
            </ToolCardBadge>
          </ToolCardHeader>
        </ToolCard>
      )}
      {isViewing && isLoadable && (
        <MediaLightbox
          imageUrl={url}
          alt={name}
          filePath={path}
          onClose={() => setViewing(false)}
          onError={onError}
        />
      )}
    </>
  );
}
