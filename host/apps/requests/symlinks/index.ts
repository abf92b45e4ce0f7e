import { registerCreateSymlink } from "./create-symlink.ts";
import { registerGetEntryInfo } from "./get-entry-info.ts";
import { registerRemoveSymlink } from "./remove-symlink.ts";

/** Handles the requests on links that show a file or folder of one project in another. */
export function registerSymlinkHandlers(): void {
  registerCreateSymlink();
  registerRemoveSymlink();
  registerGetEntryInfo();
}
