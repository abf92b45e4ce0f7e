import { CircleAlert, CircleCheck, CircleX, Info, TriangleAlert, X } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { createPortal } from "react-dom";
import { Toaster as Sonner } from "sonner";
import { buttonLook } from "./button.tsx";
import { cn } from "./cn.ts";
import { IconButton } from "./icon-button.tsx";
import { Spinner } from "./spinner.tsx";
import { useKitTexts } from "./texts.ts";

const icons = {
  info: <Info className="text-2" />,
  ok: <CircleCheck className="text-ok" />,
  warn: <TriangleAlert className="text-warn" />,
  danger: <CircleX className="text-danger" />,
  busy: <Spinner className="mx-0.5 text-accent" />,
  ask: <CircleAlert className="text-warn" />,
};

const frame =
  "flex items-start gap-2.5 rounded-3 border border-line-2 bg-raised py-2.5 pr-2 pl-3 text-ui text-1 shadow-menu font-sans";

interface ToastProps {
  variant?: keyof typeof icons;
  title?: ReactNode;
  /** Small icon buttons before the close button. */
  actions?: ReactNode;
  onClose?: () => void;
  closeLabel?: string;
  className?: string;
  /** The message, and buttons under it. */
  children?: ReactNode;
}

/** The view of a toast that holds more than a line of text. */
export function Toast({
  variant = "info",
  title,
  actions,
  onClose,
  closeLabel,
  className,
  children,
}: ToastProps) {
  const texts = useKitTexts();
  return (
    <div className={cn(frame, "w-md max-w-full", className)}>
      <span className="flex h-chip items-center icon-16">{icons[variant]}</span>
      <div className="min-w-0 flex-1 wrap-anywhere">
        {title && <div className="font-semibold">{title}</div>}
        {children}
      </div>
      {(actions || onClose) && (
        <span className="-my-0.5 flex">
          {actions}
          {onClose && (
            <IconButton size="sm" label={closeLabel ?? texts.close} onClick={onClose}>
              <X />
            </IconButton>
          )}
        </span>
      )}
    </div>
  );
}

const line = cn(frame, "w-full");

const edgeGap = 16;
const bottomVariable = "--toasts-bottom";
const offset = { left: edgeGap, right: edgeGap, bottom: `var(${bottomVariable}, ${edgeGap}px)` };
/** The corner of the window that two toasts take. */
const corner = { width: 372, height: 160 };
const dialogFooters = new Set<HTMLElement>();

/** A ref for the footer of a dialog: toasts stand above it where they would cover its buttons. */
export function keepToastsAbove(footer: HTMLElement): () => void {
  const observer = new ResizeObserver(placeToasts);
  // The footer moves when its dialog or the window changes size.
  for (const element of [footer.parentElement ?? footer, document.body]) observer.observe(element);
  dialogFooters.add(footer);
  return () => {
    observer.disconnect();
    dialogFooters.delete(footer);
    placeToasts();
  };
}

function placeToasts(): void {
  const offsets = Array.from(dialogFooters, (footer) => footer.getBoundingClientRect())
    .filter(
      ({ right, bottom }) =>
        right > innerWidth - corner.width && bottom > innerHeight - corner.height,
    )
    .map(({ top }) => innerHeight - top + edgeGap / 2);
  document.body.style.setProperty(bottomVariable, `${Math.max(edgeGap, ...offsets)}px`);
}

/** Where toasts appear: once in a window, at the lower right. A `toast.custom` holds a `Toast`. */
export function Toaster(props: ComponentProps<typeof Sonner>) {
  const texts = useKitTexts();
  // At the end of the body, so that an open dialog does not cover what went wrong in it.
  return createPortal(
    <Sonner
      containerAriaLabel={texts.notifications}
      expand
      gap={8}
      offset={offset}
      mobileOffset={offset}
      position="bottom-right"
      icons={{ success: icons.ok, info: icons.info, warning: icons.warn, error: icons.danger }}
      toastOptions={{
        unstyled: true,
        classNames: {
          success: line,
          info: line,
          warning: line,
          error: line,
          icon: "flex h-chip items-center icon-16",
          content: "min-w-0 flex-1 wrap-anywhere whitespace-pre-line",
          description: "text-small text-2",
          actionButton: buttonLook({ variant: "line", size: "sm" }),
        },
      }}
      {...props}
    />,
    document.body,
  );
}

/** Tells clicks on a toast from those on the page around a dialog. */
export const isInToast = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest("[data-sonner-toaster]") !== null;
