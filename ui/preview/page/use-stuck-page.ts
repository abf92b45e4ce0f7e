import { useEffect, useEffectEvent, useRef } from "react";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";

/** Often, since a refresh has to know whether the page still responds. */
const checkEveryMs = 1_000;

/** Some may have been missed because the computer slept. */
const missesUntilStuck = 8;

/** Apps whose page has not answered yet, or not the last question. */
const silentApps = new Set<number>();

export const isPageSilent = (appId: number): boolean => silentApps.has(appId);

interface StuckPageOptions {
  appId: number;
  onStuck(): void;
  onRecovered(): void;
}

/** Notices when the page no longer responds, and when it does again. */
export function useStuckPage({ appId, onStuck, onRecovered }: StuckPageOptions) {
  const post = usePostToPreviewPage();
  /** Null for a document that can't respond: it lacks our scripts, or waits for the user. */
  const misses = useRef<number | null>(null);
  const isStuck = () => (misses.current ?? 0) > missesUntilStuck;

  const check = useEffectEvent(() => {
    if (misses.current === null || document.hidden) return;
    if (misses.current === 0) {
      silentApps.add(appId);
      post({ type: "morvint-does-page-respond" });
    }
    const wasStuck = isStuck();
    misses.current++;
    if (!wasStuck && isStuck()) onStuck();
  });
  useEffect(() => {
    silentApps.add(appId);
    const timer = setInterval(check, checkEveryMs);
    return () => clearInterval(timer);
  }, [appId]);
  const follow = (count: number | null) => {
    silentApps.delete(appId);
    misses.current = count;
  };
  usePreviewPageMessages({
    "morvint-page-asks": () => follow(null),
    "morvint-page-responds"() {
      if (isStuck()) onRecovered();
      follow(0);
    },
  });
  return {
    watch: () => follow(0),
    unwatch: () => follow(null),
  };
}
