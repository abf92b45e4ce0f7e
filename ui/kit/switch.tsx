/*
 * Draws an on/off switch on the Base UI one and leaves its label and description to `WithLabel`.
 * The ids from there go onto the switch before the caller's props, so an `id` passed by the caller
 * wins.
 */
import { Switch as BaseSwitch } from "@base-ui/react/switch";
import { cn } from "./cn.ts";
import { type LabelProps, WithLabel } from "./with-label.tsx";

type SwitchProps = Omit<BaseSwitch.Root.Props, "className"> & LabelProps;

/** Takes effect at once. What waits for a Save button is a `Checkbox`. */
export function Switch({ label, description, className, ...props }: SwitchProps) {
  // Without a label, `className` goes to the switch itself as well, after its own classes.
  return (
    <WithLabel label={label} description={description} className={className}>
      {(ids) => (
        <BaseSwitch.Root
          className={cn(
            "relative h-box w-control shrink-0 rounded-full bg-line-field transition-colors",
            "data-checked:bg-accent data-disabled:bg-line-2 data-checked:data-disabled:bg-accent-line",
            !label && className,
          )}
          {...ids}
          {...props}
        >
          <BaseSwitch.Thumb className="absolute top-0.5 left-0.5 size-3 rounded-full bg-paper transition-transform data-checked:translate-x-3 data-checked:bg-on-accent" />
        </BaseSwitch.Root>
      )}
    </WithLabel>
  );
}
