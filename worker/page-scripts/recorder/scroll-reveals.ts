// Long lists have only the rows in the page that are in view, or load more of them at their end. A
// replay has to scroll there first.
import type { RecordedAction } from "#bridge/shared/recorder/records.ts";
import { ancestorsOf } from "./elements.ts";
import { cssPath } from "./locator.ts";

type Scroll = Omit<Extract<RecordedAction, { kind: "scroll" }>, "kind" | "locator">;

/** How long a list may take to show or load its rows. */
const loadingMs = 1000;

export class ScrollReveals {
  /** What the app has added while something scrolled, with what it was. */
  readonly #revealed = new WeakMap<Node, Element>();
  readonly #observer = new MutationObserver((changes) => this.#note(changes));
  #scrolled: { element: Element; time: number } | undefined;
  #last = "";

  watch(signal: AbortSignal): void {
    this.#observer.observe(document, { subtree: true, childList: true });
    const onScroll = ({ target }: Event) => {
      const element = target instanceof Element ? target : document.documentElement;
      this.#scrolled = { element, time: performance.now() };
    };
    document.addEventListener("scroll", onScroll, { capture: true, passive: true, signal });
    signal.addEventListener("abort", () => this.#observer.disconnect());
  }

  /** How far to scroll for the element to be there; undefined where the last step has done that. */
  causeOf(element: Element): Scroll | undefined {
    this.#note(this.#observer.takeRecords());
    const list = [element, ...ancestorsOf(element)]
      .map((node) => this.#revealed.get(node))
      .find((scrolled) => scrolled?.isConnected);
    if (!list || (list.scrollTop === 0 && list.scrollLeft === 0)) return undefined;
    const isPage = list === document.documentElement;
    const scroll: Scroll = {
      // By its place, since the text of a list is that of its present rows.
      ...(!isPage && { list: { kind: "css", value: cssPath(list) } }),
      left: Math.round(list.scrollLeft),
      top: Math.round(list.scrollTop),
    };
    const text = JSON.stringify(scroll);
    if (text === this.#last) return undefined;
    this.#last = text;
    return scroll;
  }

  #note(changes: MutationRecord[]): void {
    const scrolled = this.#scrolled;
    if (!scrolled || performance.now() - scrolled.time > loadingMs) return;
    for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes]))
      if (scrolled.element.contains(node)) this.#revealed.set(node, scrolled.element);
  }
}
