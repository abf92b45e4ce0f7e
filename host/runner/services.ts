import type { AppRecord } from "#host/core/database/index.ts";
import type { Shell } from "#host/desktop/types.ts";

/** What the runner needs of the desktop and of the subsystems above it. */
export interface RunnerServices {
  shell: () => Pick<Shell, "dialogs" | "session" | "windows">;
  /** Points an app that a recording has left on a test branch back at its real database. */
  reconcileNeonTestBranch(app: AppRecord): Promise<boolean>;
}
