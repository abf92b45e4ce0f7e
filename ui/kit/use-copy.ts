import { useEffect, useState } from "react";

const copiedForMs = 2000;

/** `copied` is true for a moment after each `copy` that the clipboard took. */
// Not translated: it is for the log.
export function useCopy(failureLog = "Failed to copy:", onCopied?: () => void) {
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (!copiedAt) return undefined;
    const timer = setTimeout(() => setCopiedAt(0), copiedForMs);
    return () => clearTimeout(timer);
  }, [copiedAt]);
  const copy = (text: string) =>
    void navigator.clipboard.writeText(text).then(
      () => {
        setCopiedAt(Date.now());
        onCopied?.();
      },
      (error: unknown) => console.error(failureLog, error),
    );
  return { copied: copiedAt !== 0, copy };
}
