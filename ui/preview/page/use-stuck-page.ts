import { useEffect, useEffectEvent, useRef } from "react";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";

const checkEveryMs = 4_000;

/** A single one may have been missed because the computer slept. */
const missesUntilStuck = 2;

/** A page waits for the user also while he prints, or answers a box, in a window that it has opened. */
const mayBeInWindowOfPage = () =>
  !document.hasFocus() && document.activeElement instanceof HTMLIFrameElement;

/** Notices when the page no longer responds, and when it does again. */
export function useStuckPage({ onStuck, onRecovered }: { onStuck(): void; onRecovered(): void }) {
  const post = usePostToPreviewPage();
  /** Null for a document that can't respond: it lacks our scripts, or waits for the user. */
  const misses = useRef<number | null>(null);
  const isStuck = () => (misses.current ?? 0) > missesUntilStuck;

  const check = useEffectEvent(() => {
    if (misses.current === null || document.hidden || mayBeInWindowOfPage()) return;
    post({ type: "morvint-does-page-respond" });
    const wasStuck = isStuck();
    misses.current++;
    if (!wasStuck && isStuck()) onStuck();
  });
  useEffect(() => {
    const timer = setInterval(check, checkEveryMs);
    return () => clearInterval(timer);
  }, []);
  usePreviewPageMessages({
    "morvint-page-connects"({ port }) {
      port.addEventListener("message", () => void (misses.current = null));
      port.start();
    },
    "morvint-page-responds"() {
      if (isStuck()) onRecovered();
      misses.current = 0;
    },
  });
  return {
    watch: () => void (misses.current = 0),
    unwatch: () => void (misses.current = null),
  };
}
