/*
 * Lets the user see the app at the width of a tablet or a phone. The choice is kept in the
 * settings and not in the button, so the frame, which reads its width through `useDeviceWidth`,
 * changes as soon as the settings do.
 */
import { Monitor, Smartphone, Tablet } from "lucide-react";
import { useState } from "react";
import {
  type PreviewDeviceMode,
  previewDeviceModeSchema,
} from "#bridge/shared/settings/choices.ts";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Popover } from "#ui/kit/popover.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Looked up by the modes of `previewDeviceModeSchema`, so a mode added there needs an entry here.
 * Without a width the frame's style sets none and it fills the pane.
 */
const devices = {
  desktop: { name: phrase("home:preview.pane.desktop"), Icon: Monitor, width: undefined },
  tablet: { name: phrase("home:preview.pane.tablet"), Icon: Tablet, width: 768 },
  mobile: { name: phrase("home:preview.pane.mobile"), Icon: Smartphone, width: 375 },
};

/** The width of the frame in pixels; undefined for the full width. */
export function useDeviceWidth(): number | undefined {
  // Missing settings, or settings without a mode, count as desktop and so give the full width.
  return devices[useSettings().settings?.previewDeviceMode ?? "desktop"].width;
}

/** Opens the choice of devices; a second click returns to the desktop. */
export function DeviceModeButton() {
  const { t } = useTranslator("home");
  const { settings, updateSettings } = useSettings();
  const [isOpen, setOpen] = useState(false);
  const current = settings?.previewDeviceMode ?? "desktop";
  const CurrentIcon = devices[current].Icon;
  const choose = (previewDeviceMode: PreviewDeviceMode) => {
    // The settings show their own failure.
    updateSettings({ previewDeviceMode }).catch(() => {});
    // Closes without waiting for the settings to be saved; the icon and the pressed state follow
    // the settings themselves.
    setOpen(false);
  };
  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      className="min-w-0 flex-row gap-1 p-1"
      trigger={
        <IconButton
          variant="tool"
          label={t("preview.pane.deviceMode")}
          pressed={current !== "desktop"}
          data-testid="device-mode-button"
          onClick={() => isOpen && choose("desktop")}
        >
          <CurrentIcon />
        </IconButton>
      }
    >
      {previewDeviceModeSchema.options.map((mode) => {
        // The buttons stand in the order of the schema's options, not in that of `devices`.
        const { name, Icon } = devices[mode];
        return (
          <Button
            key={mode}
            variant="ghost"
            aria-label={t("preview.pane.view", { name })}
            aria-pressed={mode === current}
            onClick={() => choose(mode)}
          >
            <Icon />
            {t(name)}
          </Button>
        );
      })}
    </Popover>
  );
}
