/*
 * Renders a message box with an icon, an optional title, an action and a close button. The variant
 * selects border, background and icon from one table, and also decides how screen readers announce
 * the box.
 */
import { CircleX, Info, TriangleAlert, CircleCheck, X } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { IconButton } from "./icon-button.tsx";
import { useKitTexts } from "./texts.ts";

/**
 * The keys are also the type of `variant`, so an entry added here becomes a variant that callers
 * can use. The colour applies to the icon alone; the text keeps the colour around it.
 */
const looks = {
  info: { ground: "border-line-2 bg-sunken", color: "text-2", icon: <Info /> },
  ok: { ground: "border-ok-line bg-ok-wash", color: "text-ok", icon: <CircleCheck /> },
  warn: { ground: "border-warn-line bg-warn-wash", color: "text-warn", icon: <TriangleAlert /> },
  danger: { ground: "border-danger-line bg-danger-wash", color: "text-danger", icon: <CircleX /> },
};

interface BannerProps {
  variant?: keyof typeof looks;
  title?: ReactNode;
  /** One small button. */
  action?: ReactNode;
  /** Gives it a close button. */
  onClose?: () => void;
  className?: string;
  children?: ReactNode;
}

/** Tells something about the page around it. */
export function Banner({
  variant = "info",
  title,
  action,
  onClose,
  className,
  children,
}: BannerProps) {
  // The close button shows just an icon, so its accessible name comes from these texts.
  const texts = useKitTexts();
  const { ground, color, icon } = looks[variant];
  // An `alert` is announced at once, while a `status` waits for a pause in speech. Tests also find
  // failures by the `alert` role.
  return (
    <div
      role={variant === "danger" ? "alert" : "status"}
      className={cn("flex items-start gap-2.5 rounded-2 border py-2 pr-2 pl-3", ground, className)}
    >
      <span className={cn("flex h-chip items-center", color)}>{icon}</span>
      {/* Where the text would have too little room, the action goes below it. */}
      <div className="flex min-w-0 flex-1 flex-wrap items-start gap-x-2.5 gap-y-2">
        <div className="min-w-0 grow basis-1/2 wrap-anywhere">
          {title && <div className="font-semibold">{title}</div>}
          {children}
        </div>
        {action && (
          <span className="-my-0.5 *:h-auto *:min-h-slim *:whitespace-normal">{action}</span>
        )}
      </div>
      {onClose && (
        <IconButton size="sm" label={texts.close} onClick={onClose} className="-my-0.5">
          <X />
        </IconButton>
      )}
    </div>
  );
}
