import { type UIEvent, useCallback, useRef } from "react";

/**
 * Keeps a log scrolled to its end, until the user scrolls up and again once they are back within
 * `tolerance` pixels of it. Call `follow` when its content has grown.
 */
export function useStickToBottom(tolerance: number) {
  const scroller = useRef<Element | null>(null);
  const last = useRef({ sticks: true, scrollTop: 0, scrollHeight: 0 });
  const ref = useCallback((element: Element | Window | null) => {
    scroller.current = element instanceof Element ? element : null;
  }, []);
  const follow = useCallback(() => {
    if (last.current.sticks) scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  }, []);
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
