import { lazy, type MouseEvent, Suspense } from "react";
import { cn } from "./cn.ts";
import type { MarkdownViewProps } from "./markdown-view.tsx";

const MarkdownView = lazy(() => import("./markdown-view.tsx"));

interface MarkdownProps extends MarkdownViewProps {
  /** A click on a link never leaves the page; this opens the address elsewhere. */
  onOpenLink: (url: string) => void;
  className?: string;
}

/**
 * GitHub-flavoured Markdown without raw HTML. The renderer loads with the first text, which keeps
 * its place until then.
 */
export function Markdown({ onOpenLink, className, ...props }: MarkdownProps) {
  const openLink = (event: MouseEvent) => {
    const link = (event.target as Element).closest("a");
    if (!link) return;
    event.preventDefault();
    const url = link.getAttribute("href");
    if (url) onOpenLink(url);
  };
  return (
    <div
      className={cn("min-w-0 text-read wrap-anywhere", className)}
      onClick={openLink}
      onAuxClick={openLink}
    >
      <Suspense fallback={<div className="invisible whitespace-pre-wrap">{props.text}</div>}>
        <MarkdownView {...props} />
      </Suspense>
    </div>
  );
}
