/*
 * Shows the economy mode of the user's settings as a labelled switch. It keeps no state of its
 * own: the switch follows the settings, and a toggle writes the opposite of the value last
 * rendered. A toast confirms the change only after the write has succeeded.
 */
import { Leaf } from "lucide-react";
import { cn } from "#ui/kit/cn.ts";
import { Switch } from "#ui/kit/switch.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showInfo } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Switches between full and economical use of tokens. */
export function EconomyModeToggle() {
  const { t } = useTranslator("home");
  const { settings, updateSettings } = useSettings();
  // Reads as off while the settings have not loaded or hold no value.
  const isOn = settings?.economyMode ?? false;

  const toggle = () => {
    // Chosen from the value before the change: if the mode is on, this click turns it off, so the
    // message says disabled.
    const message = isOn ? "economyModeDisabled" : "economyModeEnabledMorvint";
    updateSettings({ economyMode: !isOn }).then(
      () => showInfo(t(`shell.sidebar.${message}`)),
      // A failure shows up as a toast of its own.
      () => {},
    );
  };

  return (
    <Tooltip text={t("shell.sidebar.economyMode")} side="top">
      <label className="mt-2 flex h-control items-center gap-2 pr-2">
        <span
          className={cn(
            "flex h-full min-w-0 flex-1 items-center gap-2 rounded-2 px-2 icon-16",
            isOn && "text-accent",
          )}
        >
          <Leaf className={cn(!isOn && "text-2")} />
          {t("shell.sidebar.economy")}
        </span>
        <Switch
          aria-label={t("shell.sidebar.economyMode")}
          checked={isOn}
          onCheckedChange={toggle}
        />
      </label>
    </Tooltip>
  );
}
