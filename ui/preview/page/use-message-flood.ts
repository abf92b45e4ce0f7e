import { useEffect, useEffectEvent } from "react";
import { useStore } from "jotai";
import { previewIframeElementAtom } from "#ui/shared/preview/state.ts";

const mostPerSecond = 5_000;

/** Whether a window is the page, or a frame in it. */
function isWithin(source: MessageEventSource | null, page: Window): boolean {
  for (let one = source as Window | null; one; one = one.parent) {
    if (one === page) return true;
    if (one === one.parent) return false;
  }
  return false;
}

/**
 * Calls `endPage` when the page sends messages without end. The window would see to nothing else, not even to the
 * click that refreshes the page, and the same after each start.
 */
export function useMessageFlood(endPage: () => void): void {
  const store = useStore();
  const end = useEffectEvent(endPage);
  useEffect(() => {
    let second = 0;
    let messages = 0;
    const count = ({ source }: MessageEvent) => {
      const page = store.get(previewIframeElementAtom)?.contentWindow;
      if (!page || !isWithin(source, page)) return;
      const now = Math.floor(performance.now() / 1000);
      if (now !== second) [second, messages] = [now, 0];
      if (++messages === mostPerSecond) end();
    };
    addEventListener("message", count);
    return () => removeEventListener("message", count);
  }, [store]);
}
