import { Button as BaseButton } from "@base-ui/react/button";
import { cva, type VariantProps } from "class-variance-authority";
import { cn } from "./cn.ts";
import { Spinner } from "./spinner.tsx";

export const buttonLook = cva(
  [
    "inline-flex shrink-0 items-center justify-center border border-transparent rounded-2",
    "font-medium whitespace-nowrap select-none icon-14 transition-colors",
    "data-disabled:border-line data-disabled:bg-transparent data-disabled:bg-none data-disabled:text-off",
  ],
  {
    variants: {
      variant: {
        line: "border-line-2 bg-raised text-1 hover:border-line-field hover:tint-hover active:tint-press data-popup-open:tint-press",
        ghost:
          "text-2 hover:bg-hover hover:text-1 active:bg-press active:text-1 aria-pressed:bg-press aria-pressed:text-1 data-popup-open:bg-press data-popup-open:text-1 data-disabled:border-transparent",
        ink: "bg-ink text-on-ink hover:bg-ink-hover active:tint-press",
        ask: "bg-accent text-on-accent hover:bg-accent-hover active:tint-press",
        danger: "bg-danger text-on-danger hover:bg-danger-hover active:tint-press",
        "danger-line":
          "border-danger-line bg-raised text-danger hover:border-danger hover:tint-hover active:tint-press",
      },
      size: {
        sm: "h-slim gap-1 px-2 text-small",
        md: "h-control gap-1.5 px-2.5 text-ui",
        lg: "h-form gap-1.5 px-3 text-ui",
      },
    },
  },
);

export interface ButtonProps
  extends Omit<BaseButton.Props, "className">, VariantProps<typeof buttonLook> {
  className?: string;
  /** Shows a spinner and takes no clicks. */
  busy?: boolean;
}

/** A button that is disabled keeps the focus, and a press on it takes none from an editor beside it. */
export const PlainButton = (props: BaseButton.Props) => (
  <BaseButton focusableWhenDisabled {...props} />
);

/**
 * `line` is the everyday button, `ghost` the one of bars. Of the filled ones a group holds one at
 * most: `ink` the main action of a form, `ask` where the product waits for an answer, `danger` the
 * last step of deleting; `danger-line` leads there.
 */
export function Button({
  variant = "line",
  size = "md",
  busy = false,
  disabled,
  className,
  children,
  ...props
}: ButtonProps) {
  return (
    <PlainButton
      className={cn(buttonLook({ variant, size }), className)}
      disabled={disabled || busy}
      {...props}
    >
      {busy && <Spinner />}
      {children}
    </PlainButton>
  );
}
