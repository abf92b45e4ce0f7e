import type { Shell } from "#host/desktop/types.ts";
import { registerOpenExternalUrl } from "./open-external-url.ts";
import { registerOpenFilePath } from "./open-file-path.ts";
import { registerShowItemInFolder } from "./show-item-in-folder.ts";

/** What hands links and files over to the operating system. */
export function registerShellHandlers(shell: () => Shell): void {
  registerOpenExternalUrl(shell);
  registerShowItemInFolder(shell);
  registerOpenFilePath(shell);
}
