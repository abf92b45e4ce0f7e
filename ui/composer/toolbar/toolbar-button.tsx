import { Button, type ButtonProps } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Tooltip } from "#ui/kit/tooltip.tsx";

/** A quiet control in the bottom row of a composer. */
export function ToolbarButton({ tooltip, className, ...props }: ButtonProps & { tooltip: string }) {
  return (
    <Tooltip side="top" text={tooltip}>
      <Button
        variant="ghost"
        size="sm"
        className={cn("px-1.5 font-normal", className)}
        {...props}
      />
    </Tooltip>
  );
}
