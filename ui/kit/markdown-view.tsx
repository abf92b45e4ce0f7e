import { memo, type ReactNode } from "react";
import { type Components, Streamdown } from "streamdown/core";
import { cn } from "./cn.ts";
import { CodeBlock } from "./code-block.tsx";

export interface MarkdownViewProps {
  text: string;
  /** More of the text follows: open marks at its end are closed for now. */
  streaming?: boolean;
  /** Views that replace ours, by element name. */
  components?: Components;
}

/** Rendered anew only when the text changes. */
export default memo(function MarkdownView({
  text,
  streaming = false,
  components,
}: MarkdownViewProps) {
  return (
    <Streamdown
      mode={streaming ? "streaming" : "static"}
      controls={false}
      linkSafety={{ enabled: false }}
      className={prose}
      components={components ? { ...elements, ...components } : elements}
    >
      {text}
    </Streamdown>
  );
});

const prose = cn(
  "flex flex-col gap-2 [&>:first-child]:mt-0",
  "[&_:is(h1,h2,h3,h4,h5,h6)]:mt-2 [&_:is(h1,h2,h3,h4,h5,h6)]:font-semibold [&_:is(h1,h2)]:text-title",
  "[&_:is(ul,ol)]:pl-6 [&_ol]:list-decimal [&_ul]:list-disc [&_li]:marker:normal-nums [&_li]:marker:text-3",
  "[&_strong]:font-semibold [&_hr]:my-2 [&_blockquote]:border-l-mark [&_blockquote]:pl-3 [&_blockquote]:text-2",
  "[&_table]:block [&_table]:overflow-x-auto [&_table]:text-ui [&_:is(th,td)]:border [&_:is(th,td)]:px-2 [&_:is(th,td)]:py-1 [&_th]:text-left [&_th]:font-medium",
);

// The renderer's own elements carry the classes of another look.
const tags =
  "h1 h2 h3 h4 h5 h6 p a strong ul ol li blockquote hr table thead tbody tr th td img sup sub section";
const elements: Components = {
  ...Object.fromEntries(tags.split(" ").map((tag) => [tag, tag])),
  pre: ({ children }) => children,
  code: ({ className, children }) => <MarkdownCode className={className}>{children}</MarkdownCode>,
};

function MarkdownCode({ className = "", children }: { className?: string; children?: ReactNode }) {
  const code = typeof children === "string" ? children : "";
  if (!code.includes("\n")) {
    return (
      <code className="rounded-1 bg-select px-1 py-px text-code wrap-anywhere">{children}</code>
    );
  }
  return <CodeBlock code={code} language={/language-(\w+)/.exec(className)?.[1]} />;
}
