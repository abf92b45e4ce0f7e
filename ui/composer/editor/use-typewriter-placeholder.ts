import { useEffect, useState, useSyncExternalStore } from "react";

const delaysMs = { typing: 100, deleting: 50, complete: 1500 };

function onVisibilityChange(listener: () => void): () => void {
  document.addEventListener("visibilitychange", listener);
  return () => document.removeEventListener("visibilitychange", listener);
}

/**
 * Types each text, deletes it again and goes on to the next. Every step costs a frame, so it pauses
 * in a hidden window. With reduced motion it shows one text whole.
 */
export function useTypewriterPlaceholder(texts: readonly string[]): string {
  const [{ index, length, isDeleting }, setState] = useState({
    index: 0,
    length: 0,
    isDeleting: false,
  });
  const text = texts[index % texts.length] ?? "";
  const isHidden = useSyncExternalStore(onVisibilityChange, () => document.hidden);
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;

  useEffect(() => {
    if (isHidden || isCalm) return undefined;
    const after = (delayMs: number, next: { index: number; length: number; isDeleting: boolean }) =>
      setTimeout(() => setState(next), delayMs);
    const schedule = () => {
      if (!isDeleting && length < text.length)
        return after(delaysMs.typing, { index, length: length + 1, isDeleting });
      if (!isDeleting) return after(delaysMs.complete, { index, length, isDeleting: true });
      if (length > 0) return after(delaysMs.deleting, { index, length: length - 1, isDeleting });
      return after(delaysMs.deleting, { index: index + 1, length, isDeleting: false });
    };
    const timer = schedule();
    return () => clearTimeout(timer);
  }, [index, length, isDeleting, text, isHidden, isCalm]);

  return isCalm ? text : text.slice(0, length);
}
