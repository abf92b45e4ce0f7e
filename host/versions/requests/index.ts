/*
 * Installs the request handlers for an app's versions with a single call. The handlers for
 * uncommitted files and for window interests share the one coordinator passed in, so both act on
 * the same previews; the others take nothing from it.
 */
import type { VersionPreviewCoordinator } from "../actor/coordinator.ts";
import { registerBranchQueries } from "./branches.ts";
import { registerCommitAndDiscard } from "./commit-and-discard.ts";
import { registerGetVersionChanges } from "./get-version-changes.ts";
import { registerListVersions } from "./list-versions.ts";
import { registerTurnChanges } from "./turn-changes.ts";
import { registerUncommittedFiles } from "./uncommitted-files.ts";
import { registerWindowInterests } from "./window-interests.ts";

export function registerVersionHandlers(previews: VersionPreviewCoordinator): void {
  registerBranchQueries();
  registerCommitAndDiscard();
  registerGetVersionChanges();
  registerListVersions();
  registerTurnChanges();
  registerUncommittedFiles(previews);
  registerWindowInterests(previews);
}
