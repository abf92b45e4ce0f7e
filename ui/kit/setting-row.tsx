import type { ReactNode } from "react";
import { cn } from "./cn.ts";

interface SettingRowProps {
  /** The id of the control. The description gets this id with "-description" after it. */
  htmlFor?: string;
  label: ReactNode;
  description?: ReactNode;
  /** The control stands at the top, beside several lines of text or with buttons under it. */
  tall?: boolean;
  className?: string;
  /** The control. */
  children: ReactNode;
}

/** One setting: its words left, its control right, or under them where there is little space. */
export function SettingRow({
  htmlFor,
  label,
  description,
  tall,
  className,
  children,
}: SettingRowProps) {
  return (
    <div className={cn("@container border-b", className)}>
      <div
        className={cn(
          "flex min-h-setting flex-col justify-center gap-2 py-2 @xl:flex-row @xl:items-center @xl:justify-start @xl:gap-6",
          tall && "py-3 @xl:items-start",
        )}
      >
        <div className="min-w-0 flex-1">
          <label htmlFor={htmlFor} className="font-medium">
            {label}
          </label>
          {description && (
            <div
              id={htmlFor && `${htmlFor}-description`}
              className="mt-px text-small wrap-anywhere text-2"
            >
              {description}
            </div>
          )}
        </div>
        <div className="flex shrink-0 flex-col items-start gap-2 @xl:items-end @xl:**:[[role=combobox]]:w-sm">
          {children}
        </div>
      </div>
    </div>
  );
}
