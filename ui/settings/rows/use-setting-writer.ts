import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";

/** The settings for a control that does not wait for its write. A failure shows as a toast. */
export function useSettingWriter() {
  const { settings, updateSettings, changeSettings } = useSettings();
  return {
    settings,
    write: (changes: Partial<UserSettings>) => void updateSettings(changes).catch(console.error),
    /** For a key that holds a map or a list, which another window may have changed. */
    change: (change: Parameters<typeof changeSettings>[0]) =>
      void changeSettings(change).catch(console.error),
  };
}
