import { isInputOfType } from "./elements.ts";

export const secretPlaceholder = "REPLACE_WITH_PASSWORD";

const secretName =
  /passw(or)?d|passphrase|secret|token|credential|(api|private)[-_ ]?key|\b(t?otp|mfa|2fa)/i;
const secretAutocomplete = /password|^(one-time-code|cc-number|cc-csc)$/i;
const namingAttributes = ["name", "id", "data-testid", "aria-label"];

/** Some lists call their search a new password only to keep the browser from filling it in. */
const isOpenSearch = (field: Element) =>
  field.getAttribute("autocomplete") === "new-password" &&
  (isInputOfType(field, "search") || field.getAttribute("role") === "combobox");

/** For what the user has answered to a question of the page. */
export const withoutSecret = (question: string, answer: string) =>
  secretName.test(question) ? secretPlaceholder : answer;

/** Knows the fields whose text must not leave the page, also after "show password". */
export class SecretFields {
  readonly #passwords = new WeakSet<Node>();
  readonly #observer = new MutationObserver((changes) => this.#noteReveals(changes));

  watch(): void {
    const options = { subtree: true, attributeFilter: ["type"], attributeOldValue: true };
    this.#observer.observe(document, options);
    for (const input of document.querySelectorAll("input")) this.note(input);
  }

  stopWatching(): void {
    this.#observer.disconnect();
  }

  note(element: Element): void {
    if (isInputOfType(element, "password")) this.#passwords.add(element);
  }

  has(field: Element): boolean {
    this.note(field);
    // The observer's callback runs only after the current event.
    this.#noteReveals(this.#observer.takeRecords());
    return (
      this.#passwords.has(field) ||
      (!isOpenSearch(field) && secretAutocomplete.test(field.getAttribute("autocomplete") ?? "")) ||
      namingAttributes.some((name) => secretName.test(field.getAttribute(name) ?? ""))
    );
  }

  #noteReveals(changes: MutationRecord[]): void {
    for (const { target, oldValue } of changes)
      if (oldValue?.toLowerCase() === "password") this.#passwords.add(target);
  }
}
