import { Leaf } from "lucide-react";
import { cn } from "#ui/kit/cn.ts";
import { Switch } from "#ui/kit/switch.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showInfo } from "#ui/base/toasts/toasts.tsx";

/** Switches between full and economical use of tokens. */
export function EconomyModeToggle() {
  const { settings, updateSettings } = useSettings();
  const isOn = settings?.economyMode ?? false;

  const toggle = () => {
    // A failure shows up as a toast of its own.
    updateSettings({ economyMode: !isOn }).catch(() => {});
    showInfo(
      isOn
        ? "Economy mode disabled."
        : "Economy mode enabled — Morvint Studio will use fewer tokens.",
    );
  };

  return (
    <Tooltip text="Economy mode" side="top">
      <label className="mt-2 flex h-control items-center gap-2 pr-2">
        <span
          className={cn(
            "flex h-full min-w-0 flex-1 items-center gap-2 rounded-2 px-2 icon-16",
            isOn && "text-accent",
          )}
        >
          <Leaf className={cn(!isOn && "text-2")} />
          Economy
        </span>
        <Switch aria-label="Economy mode" checked={isOn} onCheckedChange={toggle} />
      </label>
    </Tooltip>
  );
}
