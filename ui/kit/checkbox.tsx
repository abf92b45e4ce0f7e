/*
 * Renders a Base UI checkbox inside `WithLabel`, which hands it the ids to spread onto its root.
 * The box is styled through the data attributes that Base UI sets for its state.
 */
import { Checkbox as BaseCheckbox } from "@base-ui/react/checkbox";
import { Check, Minus } from "lucide-react";
import { cn } from "./cn.ts";
import { type LabelProps, WithLabel } from "./with-label.tsx";

/**
 * Base UI's own `className` may also be a function of the state, which `cn` would drop, so the one
 * from `LabelProps` takes its place.
 */
type CheckboxProps = Omit<BaseCheckbox.Root.Props, "className"> & LabelProps;

/**
 * Without a label, `className` also goes on the box itself. `props` are spread after the ids, so
 * an `id` given by the caller wins.
 */
export function Checkbox({ label, description, className, ...props }: CheckboxProps) {
  return (
    <WithLabel label={label} description={description} className={className}>
      {(ids) => (
        <BaseCheckbox.Root
          className={cn(
            "flex size-box shrink-0 items-center justify-center rounded-1 border border-line-field bg-paper text-on-accent icon-12 transition-colors",
            "data-checked:border-accent data-checked:bg-accent data-indeterminate:border-accent data-indeterminate:bg-accent",
            "data-disabled:border-line-2 data-disabled:bg-sunken data-checked:data-disabled:bg-line-2 data-checked:data-disabled:text-paper",
            !label && className,
          )}
          {...ids}
          {...props}
        >
          <BaseCheckbox.Indicator>
            {props.indeterminate ? <Minus /> : <Check />}
          </BaseCheckbox.Indicator>
        </BaseCheckbox.Root>
      )}
    </WithLabel>
  );
}
