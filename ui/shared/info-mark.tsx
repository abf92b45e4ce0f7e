import { Info } from "lucide-react";
import { Tooltip } from "#ui/kit/tooltip.tsx";

/** An icon that explains the text beside it in a tooltip. */
export function InfoMark({ text }: { text: string }) {
  return (
    <Tooltip side="top" text={text}>
      <span
        role="img"
        aria-label={text}
        tabIndex={0}
        className="inline-flex h-chip items-center rounded-1 align-top text-3 icon-14"
      >
        <Info />
      </span>
    </Tooltip>
  );
}
