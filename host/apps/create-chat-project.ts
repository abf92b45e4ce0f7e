/*
 * Stores a row of type "chat" among the apps and returns its id. The folder comes first and the
 * row last, so a chosen path that is refused leaves no row behind.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { maxAppNameLength, slugifyAppName, truncateCodePoints } from "#bridge/shared/app-names.ts";
import { apps, db } from "#host/core/database/index.ts";
import { getWorkspacesFolder } from "#host/core/folders.ts";
import { checkedDirectory } from "./checked-directory.ts";
import { placeOfChatProject, uniqueWorkspaceFolderName } from "./names.ts";

/** Makes a project for chats and documents, in the folder that the user chose or in a new one. */
export function createChatProject(wantedName: string, chosenFolder?: string | null): number {
  const name = truncateCodePoints(wantedName.trim(), maxAppNameLength);
  // One argument is always null: a chosen folder is used where it is. An empty string counts as no
  // choice.
  const place = chosenFolder
    ? placeOfChatProject(null, checkedDirectory(chosenFolder))
    : placeOfChatProject(createWorkspace(name), null);
  const project = { name, type: "chat" as const, ...place };
  return db.insert(apps).values(project).returning().get().id;
}

function createWorkspace(name: string): string {
  const workspaces = getWorkspacesFolder();
  const folder = join(workspaces, uniqueWorkspaceFolderName(workspaces, slugifyAppName(name)));
  // `recursive` accepts a folder that exists, so the name has to be unique before this.
  mkdirSync(folder, { recursive: true });
  return folder;
}
