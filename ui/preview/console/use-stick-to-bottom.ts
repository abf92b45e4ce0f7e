import { type UIEvent, useCallback, useRef } from "react";

/**
 * Keeps a log scrolled to its end, until the user scrolls up and again once they are back within
 * `tolerance` pixels of it. Call `follow` when its content has grown; a virtual list is followed by itself.
 */
export function useStickToBottom(tolerance: number) {
  const scroller = useRef<Element | null>(null);
  const last = useRef({ sticks: true, scrollTop: 0, scrollHeight: 0 });
  const growth = useRef<ResizeObserver>(undefined);
  const follow = useCallback(() => {
    if (!scroller.current || !last.current.sticks) return;
    scroller.current.scrollTo({ top: scroller.current.scrollHeight });
    const { scrollTop, scrollHeight } = scroller.current;
    last.current = { sticks: true, scrollTop, scrollHeight };
  }, []);
  const ref = useCallback(
    (element: Element | Window | null) => {
      growth.current?.disconnect();
      scroller.current = element instanceof Element ? element : null;
      // What such a list tells of its height is what it expects, and not what the page shows.
      const rows = scroller.current?.querySelector('[data-testid="virtuoso-item-list"]');
      if (!rows) return;
      growth.current = new ResizeObserver(follow);
      // Its padding stands for the rows that are out of sight.
      growth.current.observe(rows, { box: "border-box" });
    },
    [follow],
  );
  const onScroll = ({ currentTarget: { scrollHeight, scrollTop, clientHeight } }: UIEvent) => {
    // The event of our own scroll may arrive after more lines have moved the end away again. And the
    // view moves up by itself where lines above it turn out to be lower than the list assumed.
    const isOwnMove =
      scrollTop >= last.current.scrollTop || scrollHeight < last.current.scrollHeight;
    const stays = last.current.sticks && isOwnMove;
    const sticks = stays || scrollHeight - scrollTop - clientHeight < tolerance;
    last.current = { sticks, scrollTop, scrollHeight };
  };
  const isFollowing = () => last.current.sticks;
  return { ref, follow, isFollowing, onScroll };
}
