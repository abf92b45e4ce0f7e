/*
 * Radix toggle groups in the look of the single toggle. The group hands its variant and size down
 * through a context, so that they need not be repeated on its items.
 */
import { createContext, useContext, type ComponentProps } from "react";
import type { VariantProps } from "class-variance-authority";
import { ToggleGroup as ToggleGroupPrimitive } from "radix-ui";
import { toggleVariants } from "@/components/ui/toggle";
import { cn } from "@/lib/utils";

type Look = VariantProps<typeof toggleVariants>;

const LookContext = createContext<Look>({});

function ToggleGroup({
  className,
  variant,
  size,
  children,
  ...props
}: ComponentProps<typeof ToggleGroupPrimitive.Root> & Look) {
  return (
    <ToggleGroupPrimitive.Root
      className={cn("flex items-center justify-center gap-1", className)}
      {...props}
    >
      <LookContext value={{ variant, size }}>{children}</LookContext>
    </ToggleGroupPrimitive.Root>
  );
}

function ToggleGroupItem({
  className,
  variant,
  size,
  ...props
}: ComponentProps<typeof ToggleGroupPrimitive.Item> & Look) {
  // The group's look wins over the item's own: in a group of size "sm", an item of size "lg" is
  // still "sm". If neither names one, the defaults of `toggleVariants` apply.
  const group = useContext(LookContext);
  return (
    <ToggleGroupPrimitive.Item
      className={cn(
        toggleVariants({
          variant: group.variant ?? variant,
          size: group.size ?? size,
        }),
        className,
      )}
      {...props}
    />
  );
}

export { ToggleGroup, ToggleGroupItem };
