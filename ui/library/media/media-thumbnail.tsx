/*
 * Draws one image of a folder as a list item: a button with the picture, a menu of actions and the
 * file name. The tile carries out nothing itself but reports the chosen action with its file
 * through onAction. Its one piece of state is the address of a picture that failed to load, which
 * is replaced by an icon.
 */
import {
  Ellipsis,
  FolderInput,
  Image,
  Maximize2,
  MessageSquarePlus,
  Pencil,
  Trash2,
} from "lucide-react";
import { useState } from "react";
import type { MediaFile } from "#bridge/contracts/media.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { buildMediaThumbnailUrl } from "#ui/shared/media/media-addresses.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * "preview" comes from a click on the picture, the others from the menu. OpenMediaFolder looks up
 * its dialogs by "rename", "move" and "delete", so these names must agree with its table.
 */
export type MediaAction = "preview" | "chat" | "rename" | "move" | "delete";

interface MediaThumbnailProps {
  file: MediaFile;
  appPath: string;
  /**
   * Turns off the menu entries but leaves the preview and the menu itself usable.
   */
  isBusy: boolean;
  onAction: (action: MediaAction, file: MediaFile) => void;
}

export function MediaThumbnail({ file, appPath, isBusy, onAction }: MediaThumbnailProps) {
  const { t } = useTranslator("home");
  const { fileName, modifiedAtMs, sizeBytes } = file;
  const url = buildMediaThumbnailUrl(appPath, fileName, modifiedAtMs, sizeBytes);
  // Holds the failed address instead of a flag: when the file changes so that url differs, the
  // comparison no longer holds and the new picture is tried without a reset.
  const [failedUrl, setFailedUrl] = useState<string>();
  // The props that the menu entries share, spread into each of them.
  const item = (action: MediaAction) => ({
    disabled: isBusy,
    // Hands over the whole file, so the parent can go on working with it after this tile has left
    // the page.
    onClick: () => onAction(action, file),
  });
  // The menu lies beside the preview button, not inside it: buttons must not be nested, and a
  // click on the menu would also open the preview. The picture has an empty alt because the
  // button's label already names the file.
  return (
    <li className="relative w-[120px]">
      <button
        type="button"
        aria-label={t("library.media.preview", { fileName })}
        className="group relative grid size-[120px] place-items-center overflow-clip rounded-2 border border-line-2 bg-sunken icon-16"
        onClick={() => onAction("preview", file)}
      >
        {url === failedUrl ? (
          <Image className="text-3" />
        ) : (
          <img
            loading="lazy"
            decoding="async"
            src={url}
            alt=""
            className="absolute inset-0 size-full object-cover"
            onError={() => setFailedUrl(url)}
          />
        )}
        <span className="absolute inset-0 grid place-items-center bg-scrim text-on-picture opacity-0 transition-opacity group-hover:opacity-100">
          <Maximize2 />
        </span>
      </button>
      <span className="absolute top-1 right-1 flex rounded-2 border border-line-2 bg-raised">
        <Menu
          align="end"
          trigger={
            <IconButton
              size="xs"
              label={t("library.media.mediaActions", { fileName })}
              tooltip={t("library.media.mediaActions2")}
            >
              <Ellipsis />
            </IconButton>
          }
        >
          <MenuItem icon={<MessageSquarePlus />} {...item("chat")}>
            {t("library.media.startNewChatWith")}
          </MenuItem>
          <MenuItem icon={<Pencil />} {...item("rename")}>
            {t("library.media.renameImage")}
          </MenuItem>
          <MenuItem icon={<FolderInput />} {...item("move")}>
            {t("library.media.moveTo")}
          </MenuItem>
          <MenuSeparator />
          <MenuItem danger icon={<Trash2 />} {...item("delete")}>
            {t("library.media.deleteImage")}
          </MenuItem>
        </Menu>
      </span>
      <p title={fileName} className="mt-1 truncate text-small text-2">
        {fileName}
      </p>
    </li>
  );
}
