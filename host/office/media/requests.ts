/*
 * Connects the media requests of the windows to the functions that list, change and open images.
 * Listing and opening go through the library, while a rename, deletion or move is handed on with
 * app ids and file names, never with paths.
 */
import { mediaContracts } from "#bridge/contracts/media.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { openDocument } from "#host/apps/files/open-document.ts";
import type { Shell } from "#host/desktop/types.ts";
import { deleteMediaFile, moveMediaFile, renameMediaFile } from "./changes.ts";
import { listAllMedia, requireMediaFile } from "./library.ts";

/**
 * The shell is passed as a function and asked for at each opening, so it needn't exist yet when
 * the handlers are registered.
 */
export function registerMediaLibraryHandlers(shell: () => Pick<Shell, "openPath">): void {
  registerContractHandler(mediaContracts.listAllMedia, async () => ({
    apps: await listAllMedia(),
  }));
  registerContractHandler(
    mediaContracts.renameMediaFile,
    (_event, { appId, fileName, newBaseName }) => renameMediaFile(appId, fileName, newBaseName),
  );
  registerContractHandler(mediaContracts.deleteMediaFile, (_event, { appId, fileName }) =>
    deleteMediaFile(appId, fileName),
  );
  registerContractHandler(
    mediaContracts.moveMediaFile,
    (_event, { sourceAppId, fileName, targetAppId }) =>
      moveMediaFile(sourceAppId, fileName, targetAppId),
  );
  registerContractHandler(mediaContracts.openMediaFile, async (_event, { appId, fileName }) => {
    const path = await requireMediaFile(folderOfApp(appId), fileName);
    // A failure comes back as a value, not as an exception, so it must be turned into an error
    // here for the window to learn of it.
    const failure = await openDocument(shell(), path, appId);
    if (failure)
      throw new VelkrinStudioError(`Failed to open file: ${failure}`, ErrorKind.External);
  });
}
