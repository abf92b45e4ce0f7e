import { findFocusedDialog, findTypingField } from "../main-content.ts";

/**
 * Takes what the user types before the composer is there for which he waits. `text` resolves to it as
 * soon as something else has the focus, such as that composer. If the user still waits, `stop` gives
 * the focus back.
 */
export function catchTyping(label: string): { text: Promise<string>; stop: () => void } {
  if (findTypingField() || findFocusedDialog()) return { text: Promise.resolve(""), stop() {} };
  const { promise: text, resolve } = Promise.withResolvers<string>();
  const button = document.activeElement;
  const field = document.createElement("input");
  field.className = "sr-only";
  field.ariaLabel = label;
  field.addEventListener("blur", ({ relatedTarget }) => {
    // The field stays the active element while another window has the focus.
    if (document.activeElement === field) return;
    if (relatedTarget === button) {
      // The second half of a double click.
      queueMicrotask(() => field.focus());
    } else {
      resolve(field.value);
      field.remove();
    }
  });
  document.body.append(field);
  field.focus({ preventScroll: true });
  const stop = () => {
    const isWaiting = document.activeElement === field;
    field.remove();
    if (isWaiting && button instanceof HTMLElement) button.focus();
  };
  return { text, stop };
}
