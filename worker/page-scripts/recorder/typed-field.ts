import type { RecordedAction, RecorderLocator } from "#bridge/shared/recorder/records.ts";
import { isContentEditable } from "./elements.ts";
import { selectorFor } from "./locator.ts";

/** Searches wait a moment for the next key. */
const reactionMs = 600;

/** The field that is being typed into. Its keystrokes are one step, with one locator. */
export class TypedField {
  readonly element: Element;
  readonly locator: RecorderLocator;
  readonly #wasEmpty: boolean;
  readonly #onReaction: () => void;
  #observer: MutationObserver | undefined;
  #reactsToKeys = false;
  #typed = "";

  /** `onReaction` is called when the step has to be posted anew. */
  constructor(element: Element, wasEmpty: boolean, onReaction: () => void) {
    this.element = element;
    this.locator = selectorFor(element);
    this.#wasEmpty = wasEmpty;
    this.#onReaction = onReaction;
  }

  fill(value: string): RecordedAction {
    const byKeys = this.#reactsToKeys && { byKeys: true as const };
    return { kind: "fill", locator: this.locator, value, ...byKeys };
  }

  /** Adds to a formatted text, which would lose its formats if it were filled in as a whole. */
  type(text: string): RecordedAction {
    this.#typed += text;
    return { kind: "fill", locator: this.locator, value: this.#typed, byKeys: true };
  }

  /**
   * Some searches filter on `keyup`, which Playwright's `fill` doesn't send. What the page changes
   * after a key is up may be due to it, and then the replay types key by key.
   */
  onKeyUp(): void {
    if (this.#reactsToKeys || !this.#wasEmpty) return;
    this.#observer?.disconnect();
    const observer = new MutationObserver((changes) => {
      if (changes.every(({ target }) => target === this.element)) return;
      observer.disconnect();
      this.#reactsToKeys = true;
      this.#onReaction();
    });
    observer.observe(document.body, { subtree: true, childList: true, attributes: true });
    setTimeout(() => observer.disconnect(), reactionMs);
    this.#observer = observer;
  }
}

export function textOfField(field: Element): string {
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) return field.value;
  return isContentEditable(field) ? field.innerText : "";
}
