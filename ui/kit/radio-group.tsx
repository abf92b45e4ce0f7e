/*
 * Renders a column of radio buttons from a list of options, each with a label and an optional
 * description. Base UI holds the group together and reports the choice, while `WithLabel` ties the
 * texts to each button through the ids it hands to its child function.
 */
import { Radio } from "@base-ui/react/radio";
import { RadioGroup as BaseRadioGroup } from "@base-ui/react/radio-group";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { WithLabel } from "./with-label.tsx";

interface RadioGroupProps<Value> {
  /**
   * `null` means that nothing is chosen yet.
   */
  value: Value | null;
  onValueChange: (value: Value) => void;
  /**
   * The text form of each value serves as its React key, so it must be unique in the list: 1 and
   * "1" would clash, and so would two plain objects.
   */
  options: readonly {
    value: Value;
    label: ReactNode;
    description?: ReactNode;
    disabled?: boolean;
  }[];
  /**
   * Disables the whole group; the flag in an option disables that one alone.
   */
  disabled?: boolean;
  /** Names the group for screen readers. */
  "aria-label"?: string;
  className?: string;
}

/** Chooses one of several things that need a description. Short ones stand in a `Choice`. */
export function RadioGroup<Value>({
  options,
  onValueChange,
  className,
  ...props
}: RadioGroupProps<Value>) {
  return (
    <BaseRadioGroup
      onValueChange={(value) => onValueChange(value as Value)}
      className={cn("flex flex-col gap-2", className)}
      {...props}
    >
      {options.map(({ value, label, description, disabled }) => (
        <WithLabel key={String(value)} label={label} description={description}>
          {(ids) => (
            <Radio.Root
              {...ids}
              value={value}
              disabled={disabled}
              className="flex size-box items-center justify-center rounded-full border border-line-field bg-paper transition-colors data-checked:border-accent data-checked:bg-accent data-disabled:border-line-2 data-disabled:bg-sunken"
            >
              <Radio.Indicator className="size-dot rounded-full bg-on-accent data-disabled:bg-line-field" />
            </Radio.Root>
          )}
        </WithLabel>
      ))}
    </BaseRadioGroup>
  );
}
