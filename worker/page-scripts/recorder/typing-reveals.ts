// Many lists follow the typing only after a moment. A replay has to wait for them before it goes on in them.
import { isElementVisible } from "./playwright-rules.js";

/** How long such a list may take. */
const loadingMs = 3000;
const entries = "li, [role=option], [role=menuitem]";

export class TypingReveals {
  /** What the app has added since the last character. */
  #added: Node[] = [];
  #typedAt = -Infinity;
  readonly #observer = new MutationObserver((changes) => this.#note(changes));

  watch(signal: AbortSignal): void {
    this.#observer.observe(document, { subtree: true, childList: true });
    signal.addEventListener("abort", () => this.#observer.disconnect());
  }

  noteTyping(): void {
    this.#observer.takeRecords();
    this.#added = [];
    this.#typedAt = performance.now();
  }

  /** The first entry of such a list, and what it holds. */
  firstEntry(): Element[] {
    this.#note(this.#observer.takeRecords());
    for (const node of this.#added) {
      if (!(node instanceof Element) || !node.isConnected) continue;
      const all = [node, ...node.querySelectorAll("*")];
      const known = all.filter((one) => one.matches(entries));
      const entry =
        known.find(isElementVisible) ??
        known.find((one) => one.role === "option") ??
        all.find((one) => isOneOfSeveral(one) && isElementVisible(one));
      if (entry) return [entry, ...entry.querySelectorAll("*")];
    }
    return [];
  }

  #note(changes: MutationRecord[]): void {
    if (performance.now() - this.#typedAt > loadingMs) return;
    for (const { addedNodes } of changes) this.#added.push(...addedNodes);
  }
}

/** Many lists are plain elements. A clock is no list. */
const isOneOfSeveral = ({ localName, nextElementSibling, textContent }: Element): boolean =>
  nextElementSibling?.localName === localName && /^\D*\p{L}\D*$/u.test(textContent);
