/*
 * Builds tabs from the Base UI parts. The root holds the chosen value, either given as `value` or
 * kept by itself from `defaultValue`, and a tab shows the panel that has the same `value`. Moving
 * focus along the list with the arrow keys already switches panels.
 */
import { Tabs as BaseTabs } from "@base-ui/react/tabs";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { SteadyText } from "./steady-text.tsx";

interface TabsProps<Value extends string> {
  value?: Value;
  defaultValue?: Value;
  onValueChange?: (value: Value) => void;
  className?: string;
  /** A `TabList` with its `Tab`s, then a `TabPanel` for each. */
  children: ReactNode;
}

/**
 * `Value` narrows the callback for the compiler only: a `Tab` takes any string, and nothing
 * compares it with the union at run time.
 */
export function Tabs<Value extends string>({ onValueChange, ...props }: TabsProps<Value>) {
  return <BaseTabs.Root onValueChange={(value: Value) => onValueChange?.(value)} {...props} />;
}

export function TabList({
  className,
  ...props
}: Omit<BaseTabs.List.Props, "className"> & { className?: string }) {
  return (
    <BaseTabs.List
      activateOnFocus
      className={cn("flex h-form shrink-0 gap-4 border-b", className)}
      {...props}
    />
  );
}

interface TabProps {
  value: string;
  icon?: ReactNode;
  disabled?: boolean;
  children: ReactNode;
}

/**
 * The active tab turns semibold, so a plain string goes through `SteadyText` to keep its width.
 * Other children get no such space.
 */
export function Tab({ icon, children, ...props }: TabProps) {
  return (
    <BaseTabs.Tab
      className="flex h-form items-center gap-1.5 border-b-2 border-transparent whitespace-nowrap text-2 icon-14 outline-offset-2 transition-colors select-none hover:border-line-2 hover:text-1 data-active:border-accent data-active:font-semibold data-active:text-1 data-disabled:text-off"
      {...props}
    >
      {icon}
      {typeof children === "string" ? <SteadyText>{children}</SteadyText> : children}
    </BaseTabs.Tab>
  );
}

export function TabPanel({
  className,
  ...props
}: Omit<BaseTabs.Panel.Props, "className"> & { className?: string }) {
  return <BaseTabs.Panel className={cn("rounded-2", className)} {...props} />;
}
