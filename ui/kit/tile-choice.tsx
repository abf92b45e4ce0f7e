/*
 * Offers a few options as a grid of tiles, each a Base UI radio in one group, so one at most is
 * checked and the arrow keys move between them. The caller holds the choice: picking a tile calls
 * `onValueChange`, and the tile looks chosen once the new `value` comes back.
 */
import { Radio } from "@base-ui/react/radio";
import { RadioGroup } from "@base-ui/react/radio-group";
import { type ReactNode, useId } from "react";
import { cn } from "./cn.ts";

/**
 * The options need values that differ as strings too, since `String(value)` is the React key: 1
 * and "1" would clash, and so would two plain objects.
 */
interface TileChoiceProps<Value> {
  label: string;
  value: Value;
  columns?: 2 | 3;
  onValueChange: (value: Value) => void;
  options: readonly { value: Value; label: string; description?: string; icon?: ReactNode }[];
}

/** Chooses one of a few things, as tiles; each may have an icon and a description. */
export function TileChoice<Value>({
  label,
  value,
  columns = 2,
  onValueChange,
  options,
}: TileChoiceProps<Value>) {
  // Unique for each instance, so several groups on a page each take their name from their own
  // visible label.
  const labelId = useId();
  return (
    <div className="flex flex-col gap-1">
      <span id={labelId} className="font-medium">
        {label}
      </span>
      <RadioGroup
        aria-labelledby={labelId}
        value={value}
        onValueChange={(next) => onValueChange(next)}
        className={cn("grid gap-2", columns === 2 ? "grid-cols-2" : "grid-cols-3")}
      >
        {options.map((option) => (
          <Radio.Root
            key={String(option.value)}
            value={option.value}
            className="group flex items-start gap-2 rounded-2 border border-line-2 px-2.5 py-2 transition-colors select-none hover:border-line-field data-checked:border-accent data-checked:bg-accent-wash"
          >
            {option.icon && (
              <span className="flex h-chip items-center text-2 group-data-checked:text-accent">
                {option.icon}
              </span>
            )}
            <span className="min-w-0">
              <span className="block font-medium">{option.label}</span>
              <span className="block text-small text-2">{option.description}</span>
            </span>
          </Radio.Root>
        ))}
      </RadioGroup>
    </div>
  );
}
