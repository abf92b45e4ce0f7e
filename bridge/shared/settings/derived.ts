/*
 * Answers questions about a settings record without changing it, and fills in for values that are
 * absent or stored under a former name.
 */
import type { ChatMode, StoredChatMode } from "./choices.ts";
import type { UserSettings } from "./user-settings.ts";

/** Gives the current name of a mode that an older version may have stored. */
export function normalizeChatMode(mode: StoredChatMode): ChatMode {
  return mode === "agent" ? "build" : mode;
}

/** The mode of new chats. */
export function getEffectiveDefaultChatMode(
  settings: Pick<UserSettings, "defaultChatMode">,
): ChatMode {
  return settings.defaultChatMode ?? "local-agent";
}

export function isSupabaseConnected(
  settings: Pick<UserSettings, "supabase"> | null | undefined,
): boolean {
  const supabase = settings?.supabase;
  // One token of the account or one organization is enough; an empty organizations object counts
  // as none.
  return (
    supabase?.accessToken !== undefined || Object.keys(supabase?.organizations ?? {}).length > 0
  );
}

export function shouldWarnPnpmMinimumReleaseAge(
  settings:
    | Pick<UserSettings, "enablePnpmMinimumReleaseAgeWarning" | "hidePnpmMinimumReleaseAgeWarning">
    | null
    | undefined,
): boolean {
  // Missing settings, or a switch that is not set, give no warning.
  return (
    settings?.enablePnpmMinimumReleaseAgeWarning === true &&
    settings.hidePnpmMinimumReleaseAgeWarning !== true
  );
}
