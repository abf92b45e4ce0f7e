import { Check, Copy } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useCopy } from "#ui/kit/use-copy.ts";

export function CopyErrorButton({ errorMessage }: { errorMessage: string }) {
  const { copied, copy } = useCopy("Failed to copy error message:");
  return (
    <Tooltip text={copied ? "Copied!" : "Copy error message"}>
      <Button
        variant="ghost"
        size="sm"
        className={cn(copied && "text-ok hover:text-ok")}
        onClick={(event) => {
          // A card around the button would open or close.
          event.stopPropagation();
          copy(errorMessage);
        }}
      >
        {copied ? <Check /> : <Copy />}
        {copied ? "Copied" : "Copy"}
      </Button>
    </Tooltip>
  );
}
