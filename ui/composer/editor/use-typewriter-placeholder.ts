import { useEffect, useState, useSyncExternalStore } from "react";

const delaysMs = { typing: 100, deleting: 50, complete: 1500 };

function onVisibilityChange(listener: () => void): () => void {
  document.addEventListener("visibilitychange", listener);
  return () => document.removeEventListener("visibilitychange", listener);
}

/**
 * Types each text, deletes it again and goes on to the next. Every step costs a frame, so it pauses
 * in a hidden window, and after the last text until the pointer moves: then somebody is there to
 * read it. With reduced motion it shows one text whole.
 */
export function useTypewriterPlaceholder(texts: readonly string[]): string {
  const [{ index, length, isDeleting }, setState] = useState({
    index: 0,
    length: 0,
    isDeleting: false,
  });
  const text = texts[index] ?? "";
  const isLast = index === texts.length - 1;
  const isHidden = useSyncExternalStore(onVisibilityChange, () => document.hidden);
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;

  useEffect(() => {
    if (isHidden || isCalm) return undefined;
    const ended = new AbortController();
    const after = (delayMs: number, step: () => void) => {
      const timer = setTimeout(step, delayMs);
      ended.signal.addEventListener("abort", () => clearTimeout(timer));
    };
    const startDeleting = () => setState({ index, length, isDeleting: true });
    const { signal } = ended;
    if (!isDeleting && length < text.length)
      after(delaysMs.typing, () => setState({ index, length: length + 1, isDeleting }));
    else if (!isDeleting)
      after(delaysMs.complete, () =>
        isLast ? addEventListener("pointermove", startDeleting, { signal }) : startDeleting(),
      );
    else if (length > 0)
      after(delaysMs.deleting, () => setState({ index, length: length - 1, isDeleting }));
    else
      after(delaysMs.deleting, () =>
        setState({ index: isLast ? 0 : index + 1, length, isDeleting: false }),
      );
    return () => ended.abort();
  }, [index, length, isDeleting, text, isLast, isHidden, isCalm]);

  return isCalm ? text : text.slice(0, length);
}
