import { useEffect, useEffectEvent } from "react";
import { type ZoomLevel, zoomLevelSchema } from "#bridge/shared/settings-record.ts";
import { shortcutKey } from "#bridge/shared/shortcut-key.ts";
import { hasCommandModifier } from "#ui/kit/platform.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";

const levels = zoomLevelSchema.options;

/** By key: where the level goes from its place among the levels. */
const steps: Readonly<Record<string, (place: number) => ZoomLevel | undefined>> = {
  "=": (place) => levels[place + 1],
  "+": (place) => levels[place + 1],
  "-": (place) => levels[place - 1],
  "0": () => "100",
};

/** Ctrl, or Cmd, with plus, minus and zero changes the size of all that the window shows. */
export function useZoomShortcuts(): void {
  const { settings, updateSettings } = useSettings();

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const step = steps[shortcutKey(event)];
    if (!step || !hasCommandModifier(event)) return;
    event.preventDefault();
    const level = step(levels.indexOf(zoomLevelSchema.catch("100").parse(settings?.zoomLevel)));
    // A failure is shown by the settings themselves.
    if (level) updateSettings({ zoomLevel: level }).catch(() => {});
  });

  useEffect(() => {
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, []);
}
