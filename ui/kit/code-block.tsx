import { Check, Copy } from "lucide-react";
import { memo } from "react";
import { trimLines } from "#bridge/shared/trim-lines.ts";
import { Button } from "./button.tsx";
import { ClippedText } from "./clipped-text.tsx";
import { cn } from "./cn.ts";
import { CodeText } from "./code-text.tsx";
import { useKitTexts } from "./texts.ts";
import { useCopy } from "./use-copy.ts";

interface CodeBlockProps {
  code: string;
  /** The grammar that colours the code. */
  language?: string;
  /** Names what the code is; its language, unless there is something better to say. */
  caption?: string;
  className?: string;
}

const gapInLine = /\S[^\S\n]{40,}\S/;

/** Code in a frame, with a button that copies it. It is rendered again only when the code changes. */
export const CodeBlock = memo(function CodeBlock({
  code,
  language,
  caption = language,
  className,
}: CodeBlockProps) {
  const text = trimLines(code);
  return (
    <div dir="ltr" className={cn("min-w-0 overflow-clip rounded-2 border bg-sunken", className)}>
      {text && (
        <div
          data-plan-annotation-ignore
          className="flex h-slim items-center justify-between gap-2 border-b pr-0.5 pl-2.5 text-micro text-3"
        >
          <span className="truncate">{caption}</span>
          <CopyButton text={text} />
        </div>
      )}
      <pre
        // Long code scrolls, so the keyboard has to reach it.
        tabIndex={0}
        className={cn(
          "max-h-lg overflow-auto px-2.5 py-2 text-code focus-visible:-outline-offset-2",
          // A command may seem to end there, and what follows would be copied unseen. Wrapped lines show it.
          gapInLine.test(text) && "whitespace-pre-wrap",
        )}
      >
        <code>
          <ClippedText text={text}>
            {(shown) => <CodeText code={shown} language={language} />}
          </ClippedText>
        </code>
      </pre>
    </div>
  );
});

function CopyButton({ text }: { text: string }) {
  const texts = useKitTexts();
  const { copied, copy } = useCopy();
  return (
    <Button
      variant="ghost"
      size="sm"
      className={cn("h-chip text-micro icon-12", copied && "text-ok hover:text-ok")}
      onClick={() => copy(text)}
    >
      {copied ? <Check /> : <Copy />}
      {copied ? texts.copied : texts.copy}
    </Button>
  );
}
