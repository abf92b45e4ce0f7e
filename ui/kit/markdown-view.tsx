import { Component, memo, type ReactNode } from "react";
import { type Components, Streamdown } from "streamdown/core";
import { ClippedText } from "./clipped-text.tsx";
import { cn } from "./cn.ts";
import { CodeBlock } from "./code-block.tsx";
import { headingElements } from "./markdown-headings.tsx";
import { MarkdownLink } from "./markdown-link.tsx";
import { MarkdownMedia } from "./markdown-media.tsx";
import { remarkPlugins, rememberingPlugins } from "./markdown-memory.ts";
import { useKitTexts } from "./texts.ts";

export interface MarkdownViewProps {
  text: string;
  /** More of the text follows: open marks at its end are closed for now. */
  streaming?: boolean;
  /** Views that replace ours, by element name. */
  components?: Components;
}

/** Renders one segment of a text, and again only when that changes. */
export default memo(function MarkdownView({
  text,
  streaming = false,
  components,
}: MarkdownViewProps) {
  if (isTooCostly(text)) return <PlainText text={text} />;
  return (
    <PlainOnError text={text}>
      <Streamdown
        // The static mode builds another tree, which would flicker when a stream ends.
        mode="streaming"
        parseIncompleteMarkdown={streaming}
        remend={repairs}
        controls={false}
        linkSafety={noLinkDialog}
        {...(streaming ? { remarkPlugins } : rememberingPlugins)}
        className={prose}
        components={components ? { ...elements, ...components } : elements}
      >
        {text}
      </Streamdown>
    </PlainOnError>
  );
});

const repairs = { linkMode: "text-only", katex: false } as const;
const noLinkDialog = { enabled: false };

const mostCharacters = 24_000;
const mostMarks = 1000;
const mostMissingCells = 1000;

/** The parser's time grows with the square of the marks in one paragraph, and of their depth. */
function isTooCostly(text: string): boolean {
  if (text.length > mostCharacters || /^[ \t>*+\-\d.)]{200}(?<=[>*+.)-] .*)/m.test(text))
    return true;
  if (countMissingCells(text) > mostMissingCells) return true;
  return text
    .split(/\n\s*\n|\n(?=\s*(?:[-*+|]|\d+[.)]) )/)
    .some((paragraph) => (paragraph.match(/[*_~[\]<>`]/g)?.length ?? 0) > mostMarks);
}

/** The line below the head of a table, which may be in a list or a quote. */
const tableRule = /^[\s>*+\d.):|-]*$/;
const countBars = (line: string) => line.split("|").length - 1;

/** Each row of a table gets as many cells as its head has, so a short text can make a million of them. */
function countMissingCells(text: string): number {
  const paragraphs = text.split(/(?:\r\n?|\n)[ \t]*(?:\r\n?|\n)/);
  const missing = paragraphs.map((paragraph) => {
    const lines = paragraph.split(/\r\n?|\n/);
    const rules = lines.filter((line) => line.includes("-") && tableRule.test(line));
    const columns = Math.max(0, ...rules.map(countBars));
    return columns * lines.length - countBars(paragraph);
  });
  return missing.reduce((sum, count) => sum + Math.max(0, count), 0);
}

function PlainText({ text }: { text: string }) {
  return (
    <div className="whitespace-pre-wrap">
      <ClippedText text={text} />
    </div>
  );
}

/** No text may take the page down with it. */
class PlainOnError extends Component<{ text: string; children: ReactNode }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render() {
    return this.state.hasFailed ? <PlainText text={this.props.text} /> : this.props.children;
  }
}

const prose = cn(
  "flex flex-col gap-2 space-y-0",
  "[&_:is(h1,h2,h3,h4,h5,h6)]:mt-2 [&_:is(h1,h2,h3,h4,h5,h6)]:font-semibold [&_:is(h1,h2)]:text-title",
  "[&_:is(ul,ol)]:ps-6 [&_ol]:list-decimal [&_ul]:list-disc [&_li]:marker:normal-nums [&_li]:marker:text-3",
  "[&_li]:my-0.5 [&_:is(li,blockquote)>:is(p,div)]:my-1 [&_li:has(>input)]:list-none [&_li>input]:-ms-4",
  // Each paragraph begins on the side of its own language.
  "[&_:is(p,li,h1,h2,h3,h4,h5,h6)]:[unicode-bidi:plaintext]",
  "[&_strong]:font-semibold [&_hr]:my-2 [&_blockquote]:border-s-mark [&_blockquote]:ps-3 [&_blockquote]:text-2",
  "[&_table]:block [&_table]:overflow-x-auto [&_table]:text-ui [&_table]:wrap-normal [&_:is(th,td)]:border [&_:is(th,td)]:px-2 [&_:is(th,td)]:py-1 [&_th]:bg-sunken [&_th]:text-left [&_th]:font-medium",
  "[&_:is(img,video)]:rounded-2 [&_a]:underline [&_a]:underline-offset-2",
);

// The renderer's own elements carry the classes of another look.
const tags = "p strong ul ol li blockquote hr table thead tbody tr th td sup sub section";
const elements: Components = {
  ...Object.fromEntries(tags.split(" ").map((tag) => [tag, tag])),
  ...headingElements,
  a: MarkdownLink,
  img: ({ src, alt, title }) => (
    <MarkdownMedia src={typeof src === "string" ? src : ""} alt={alt} title={title} />
  ),
  input: ({ checked }) => <TaskMark isDone={checked === true} />,
  pre: ({ children }) => children,
  code: ({ className, children }) => <MarkdownCode className={className}>{children}</MarkdownCode>,
};

function MarkdownCode({ className = "", children }: { className?: string; children?: ReactNode }) {
  const code = typeof children === "string" ? children : "";
  if (!code.includes("\n")) {
    return (
      <code dir="ltr" className="rounded-1 bg-select px-1 py-px text-code wrap-anywhere">
        {children}
      </code>
    );
  }
  return <CodeBlock code={code} language={/language-([\w+#-]+)/.exec(className)?.[1]} />;
}

function TaskMark({ isDone }: { isDone: boolean }) {
  return <input type="checkbox" aria-label={useKitTexts().done} checked={isDone} disabled />;
}
