/*
 * Draws a short list of options as a Base UI radio group styled as joined buttons. The caller
 * holds the value: a click only reports the new one through `onValueChange`, and the look follows
 * once `value` comes back changed.
 */
import { Radio } from "@base-ui/react/radio";
import { RadioGroup } from "@base-ui/react/radio-group";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { SteadyText } from "./steady-text.tsx";

interface ChoiceProps<Value> {
  value: Value;
  /**
   * Gets the value alone; the event details that Base UI passes as a second argument are dropped.
   */
  onValueChange: (value: Value) => void;
  /**
   * Values also serve as React keys through `String(value)`, so they must differ as text: 1 and
   * "1" would collide, as would two plain objects.
   */
  options: readonly { value: Value; label: string; icon?: ReactNode; disabled?: boolean }[];
  disabled?: boolean;
  /** Names the choice for screen readers. */
  "aria-label"?: string;
  "data-testid"?: string;
  className?: string;
}

/** Joined buttons of which one is chosen, for two or three short values. */
export function Choice<Value>({ options, onValueChange, className, ...props }: ChoiceProps<Value>) {
  return (
    <RadioGroup
      onValueChange={(value) => onValueChange(value)}
      className={cn(
        "inline-flex h-fit min-h-control shrink-0 rounded-2 border border-line-2 bg-sunken",
        className,
      )}
      {...props}
    >
      {options.map(({ value, label, icon, disabled }) => (
        <Radio.Root
          key={String(value)}
          value={value}
          disabled={disabled}
          className={cn(
            "-m-px flex items-center gap-1.5 rounded-2 border border-transparent px-3 py-0.5 text-2 icon-14 transition-colors select-none hover:text-1",
            "data-checked:border-line-field data-checked:bg-raised data-checked:font-medium data-checked:text-1",
            "focus-visible:z-1 data-disabled:text-off",
          )}
        >
          {icon}
          <SteadyText>{label}</SteadyText>
        </Radio.Root>
      ))}
    </RadioGroup>
  );
}
