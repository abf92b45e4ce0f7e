import type { ReactNode } from "react";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { cn } from "#ui/kit/cn.ts";

interface DetailsSectionProps {
  title: string;
  /** Shown as JSON, in place of `children`. */
  data?: unknown;
  mono?: boolean;
  children?: ReactNode;
}

/** One part of what will be sent, closed at first. */
export function DetailsSection({ title, data, mono = true, children }: DetailsSectionProps) {
  return (
    <Collapsible title={title} variant="sidebar">
      <div
        // Long content scrolls, so the keyboard has to reach it.
        tabIndex={0}
        className={cn(
          "mb-2 max-h-xs overflow-y-auto rounded-2 border bg-sunken px-2.5 py-2 wrap-anywhere whitespace-pre-wrap focus-visible:-outline-offset-2",
          mono ? "font-mono text-code" : "text-small",
        )}
      >
        {data === undefined ? children : JSON.stringify(data, null, 2)}
      </div>
    </Collapsible>
  );
}
