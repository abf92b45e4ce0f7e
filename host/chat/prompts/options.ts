import type { ChatMode } from "#bridge/shared/settings-record.ts";
import type { AppFrameworkType } from "#host/apps/framework.ts";

export interface SystemPromptOptions {
  /** The names of the turn's tools. What teaches a tool is left out while the turn lacks it. */
  toolNames: readonly string[];
  /** Absent selects the mode's default; an empty text stays empty. */
  aiRules?: string;
  chatMode?: ChatMode;
  themePrompt?: string;
  frameworkType?: AppFrameworkType | null;
  /** Supabase, or a server of its own, runs code of the app outside of the browser. */
  hasServer?: boolean;
  testingEnabled?: boolean;
  /** The gateway adds a part about commits to earlier answers. */
  usesGateway?: boolean;
  chatProject?: boolean;
  economyMode?: boolean;
  /** The absolute folder of the app or chat project. */
  appPath?: string;
}

/** A plain Vite app has nowhere to run server code. */
export function lacksServer({ frameworkType, hasServer }: SystemPromptOptions): boolean {
  return frameworkType === "vite" && !hasServer;
}
