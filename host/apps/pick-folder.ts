import { basename, dirname } from "node:path";
import type { IpcRequestEvent, Shell } from "#host/desktop/types.ts";

/** What asking for a folder takes of the desktop; it is there as soon as a window can ask. */
export type FolderPicker = () => Pick<Shell, "dialogs" | "windows">;

/** Lets the user choose a folder, in front of the window that asks; null when they choose none. */
export async function pickFolder(
  shell: FolderPicker,
  { sender }: IpcRequestEvent,
  options: { title: string; message?: string; create?: boolean; startIn?: string },
): Promise<string | null> {
  const { dialogs } = shell();
  const window = shell()
    .windows()
    .find(({ page }) => page.id === sender.id);
  const chosen = await dialogs.open(window ?? null, { ...options, folders: true });
  const [path = null] = chosen ?? [];
  // Some dialogs list it first, and choose what is first when the user presses Enter once too often.
  return path && basename(path) === ".git" ? dirname(path) : path;
}
