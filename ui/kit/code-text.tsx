import { memo, startTransition, useEffect, useRef, useState } from "react";
import { cn } from "./cn.ts";
import { type CodeToken, highlightCode } from "./code-highlighter.ts";
import { rightToLeft } from "./right-to-left.ts";

const highlightDelay = 150;
/** The rest of longer code stays plain: its colours would be too many elements. */
const mostColoredCharacters = 50_000;

/** The colours of the code as it was when it last stopped changing. */
function useHighlight(wholeCode: string, language?: string) {
  const code = wholeCode.slice(0, mostColoredCharacters);
  const [colored, setColored] = useState<{ code: string; lines: CodeToken[][] }>();
  const hasChanged = useRef(false);

  useEffect(() => {
    if (!language || !code) return undefined;
    let current = true;
    const highlight = async () => {
      const lines = await highlightCode(code, language);
      if (current && lines) startTransition(() => setColored({ code, lines }));
    };
    // Code that streams in is read again only when the stream pauses.
    const timer = setTimeout(() => void highlight(), hasChanged.current ? highlightDelay : 0);
    hasChanged.current = true;
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [code, language]);

  return colored;
}

export const CodeText = (props: { code: string; language?: string }) =>
  props.language === "diff" ? <DiffText code={props.code} /> : <HighlightedText {...props} />;

/** While code streams in, what has been coloured stays as it is and only the plain rest grows. */
function HighlightedText({ code, language }: { code: string; language?: string }) {
  const colored = useHighlight(code, language);
  // In an element, which React can replace whole even after a plan's comment has split its text.
  if (!colored || code.slice(0, colored.code.length) !== colored.code) return <span>{code}</span>;
  return (
    <>
      <CodeLines lines={colored.lines} />
      {code.slice(colored.code.length)}
    </>
  );
}

const CodeLines = memo(function CodeLines({ lines }: { lines: CodeToken[][] }) {
  return lines.map((line, at) => (
    <span key={at}>
      {at > 0 && "\n"}
      <CodeLine tokens={line} />
    </span>
  ));
});

function CodeLine({ tokens }: { tokens: CodeToken[] }) {
  return tokens.map((token, at) => (
    <span
      key={at}
      // Else a Hebrew name takes the number after it to its other side.
      dir={rightToLeft.test(token.content) ? "ltr" : undefined}
      style={token.color ? { color: token.color } : undefined}
    >
      {token.content}
    </span>
  ));
}

const diffLooks = new Map([
  ["+", "border-add-mark bg-add-wash"],
  ["-", "border-del-mark bg-del-wash"],
  ["@", "text-3"],
]);

/** The lines reach from edge to edge of the block. */
const DiffText = memo(function DiffText({ code }: { code: string }) {
  return (
    <span className="-mx-2.5 block w-max min-w-[calc(100%+20px)]">
      {code.split("\n").map((line, at) => (
        <span
          key={at}
          className={cn(
            "block border-l-mark border-transparent px-2",
            diffLooks.get(line.charAt(0)),
          )}
        >
          {line || "\n"}
        </span>
      ))}
    </span>
  );
});
