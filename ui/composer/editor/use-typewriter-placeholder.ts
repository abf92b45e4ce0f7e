import { useEffect, useState } from "react";

const delaysMs = { typing: 100, deleting: 50, complete: 1500 };

/** Types each text, deletes it again and goes on to the next. */
export function useTypewriterPlaceholder(texts: readonly string[]): string {
  const [{ index, length, isDeleting }, setState] = useState({
    index: 0,
    length: 0,
    isDeleting: false,
  });
  const text = texts[index % texts.length] ?? "";

  useEffect(() => {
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
  }, [index, length, isDeleting, text]);

  return text.slice(0, length);
}
