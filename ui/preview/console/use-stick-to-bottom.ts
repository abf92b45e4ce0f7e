import { type UIEvent, useCallback, useEffect, useRef } from "react";

const scrollingInputs = ["wheel", "keydown", "touchstart", "touchmove", "pointerdown"];
/** How long after one of these the view still glides. */
const glideMs = 500;

/**
 * Keeps a log scrolled to its end, until the user scrolls up and again once they are back within
 * `tolerance` pixels of it. Call `follow` when its content has grown; a virtual list is followed by itself.
 */
export function useStickToBottom(tolerance: number) {
  const scroller = useRef<Element | null>(null);
  const sticks = useRef(true);
  const growth = useRef<ResizeObserver>(undefined);
  const scrolledUpAt = useRef(-Infinity);
  const fingerAt = useRef(0);
  const holdsBar = useRef(false);
  // The view also moves up by itself, where lines turn out to be lower than the list assumed.
  const noteInput = useCallback((event: Event) => {
    let isUpward = false;
    if (event instanceof WheelEvent) isUpward = event.deltaY < 0;
    else if (event instanceof KeyboardEvent) {
      isUpward =
        /^(?:ArrowUp|PageUp|Home)$/.test(event.key) || (event.key === " " && event.shiftKey);
      // In a flood, the end has moved on before the view gets there.
      sticks.current ||= event.key === "End";
    } else if (event instanceof TouchEvent) {
      const { clientY } = event.touches[0]!;
      isUpward = event.type === "touchmove" && clientY > fingerAt.current;
      fingerAt.current = clientY;
    } else holdsBar.current = event.target === scroller.current;
    scrolledUpAt.current = isUpward ? event.timeStamp : -Infinity;
  }, []);
  /** In a flood, the view would else be back at the end before it has moved far. */
  const isUsersTurn = useCallback(
    () => holdsBar.current || performance.now() - scrolledUpAt.current < glideMs,
    [],
  );
  const follow = useCallback(() => {
    const { current: log } = scroller;
    if (!log) return;
    // All was cleared, and begins anew.
    sticks.current ||= log.scrollHeight <= log.clientHeight;
    if (sticks.current && !isUsersTurn()) log.scrollTo({ top: log.scrollHeight });
  }, [isUsersTurn]);
  useEffect(() => {
    const release = () => {
      holdsBar.current = false;
    };
    const ended = new AbortController();
    for (const type of ["pointerup", "pointercancel"])
      addEventListener(type, release, { signal: ended.signal });
    return () => ended.abort();
  }, []);
  const ref = useCallback(
    (element: Element | Window | null) => {
      growth.current?.disconnect();
      scroller.current = element instanceof Element ? element : null;
      for (const type of scrollingInputs)
        scroller.current?.addEventListener(type, noteInput, { passive: true });
      // What such a list tells of its height is what it expects, and not what the page shows.
      const rows = scroller.current?.querySelector('[data-testid="virtuoso-item-list"]');
      if (!rows) return;
      growth.current = new ResizeObserver(follow);
      // Its padding stands for the rows that are out of sight.
      growth.current.observe(rows, { box: "border-box" });
    },
    [follow, noteInput],
  );
  const onScroll = ({ currentTarget: { scrollHeight, scrollTop, clientHeight } }: UIEvent) => {
    const isAtEnd = scrollHeight - scrollTop - clientHeight < tolerance;
    if (isUsersTurn()) sticks.current = isAtEnd;
    // In a flood, the end also comes near a user who has scrolled up. That is no reason to take him along.
    else if (scrolledUpAt.current === -Infinity) sticks.current ||= isAtEnd;
  };
  const isFollowing = () => sticks.current;
  return { ref, follow, isFollowing, onScroll };
}
