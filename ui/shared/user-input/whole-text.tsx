import { type ReactNode, useCallback, useEffect, useRef, useState } from "react";
import { cn } from "#ui/kit/cn.ts";
import { rightToLeft } from "#ui/kit/right-to-left.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { revealHidden } from "./consent-preview.ts";

const collapsedLines = 6;
const lookAgainMs = 100;

interface WholeTextProps {
  text: string;
  note?: Phrase;
  /** Called once the end of the text has been in view. */
  onRead: (isRead: true) => void;
  /** The place of the buttons tells what they wait for. */
  isExplained?: boolean;
}

/**
 * What the user agrees to. Nothing in it hides: not by invisible characters, nor by a long gap, nor
 * by being out of sight.
 */
export function WholeText({ text, note, onRead, isExplained }: WholeTextProps) {
  const { t } = useTranslator("home");
  const [isExpanded, setExpanded] = useState(false);
  const [overflows, setOverflows] = useState(false);
  const [isRead, setRead] = useState(false);
  const pre = useRef<HTMLPreElement>(null);
  const noteEnd = useCallback(() => {
    if (!pre.current || !showsEnd(pre.current)) return;
    setRead(true);
    onRead(true);
  }, [onRead]);
  useEffect(() => {
    const element = pre.current!;
    const observer = new ResizeObserver(() => {
      setOverflows(element.scrollHeight > Math.round(lineHeightOf(element) * collapsedLines) + 1);
      noteEnd();
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [noteEnd]);
  useEffect(() => {
    if (isRead) return undefined;
    // No event tells that what lay over it has gone, such as a toast or the buttons of a low window.
    const timer = setInterval(noteEnd, lookAgainMs);
    return () => clearInterval(timer);
  }, [isRead, noteEnd]);
  return (
    <div className="min-w-0 rounded-2 border border-accent-line bg-paper px-2 py-1.5">
      <pre
        ref={pre}
        onScroll={noteEnd}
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
          {!isRead && !isExplained && t("shared.userInput.allowReadEnd")}
        </p>
      )}
    </div>
  );
}

const lineHeightOf = (element: Element): number =>
  Number.parseFloat(getComputedStyle(element).lineHeight) || 20;

/** Whether the last line can be seen: what is around the text may scroll, too. */
function showsEnd(element: HTMLElement): boolean {
  const { scrollHeight, scrollTop, clientHeight } = element;
  if (scrollTop + clientHeight < scrollHeight - 1) return false;
  const { left, width, bottom } = element.getBoundingClientRect();
  const shown = document.elementFromPoint(left + width / 2, bottom - lineHeightOf(element) / 2);
  return element.contains(shown);
}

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
