import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { maxAppNameLength, slugifyAppName, truncateCodePoints } from "#bridge/shared/app-names.ts";
import { apps, db } from "#host/core/database/index.ts";
import { getWorkspacesFolder } from "#host/core/folders.ts";
import { checkedDirectory } from "./checked-directory.ts";
import { ownFolderOf, uniqueWorkspaceFolderName } from "./names.ts";

/** Makes a project for chats and documents, in the folder that the user chose or in a new one. */
export function createChatProject(wantedName: string, chosenFolder?: string | null): number {
  const name = truncateCodePoints(wantedName.trim(), maxAppNameLength);
  const directory = chosenFolder ? checkedDirectory(chosenFolder) : createWorkspace(name);
  // A chosen one may lie beside those that are made here, as after a move from another computer.
  const path = (chosenFolder && ownFolderOf({ path: "", directory })) || "";
  return db.insert(apps).values({ name, type: "chat", path, directory }).returning().get().id;
}

function createWorkspace(name: string): string {
  const workspaces = getWorkspacesFolder();
  const folder = join(workspaces, uniqueWorkspaceFolderName(workspaces, slugifyAppName(name)));
  mkdirSync(folder, { recursive: true });
  return folder;
}
