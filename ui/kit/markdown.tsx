import { lazy, type MouseEvent, Suspense, useState } from "react";
import { cn } from "./cn.ts";
import { CodeBlock } from "./code-block.tsx";
import { LazyStack } from "./lazy-mount.tsx";
import { createMarkdownSplitter } from "./markdown-segments.ts";
import type { MarkdownViewProps } from "./markdown-view.tsx";

/** A page that is sure to show Markdown may start this early. */
export const loadMarkdownView = () => import("./markdown-view.tsx");
const MarkdownView = lazy(loadMarkdownView);

interface MarkdownProps extends MarkdownViewProps {
  /** A click on a link never leaves the page; this opens the address elsewhere. */
  onOpenLink: (url: string) => void;
  className?: string;
}

/**
 * GitHub-flavoured Markdown without raw HTML. The renderer loads with the first text, which keeps
 * its place until then.
 */
export function Markdown({ text, streaming, components, onOpenLink, className }: MarkdownProps) {
  const [split] = useState(createMarkdownSplitter);
  const segments = split(text);
  const openLink = (event: MouseEvent) => {
    const link = (event.target as Element).closest("a");
    if (!link || event.button > 1) return;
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
      <Suspense
        fallback={<div className="invisible whitespace-pre-wrap">{text.slice(0, 4000)}</div>}
      >
        <LazyStack items={segments} pageSize={8} itemHeight={400}>
          {(segment) =>
            segment.fence ? (
              <CodeBlock key={segment.start} code={segment.text} {...segment.fence} />
            ) : (
              <MarkdownView
                key={segment.start}
                text={segment.text}
                streaming={streaming && segment === segments.at(-1)}
                components={components}
              />
            )
          }
        </LazyStack>
      </Suspense>
    </div>
  );
}
