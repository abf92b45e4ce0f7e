import { type UIEvent, useCallback, useRef } from "react";

/** What a user scrolls with. A press may take hold of the bar. */
const scrollingInputs = ["wheel", "touchmove", "keydown", "pointerdown"];
/** How long after one of these the view still moves. */
const inputMs = 1000;

/**
 * Keeps a log scrolled to its end, until the user scrolls up and again once they are back within
 * `tolerance` pixels of it. Call `follow` when its content has grown; a virtual list is followed by itself.
 */
export function useStickToBottom(tolerance: number) {
  const scroller = useRef<Element | null>(null);
  const last = useRef({ sticks: true, scrollTop: 0 });
  const growth = useRef<ResizeObserver>(undefined);
  const lastInput = useRef(-Infinity);
  const noteInput = useCallback((event: Event) => {
    lastInput.current = event.timeStamp;
  }, []);
  const follow = useCallback(() => {
    if (!scroller.current || !last.current.sticks) return;
    scroller.current.scrollTo({ top: scroller.current.scrollHeight });
    last.current.scrollTop = scroller.current.scrollTop;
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
  const onScroll = ({ currentTarget, timeStamp }: UIEvent) => {
    const { scrollHeight, scrollTop, clientHeight } = currentTarget;
    // The view also moves up by itself, where lines turn out to be lower than the list assumed.
    const isScrolledUp =
      timeStamp - lastInput.current < inputMs && scrollTop < last.current.scrollTop;
    const sticks =
      (last.current.sticks && !isScrolledUp) || scrollHeight - scrollTop - clientHeight < tolerance;
    last.current = { sticks, scrollTop };
  };
  const isFollowing = () => last.current.sticks;
  return { ref, follow, isFollowing, onScroll };
}
