import type { AppChatContext } from "#bridge/contracts/context.ts";
import type { ResolvedModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import type { Shell } from "#host/desktop/types.ts";
import type { RunningApp } from "./memory/process-trees.ts";

/** What the rest of the host tells for a problem report. */
export interface DebugSources {
  shell(): Pick<Shell, "browserVersion" | "processes" | "windows">;
  /** The version of this application. */
  version: string;
  /** Where the script of the usage analytics comes from; empty when there is none. */
  telemetryUrl: string;
  /** The environment in which the system's own pnpm comes first. */
  pnpmEnv(): NodeJS.ProcessEnv;
  runningApps(): RunningApp[];
  /** The selected model with the effort that the user prefers for it. */
  resolveSelectedModel(settings: UserSettings): Promise<ResolvedModelSelection>;
  /** The app's code as the model is shown it. */
  extractCodebase(appPath: string, context: AppChatContext): Promise<string>;
}
