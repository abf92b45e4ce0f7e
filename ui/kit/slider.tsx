/*
 * Wraps the Base UI slider as a control with one thumb whose number the caller holds.
 * `onValueChange` reports the new number as the user moves the thumb, and the parent has to pass
 * it back as `value`, or the thumb stays where it was.
 */
import { Slider as BaseSlider } from "@base-ui/react/slider";
import { cn } from "./cn.ts";

interface SliderProps {
  value: number;
  onValueChange: (value: number) => void;
  /** Called once the user lets go. */
  onValueCommitted?: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
  disabled?: boolean;
  "aria-label"?: string;
  className?: string;
}

/**
 * The label is taken out of the props because it names the thumb, the part that takes focus, and
 * not the root.
 */
export function Slider({
  onValueChange,
  onValueCommitted,
  className,
  "aria-label": label,
  ...props
}: SliderProps) {
  return (
    <BaseSlider.Root
      onValueChange={(value) => onValueChange(value)}
      onValueCommitted={(value) => onValueCommitted?.(value)}
      className={cn("w-full", className)}
      {...props}
    >
      <BaseSlider.Control className="flex h-control items-center">
        <BaseSlider.Track className="h-1 w-full rounded-full bg-select">
          <BaseSlider.Indicator className="rounded-full bg-accent data-disabled:bg-line-2" />
          <BaseSlider.Thumb
            aria-label={label}
            className="size-box rounded-full border border-line-field bg-raised has-focus-visible:outline-2 has-focus-visible:outline-offset-1 has-focus-visible:outline-accent data-disabled:border-line-2"
          />
        </BaseSlider.Track>
      </BaseSlider.Control>
    </BaseSlider.Root>
  );
}
