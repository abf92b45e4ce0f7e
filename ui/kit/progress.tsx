import { Progress as BaseProgress } from "@base-ui/react/progress";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";

const tones = { accent: "bg-accent", ok: "bg-ok", warn: "bg-warn" };

interface ProgressProps {
  /** In percent. Where no measure is known, a `Status` of the variant `busy` says what runs. */
  value: number;
  /** Stands over the bar. */
  label?: ReactNode;
  tone?: keyof typeof tones;
  "aria-label"?: string;
  className?: string;
}

export function Progress({ value, label, tone = "accent", className, ...props }: ProgressProps) {
  return (
    <BaseProgress.Root value={value} className={cn("flex flex-col gap-1.5", className)} {...props}>
      {label && <BaseProgress.Label className="text-small text-2">{label}</BaseProgress.Label>}
      <BaseProgress.Track className="h-1 overflow-hidden rounded-full bg-select">
        <BaseProgress.Indicator className={cn("rounded-full transition-[width]", tones[tone])} />
      </BaseProgress.Track>
    </BaseProgress.Root>
  );
}
