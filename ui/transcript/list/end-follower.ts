import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { distanceToEnd, nearEnd } from "#ui/shared/message-list.ts";

/** Longer than the start of a scroll gesture, and than a card takes to open. */
const holdMs = 300;

/**
 * Keeps a list at its end while its content grows, until the user scrolls away from there. It
 * scrolls in the frame in which the size changes, so the text never shows out of place.
 */
export class EndFollower {
  /** True while the list follows. */
  readonly pinned = new SnapshotStore(true);
  #list: HTMLElement | null = null;
  #last = { top: 0, height: 0 };
  #hold: ReturnType<typeof setTimeout> | undefined;
  #isPressed = false;

  /** A React ref: receives the scrolling element, whose one child is the content. */
  readonly attach = (list: HTMLElement | null) => {
    if (!list) return undefined;
    this.#list = list;
    const detached = new AbortController();
    const options = { signal: detached.signal, passive: true };
    list.addEventListener("scroll", () => this.#readScroll(), options);
    list.addEventListener("wheel", ({ deltaY }) => deltaY < 0 && this.#holdStill(), options);
    // A press on the list itself is one on its scroll bar.
    list.addEventListener(
      "pointerdown",
      ({ target }) => target === list && this.#holdStill(),
      options,
    );
    // What moves away from under the pointer before its button is released gets no click.
    list.addEventListener("pointerdown", ({ button }) => (this.#isPressed = button === 0), options);
    for (const type of ["pointerup", "pointercancel"])
      window.addEventListener(type, () => setTimeout(() => this.#release()), options);
    list.addEventListener("touchmove", () => this.#holdStill(), options);
    list.addEventListener(
      "keydown",
      ({ key }) => /^(?:ArrowUp|PageUp|Home)$/.test(key) && this.#holdStill(),
      options,
    );
    // A card that the user opens must not slide away from under the pointer.
    list.addEventListener(
      "click",
      ({ target }) =>
        (target as Element).closest("[aria-expanded], [data-folds]") && this.#holdStill(),
      options,
    );

    const sizes = new ResizeObserver(() => this.#follow());
    sizes.observe(list);
    if (list.firstElementChild) sizes.observe(list.firstElementChild);
    this.#follow();
    return () => {
      detached.abort();
      sizes.disconnect();
      this.#endHold();
      this.#isPressed = false;
      this.#list = null;
    };
  };

  /** Goes to the end and follows from there on. */
  scrollToEnd(): void {
    this.#endHold();
    this.pinned.setState(true);
    this.#jump();
  }

  distanceToEnd(): number {
    return this.#list ? distanceToEnd(this.#list) : 0;
  }

  #follow(): void {
    // The event of a scroll comes a frame late.
    this.#readScroll();
    const isHeld = this.#isPressed || this.#hold !== undefined;
    if (this.pinned.getSnapshot() && !isHeld) this.#jump();
  }

  #release(): void {
    if (!this.#isPressed) return;
    this.#isPressed = false;
    this.#follow();
  }

  #jump(): void {
    if (!this.#list) return;
    this.#list.scrollTop = this.#list.scrollHeight;
    this.#readScroll();
  }

  /**
   * Only a move up lets go of the end, and not one that comes with a change of height: the browser
   * moves the view itself when content above it shrinks.
   */
  #readScroll(): void {
    if (!this.#list) return;
    const { scrollTop: top, scrollHeight: height } = this.#list;
    if (this.distanceToEnd() <= nearEnd) this.pinned.setState(true);
    else if (top < this.#last.top && height === this.#last.height) this.pinned.setState(false);
    this.#last = { top, height };
  }

  /** Following would cancel the user's gesture before it got far enough to count. */
  #holdStill(): void {
    clearTimeout(this.#hold);
    this.#hold = setTimeout(() => {
      this.#hold = undefined;
      this.pinned.setState(this.distanceToEnd() <= nearEnd);
    }, holdMs);
  }

  #endHold(): void {
    clearTimeout(this.#hold);
    this.#hold = undefined;
  }
}
