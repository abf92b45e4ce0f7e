import { isInputOfType } from "./elements.ts";

export const secretPlaceholder = "REPLACE_WITH_PASSWORD";

/** Names of fields and what a page asks for, with "password" in the languages of the application. */
const secretNames = [
  /passw(d|or[dt])|passphrase|passcode|secret|token|credential|\b(t?otp|mfa|2fa|cvc|cvv)/i,
  /(api|private|access|licen[cs]e|recovery)[-_ ]?key|(access|security|recovery) code|card number/i,
  /contraseña|\bsenha|비밀번호|密码/i,
  // In small letters it marks a place on a map.
  /\bPINs?\b/,
];
const secretAutocomplete = /password|^(one-time-code|cc-number|cc-csc)$/i;
const namingAttributes = ["name", "id", "data-testid", "aria-label", "placeholder"];

const isSecretName = (name: string) => secretNames.some((pattern) => pattern.test(name));

/** What the user knows the field by, and what its developer does. */
const namesOf = (field: Element) => [
  ...namingAttributes.map((name) => field.getAttribute(name) ?? ""),
  ...Array.from((field as HTMLInputElement).labels ?? [], ({ textContent }) => textContent),
];

/** Some lists call their search a new password only to keep the browser from filling it in. */
const isOpenSearch = (field: Element) =>
  field.getAttribute("autocomplete") === "new-password" &&
  (isInputOfType(field, "search") || field.getAttribute("role") === "combobox");

/** For what the user has answered to a question of the page. */
export const withoutSecret = (question: string, answer: string) =>
  isSecretName(question) ? secretPlaceholder : answer;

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
      namesOf(field).some(isSecretName)
    );
  }

  #noteReveals(changes: MutationRecord[]): void {
    for (const { target, oldValue } of changes)
      if (oldValue?.toLowerCase() === "password") this.#passwords.add(target);
  }
}
