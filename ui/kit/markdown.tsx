import { type ComponentType, type MouseEvent, useEffect, useState } from "react";
import { cn } from "./cn.ts";
import { CodeBlock } from "./code-block.tsx";
import { LazyStack } from "./lazy-mount.tsx";
import { createMarkdownSplitter, withDefinitions } from "./markdown-segments.ts";
import type { MarkdownViewProps } from "./markdown-view.tsx";

let renderer: { View: ComponentType<MarkdownViewProps> } | undefined;

/** A page that is sure to show Markdown may start this early. */
export async function loadMarkdownView(): Promise<void> {
  renderer = { View: (await import("./markdown-view.tsx")).default };
}

/** Not `lazy`, which holds a view back for 300 ms even when its code is there. */
function useRenderer() {
  const [loaded, setLoaded] = useState(renderer);
  useEffect(() => {
    if (!loaded) void loadMarkdownView().then(() => setLoaded(renderer));
  }, [loaded]);
  return loaded;
}

const mostPlainCharacters = 4000;

/** A short text without any of it looks the same without the renderer. */
const markup = /[*_`#[\]<>|~\\&@\r\n\t]|:\/\/|www\.|^ *(?:[-+]|\d+[.)])(?: |$)|^ *-[- ]*$|^ {4}/i;

const hugeText = 500_000;

/** With kerning, a browser measures the rest of a word anew for each of its lines. */
const endlessWord = /(?:^|\s)\S{1000}/;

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
  const markdown = useRenderer();
  const isPlain = text.length <= mostPlainCharacters && !markup.test(text);
  const openLink = (event: MouseEvent) => {
    const link = (event.target as Element).closest("a");
    if (!link || event.button > 1) return;
    event.preventDefault();
    const url = link.getAttribute("href");
    if (url) onOpenLink(url);
  };
  return (
    <div
      data-markdown
      // Arabic and Hebrew begin at the right.
      dir="auto"
      className={cn(
        "min-w-0 text-read wrap-anywhere",
        endlessWord.test(text) && "[font-kerning:none]",
        className,
      )}
      onClick={openLink}
      onAuxClick={openLink}
    >
      {markdown && !isPlain ? (
        <LazyStack
          items={segments}
          // A segment of a huge text can be a list of a thousand links.
          pageSize={text.length > hugeText ? 1 : 8}
          itemHeight={400}
        >
          {(segment) =>
            segment.fence ? (
              <CodeBlock key={segment.start} code={segment.text} {...segment.fence} />
            ) : (
              <markdown.View
                key={segment.start}
                text={withDefinitions(segment, segments)}
                streaming={streaming && segment === segments.at(-1)}
                components={components}
              />
            )
          }
        </LazyStack>
      ) : (
        <div className={isPlain ? undefined : "invisible whitespace-pre-wrap"}>
          {text.slice(0, mostPlainCharacters)}
        </div>
      )}
    </div>
  );
}
