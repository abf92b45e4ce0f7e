import { X } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "./cn.ts";
import { IconButton } from "./icon-button.tsx";
import { useKitTexts } from "./texts.ts";

interface StripTabProps extends Omit<ComponentProps<"div">, "onSelect"> {
  active?: boolean;
  /** An icon or avatar before the title. */
  icon?: ReactNode;
  /** A spinner while something runs, or an accent dot for news. */
  trailing?: ReactNode;
  onSelect: () => void;
  onClose?: () => void;
  closeLabel?: string;
}

/** A tab on the lower edge of the title bar. The active one is paper and joins the page. */
export function StripTab({
  active,
  icon,
  trailing,
  onSelect,
  onClose,
  closeLabel,
  className,
  children,
  ...props
}: StripTabProps) {
  const texts = useKitTexts();
  return (
    <div
      className={cn(
        "relative flex h-form max-w-tab min-w-xs flex-1 items-center gap-1.5 rounded-t-2 border border-b-0 border-transparent pr-1 pl-3 text-2 icon-14",
        active
          ? "z-1 -mb-px h-strip border-line bg-paper font-medium text-1 before:absolute before:-inset-x-px before:-top-px before:rounded-t-2 before:border-t-mark before:border-accent"
          : "hover:bg-hover",
        className,
      )}
      {...props}
    >
      {icon}
      {/* Its area covers the tab, so that a click anywhere but on the cross selects. */}
      <button
        type="button"
        aria-current={active && "page"}
        onClick={onSelect}
        className="min-w-0 flex-1 truncate text-left outline-none after:absolute after:inset-0 after:rounded-t-2 focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-accent"
      >
        {children}
      </button>
      {trailing}
      {onClose && (
        <IconButton
          size="xs"
          label={closeLabel ?? texts.close}
          onClick={onClose}
          className="relative z-1"
        >
          <X />
        </IconButton>
      )}
    </div>
  );
}
