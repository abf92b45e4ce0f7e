import { toast } from "sonner";
import { toPagePath } from "#bridge/shared/transport/scheme-path.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { phrase } from "#ui/base/translations/translator.ts";

const mediaAddress = (appPart: string, fileName: string) =>
  toPagePath(
    `velkrin-studio-media://media/${appPart}/.morvint/media/${encodeURIComponent(fileName)}`,
  );

/** Where a page finds a media file of an app: a generated image, an attachment. */
export function buildAppMediaUrl(appId: number, fileName: string): string {
  return mediaAddress(`app-id/${appId}`, fileName);
}

/** The address of a media file in an app that is known by its absolute folder. */
export function buildAppPathMediaUrl(appPath: string, fileName: string): string {
  return mediaAddress(encodeURIComponent(appPath), fileName);
}

/** A small picture of the file. The address changes with the file, so browsers may keep it. */
export function buildMediaThumbnailUrl(
  appPath: string,
  fileName: string,
  modifiedAtMs: number,
  sizeBytes: number,
): string {
  const query = new URLSearchParams({ thumbnail: "1", v: `${modifiedAtMs}:${sizeBytes}` });
  return `${buildAppPathMediaUrl(appPath, fileName)}?${query}`;
}

/** The host opens only harmless types with the system's own program; others show in their folder. */
export async function openLocalFile(path: string | undefined): Promise<void> {
  if (!path) return;
  const { openFilePath, showItemInFolder } = ipcClient.system;
  await tryToOpen(
    "file",
    openFilePath(path).catch(() => showItemInFolder(path)),
  );
}

export async function openAppMediaFile(appId: number, fileName: string): Promise<void> {
  await tryToOpen("media file", ipcClient.media.openMediaFile({ appId, fileName }));
}

async function tryToOpen(what: string, opening: Promise<void>): Promise<void> {
  try {
    await opening;
  } catch (error) {
    console.error(`Failed to open ${what}:`, error);
    toast.error(String(phrase("home:shared.media.couldNotOpenFile")));
  }
}
