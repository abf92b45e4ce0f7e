import type { FolderPicker } from "#host/apps/pick-folder.ts";
import type { AppRecord } from "#host/core/database/index.ts";

/** What the runner needs of the desktop and of the subsystems above it. */
export interface RunnerServices {
  shell: FolderPicker;
  /** Points an app that a recording has left on a test branch back at its real database. */
  reconcileNeonTestBranch(app: AppRecord): Promise<boolean>;
}
