/*
 * Draws a one-line banner with an icon, a message, a button that enables something and a cross
 * that dismisses it. It keeps no state: both buttons only call back, and the banner stays until
 * the caller stops rendering it.
 */
import { X } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * The keys are the values that `variant` accepts, so a new tone needs an entry here and nothing
 * else. `ground` styles the box and `icon` colours the icon.
 */
const tipBannerTones = {
  info: { ground: "bg-sunken", icon: "text-2" },
  warning: { ground: "border-warn-line bg-warn-wash", icon: "text-warn" },
};

interface TipBannerProps {
  icon: ReactNode;
  message: ReactNode;
  enableLabel: string;
  onEnable: () => void;
  onSkip: () => void;
  variant?: keyof typeof tipBannerTones;
  /**
   * Blocks the enable button only; the banner can still be dismissed.
   */
  enableDisabled?: boolean;
  "data-testid"?: string;
}

/** Offers one thing to turn on, until the user takes or dismisses it. */
export function TipBanner({
  icon,
  message,
  enableLabel,
  onEnable,
  onSkip,
  variant = "info",
  enableDisabled = false,
  ...props
}: TipBannerProps) {
  const { t } = useTranslator("home");
  const tone = tipBannerTones[variant];
  return (
    <div
      className={cn("flex items-center gap-2 rounded-2 border py-1 pr-1 pl-3", tone.ground)}
      {...props}
    >
      <span className={cn("flex icon-14", tone.icon)}>{icon}</span>
      {/* Where the text would have too little room, the button goes below it. */}
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2 gap-y-1">
        <span className="min-w-0 grow basis-1/2 text-small">{message}</span>
        <Button size="sm" disabled={enableDisabled} onClick={onEnable}>
          {enableLabel}
        </Button>
      </div>
      <IconButton
        size="sm"
        label={t("shared.notifications.dismiss")}
        className="-ml-1"
        onClick={onSkip}
      >
        <X />
      </IconButton>
    </div>
  );
}
