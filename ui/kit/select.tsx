import { Select as BaseSelect } from "@base-ui/react/select";
import { ChevronsUpDown } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { fieldFrame } from "./field-frame.ts";
import { MenuCheck, menuHint, menuLabel, menuPopup, menuRow } from "./menu-look.tsx";
import { usePopupLandmark } from "./popup-landmark.ts";

export interface SelectOption<Value> {
  value: Value;
  label: ReactNode;
  /** A line under the label, in the open list only. */
  description?: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
}

interface SelectGroup<Value> {
  label: ReactNode;
  options: readonly SelectOption<Value>[];
}

interface SelectProps<Value> {
  value: Value | null;
  onValueChange: (value: Value) => void;
  /** To ask anew for options that are made elsewhere. */
  onOpen?: () => void;
  options: readonly (SelectOption<Value> | SelectGroup<Value>)[];
  /** Shown while nothing is chosen. */
  placeholder?: ReactNode;
  size?: "md" | "lg";
  disabled?: boolean;
  id?: string;
  name?: string;
  className?: string;
  /** What gets the focus when the list closes, such as the text that a toolbar works on. */
  finalFocus?: () => HTMLElement | null;
  "aria-label"?: string;
  "aria-describedby"?: string;
  "data-testid"?: string;
}

/** Chooses one of a few known values. For two or three short ones take `Choice`. */
export function Select<Value>({
  value,
  onValueChange,
  onOpen,
  options,
  placeholder,
  size = "md",
  disabled,
  id,
  name,
  className,
  finalFocus,
  ...props
}: SelectProps<Value>) {
  const landmark = usePopupLandmark("options");
  const all = options.flatMap((entry) => ("options" in entry ? entry.options : [entry]));
  const chosen = all.find((option) => Object.is(option.value, value));
  return (
    <BaseSelect.Root
      value={value}
      onValueChange={(next, { reason }) => {
        // Base UI itself goes back to the option that was chosen first, when the list changes. And a letter that is typed
        // on the closed list would choose unseen.
        if (next !== null && reason !== "none") onValueChange(next);
      }}
      onOpenChange={(isOpen) => isOpen && onOpen?.()}
      disabled={disabled}
      id={id}
      name={name}
    >
      <BaseSelect.Trigger
        className={cn(
          fieldFrame({ size, edge: "quiet" }),
          "text-left select-none data-popup-open:border-line-field",
          className,
        )}
        {...props}
      >
        {chosen?.icon}
        <span className={cn("min-w-0 flex-1 truncate", !chosen && "text-3")}>
          {chosen ? chosen.label : placeholder}
        </span>
        <ChevronsUpDown className="text-3" />
      </BaseSelect.Trigger>
      <BaseSelect.Portal>
        <BaseSelect.Positioner
          {...landmark}
          align="start"
          alignItemWithTrigger={false}
          sideOffset={4}
          collisionPadding={8}
          className="outline-none"
        >
          <BaseSelect.Popup
            finalFocus={finalFocus}
            className={cn(menuPopup, "min-w-(--anchor-width)")}
          >
            <BaseSelect.List>
              {options.map((entry, index) =>
                "options" in entry ? (
                  <BaseSelect.Group key={index}>
                    <BaseSelect.GroupLabel className={menuLabel}>
                      {entry.label}
                    </BaseSelect.GroupLabel>
                    {entry.options.map((option) => (
                      <Option key={String(option.value)} {...option} />
                    ))}
                  </BaseSelect.Group>
                ) : (
                  <Option key={String(entry.value)} {...entry} />
                ),
              )}
            </BaseSelect.List>
          </BaseSelect.Popup>
        </BaseSelect.Positioner>
      </BaseSelect.Portal>
    </BaseSelect.Root>
  );
}

function Option<Value>({ value, label, description, icon, disabled }: SelectOption<Value>) {
  return (
    <BaseSelect.Item value={value} disabled={disabled} className={cn(menuRow, "items-start py-1")}>
      <MenuCheck />
      {icon && <span className="flex h-chip items-center text-2">{icon}</span>}
      <span className="min-w-0">
        <BaseSelect.ItemText className="block">{label}</BaseSelect.ItemText>
        {description && <span className={cn("block", menuHint)}>{description}</span>}
      </span>
    </BaseSelect.Item>
  );
}
