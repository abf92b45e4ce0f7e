import { type ReactNode, useCallback, useState } from "react";
import { cn } from "#ui/kit/cn.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { revealHidden } from "./consent-preview.ts";

const collapsedLines = 6;

interface WholeTextProps {
  text: string;
  note?: Phrase;
  /** Called once the end of the text has been in view. */
  onRead: (isRead: true) => void;
}

/**
 * What the user agrees to. Nothing in it hides: not by invisible characters, nor by a long gap, nor
 * by being out of sight.
 */
export function WholeText({ text, note, onRead }: WholeTextProps) {
  const { t } = useTranslator("home");
  const [isExpanded, setExpanded] = useState(false);
  const [overflows, setOverflows] = useState(false);
  const [isRead, setRead] = useState(false);
  const noteEnd = useCallback(
    ({ scrollHeight, scrollTop, clientHeight }: HTMLPreElement) => {
      if (scrollTop + clientHeight < scrollHeight - 1) return;
      setRead(true);
      onRead(true);
    },
    [onRead],
  );
  const measure = useCallback(
    (element: HTMLPreElement) => {
      const observer = new ResizeObserver(() => {
        const lineHeight = Number.parseFloat(getComputedStyle(element).lineHeight) || 20;
        setOverflows(element.scrollHeight > Math.round(lineHeight * collapsedLines) + 1);
        noteEnd(element);
      });
      observer.observe(element);
      return () => observer.disconnect();
    },
    [noteEnd],
  );
  return (
    <div className="min-w-0 rounded-2 border border-accent-line bg-paper px-2 py-1.5">
      <pre
        ref={measure}
        onScroll={(event) => noteEnd(event.currentTarget)}
        style={{ maxHeight: isExpanded ? "40vh" : `${collapsedLines}lh` }}
        className={cn(
          "text-code wrap-anywhere whitespace-pre-wrap transition-[max-height] duration-slide",
          isExpanded ? "overflow-y-auto" : "overflow-hidden",
        )}
      >
        {keepWordsWhole(revealHidden(text), note !== undefined)}
      </pre>
      {note && <p className="mt-0.5 text-micro wrap-anywhere text-3">{revealHidden(t(note))}</p>}
      {overflows && (
        <p className="mt-1 flex flex-wrap gap-x-2 text-small text-2">
          <button
            type="button"
            className="font-medium text-accent hover:underline"
            onClick={() => setExpanded(!isExpanded)}
          >
            {isExpanded ? t("common:showLess") : t("common:showMore")}
          </button>
          {!isRead && t("shared.userInput.allowReadEnd")}
        </p>
      )}
    </div>
  );
}

const rightToLeft =
  /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/**
 * A line that breaks inside "--force" is easy to misread, and so are Hebrew or Arabic names that
 * change their places: in a command the first one is what is moved, and the second is where to.
 */
function keepWordsWhole(text: string, isCommand: boolean): ReactNode[] {
  return text.split(/(\s+)/).map((word, index) => {
    if (isCommand && rightToLeft.test(word)) {
      // Else the ending of the name would stand before it.
      return (
        <bdi key={index} dir="ltr">
          {word}
        </bdi>
      );
    }
    return word.includes("-") ? (
      <span key={index} className="inline-block">
        {word}
      </span>
    ) : (
      word
    );
  });
}
