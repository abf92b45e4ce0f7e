/*
 * Wraps DayPicker with the application's classes and icons, and leaves selection, months and all
 * other behaviour to the caller's props. The classes are keyed by the names DayPicker gives its
 * parts, and the look of buttons is borrowed from buttonVariants. Entries passed in classNames or
 * components replace the defaults of the same key.
 */
import type { ComponentProps } from "react";
import { ChevronDown, ChevronLeft, ChevronRight, ChevronUp } from "lucide-react";
import { DayPicker } from "react-day-picker";
import { buttonVariants } from "@/components/ui/button";
import { cn } from "@/lib/utils";

type CalendarProps = ComponentProps<typeof DayPicker> & {
  /** Another name for `autoFocus`. */
  initialFocus?: boolean;
};

const chevrons = {
  up: ChevronUp,
  down: ChevronDown,
  left: ChevronLeft,
  right: ChevronRight,
};

/**
 * Built once when the module loads and shared by both arrows. The size falls back to "default",
 * whose h-10, px-4 and py-2 are followed here by size-7 and p-0.
 */
const navigationButton = cn(
  buttonVariants({ variant: "outline" }),
  "size-7 bg-transparent p-0 opacity-50 hover:opacity-100",
);

function Calendar({
  className,
  classNames,
  components,
  showOutsideDays = true,
  initialFocus,
  ...props
}: CalendarProps) {
  // A passed classNames entry replaces the whole string for its key; it is not joined to it. Some
  // entries depend on each other: nav lies over the caption and is placed against the relative
  // months element, and the transparent dropdown covers the visible caption label to take the
  // clicks.
  return (
    <DayPicker
      showOutsideDays={showOutsideDays}
      autoFocus={initialFocus}
      className={cn("w-fit p-3", className)}
      classNames={{
        months: "relative flex flex-col gap-4 sm:flex-row",
        month: "space-y-4",
        month_caption: "flex h-7 items-center justify-center",
        caption_label: "flex items-center gap-1 text-sm font-medium",
        dropdowns: "flex items-center gap-2 text-sm",
        dropdown_root: "relative",
        dropdown: "absolute inset-0 cursor-pointer opacity-0",
        nav: "absolute inset-x-0 top-0 z-10 flex justify-between",
        button_previous: navigationButton,
        button_next: navigationButton,
        month_grid: "w-full border-collapse space-y-1",
        weekdays: "flex",
        weekday: "w-9 text-[0.8rem] font-normal text-muted-foreground",
        week: "mt-2 flex w-full",
        day: "size-9 p-0 text-center text-sm first:rounded-l-md last:rounded-r-md",
        day_button: cn(buttonVariants({ variant: "ghost" }), "size-9 p-0 font-normal"),
        selected:
          "[&>button]:bg-primary [&>button]:text-primary-foreground [&>button]:hover:bg-primary [&>button]:hover:text-primary-foreground",
        range_start: "rounded-l-md bg-accent",
        range_end: "rounded-r-md bg-accent",
        // These days are "selected" as well, but must not look like the ends.
        range_middle: "bg-accent [&>button]:!bg-transparent [&>button]:!text-accent-foreground",
        today: "[&:not([data-selected])>button]:bg-accent",
        outside: "text-muted-foreground opacity-50",
        disabled: "text-muted-foreground opacity-50",
        hidden: "invisible",
        ...classNames,
      }}
      components={{
        // Serves the month arrows as well as the dropdowns, so the icon is picked by orientation,
        // with left when none is given.
        Chevron: ({ orientation = "left", className: iconClassName }) => {
          const Icon = chevrons[orientation];
          return <Icon className={cn("size-4", iconClassName)} />;
        },
        ...components,
      }}
      {...props}
    />
  );
}

export { Calendar, type CalendarProps };
