const mostFrames = 120;
const stableFrames = 4;

/** The scrolling element around the messages of the shown chat. */
export const findMessageList = (): Element | null =>
  document.querySelector('[data-testid="messages-list"]');

/** The list counts as at its end within this many pixels of it. */
export const nearEnd = 80;

export const distanceToEnd = (list: Element): number =>
  list.scrollHeight - list.scrollTop - list.clientHeight;

/** Null at the end, where the list opens by itself however much it has grown since. */
export const readMessageListScroll = (list: Element): number | null =>
  distanceToEnd(list) <= nearEnd ? null : Math.max(0, list.scrollTop);

export const nextFrame = (): Promise<unknown> => new Promise(requestAnimationFrame);

/**
 * Holds the list at an offset until its messages have grown to it and stay there. Stops as soon as
 * the offset no longer counts.
 */
export async function restoreMessageListScroll(
  target: number,
  isValid: () => boolean,
): Promise<void> {
  let stable = 0;
  for (let frame = 0; frame < mostFrames && stable < stableFrames; frame++) {
    await nextFrame();
    if (!isValid()) return;
    const list = findMessageList();
    if (list) list.scrollTop = target;
    const isReached = list && (target === 0 || list.scrollHeight >= target + list.clientHeight);
    stable = isReached ? stable + 1 : 0;
  }
}
