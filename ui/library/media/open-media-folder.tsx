/*
 * Joins the panel, the tiles, the dialogs and the lightbox of one opened folder. A tile reports an
 * action and its file to act, which either keeps the file for the lightbox, starts a chat about it
 * or records which dialog to show. The dialogs make their changes through the shared library
 * object. Its busy flag and that of the chat start together disable the tile menus.
 */
import { useStore } from "jotai";
import { useState, useTransition } from "react";
import type { AppMedia, MediaFile } from "#bridge/contracts/media.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { MediaLibrary } from "#ui/base/data/use-media-library.ts";
import { MediaLightbox } from "#ui/shared/media/media-lightbox.tsx";
import { writeDraftText } from "#ui/shared/drafts.ts";
import { buildAppPathMediaUrl } from "#ui/shared/media/media-addresses.ts";
import { useOpenNewChat } from "#ui/base/chat-tabs/use-open-new-chat.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { DeleteImageDialog, MoveImageDialog, RenameImageDialog } from "./media-dialogs.tsx";
import { MediaFolderPanel } from "./media-folder-panel.tsx";
import { type MediaAction, MediaThumbnail } from "./media-thumbnail.tsx";

export interface MediaFolderProps {
  folder: AppMedia;
  /** One for all folders of a page, so that each is busy while any changes. */
  library: MediaLibrary;
  search: string;
}

/**
 * The keys are the actions that act has left after "preview" and "chat". A new MediaAction with
 * neither a branch there nor an entry here is a type error.
 */
const dialogs = { rename: RenameImageDialog, move: MoveImageDialog, delete: DeleteImageDialog };

/** An opened folder with everything that can be done to its images. */
export function OpenMediaFolder({
  folder,
  library,
  search,
  onClose,
}: MediaFolderProps & { onClose: () => void }) {
  const [previewed, setPreviewed] = useState<MediaFile>();
  // Action and file are set together, so there is no dialog without a file, and no more than one
  // dialog at a time.
  const [dialog, setDialog] = useState<{ action: keyof typeof dialogs; file: MediaFile }>();
  const [isStartingChat, startChat] = useChatAboutImage();
  // Capitalised because JSX takes a lowercase tag for an HTML element; undefined while no dialog
  // is wanted.
  const FileDialog = dialog && dialogs[dialog.action];

  const act = (action: MediaAction, file: MediaFile) => {
    if (action === "preview") setPreviewed(file);
    else if (action === "chat") startChat(file);
    else setDialog({ action, file });
  };

  // Dialog and lightbox stand beside the panel, not inside a tile, so they stay mounted when a
  // search or a reload removes the tile they were opened from.
  return (
    <>
      <MediaFolderPanel folder={folder} search={search} onClose={onClose}>
        {(file) => (
          <MediaThumbnail
            key={file.fileName}
            file={file}
            appPath={folder.appPath}
            isBusy={library.isMutatingMedia || isStartingChat}
            onAction={act}
          />
        )}
      </MediaFolderPanel>
      {FileDialog && (
        <FileDialog file={dialog.file} library={library} onClose={() => setDialog(undefined)} />
      )}
      {previewed && (
        <MediaLightbox
          imageUrl={buildAppPathMediaUrl(folder.appPath, previewed.fileName)}
          alt={previewed.fileName}
          filePath={previewed.filePath}
          onClose={() => setPreviewed(undefined)}
        />
      )}
    </>
  );
}

/**
 * Returns whether a chat is being started and the function that starts one for a file.
 */
function useChatAboutImage() {
  const store = useStore();
  const openNewChat = useOpenNewChat();
  // With an async function the pending flag stays true until its promise settles, which keeps the
  // tile menus off meanwhile.
  const [isStarting, run] = useTransition();
  const start = ({ appId, fileName }: MediaFile) =>
    run(async () => {
      // Caught here so that a failure ends in a toast; an error leaving the transition would reach
      // the nearest error boundary instead.
      try {
        const chatId = await openNewChat({ appId });
        writeDraftText(store, chatId, `@media:${encodeURIComponent(fileName)} `);
      } catch (error) {
        showError(errorMessage(error));
      }
    });
  return [isStarting, start] as const;
}
