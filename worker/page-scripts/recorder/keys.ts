import { isDrawnText, isEditable, isInputOfType, resolveControl } from "./elements.ts";
import { getAriaRole } from "./playwright-rules.js";

const modifiers = ["Control", "Meta", "Alt", "Shift"] as const;
const arrows = ["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight"];
const editingKeys = ["Backspace", "Delete", "Home", "End", "PageUp", "PageDown"];
const rolesPressedBySpace = ["button", "checkbox", "radio", "switch", "menuitem"];

/** Whether the key may be part of a text. Many keyboards type characters with Alt. */
export const isCharacter = ({ key, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  key.length === 1 && (altKey || !(ctrlKey || metaKey));

/** False for typing, and for keys whose effect is recorded as a click, a fill or a change. */
export function shouldRecordPress(event: KeyboardEvent, target: Element): boolean {
  const { key } = event;
  if (isModifier(key) || event.isComposing) return false;
  if (event.ctrlKey || event.metaKey || event.altKey) return true;
  const isEditing = editingKeys.includes(key);
  const isTyping = isEditing || isCharacter(event);
  // Many lists are a field that takes no text, and open or search with what is typed there.
  if (isTyping && target.matches("[readonly]")) return true;
  if (isEditing && isDrawnText(target)) return true;
  if (key === " ")
    return !actsOnSpace(target) && rolesPressedBySpace.includes(getAriaRole(target) ?? "");
  if (key === "Enter") return !actsOnEnter(target);
  if (arrows.includes(key)) return !changesValue(key, resolveControl(target) ?? target);
  // Lists that are searched by typing, and games, leave the key to the browser, which has no use for it.
  return key === "Escape" || (isTyping && !isEditable(target) && !isChoice(target));
}

/** An element in which typed letters choose an entry, which is recorded. */
const isChoice = (target: Element) => target.matches("select, input");

/**
 * The app may take any key for itself: Enter that opens a menu or sends a message, Tab that goes to the
 * next cell, a comma that ends a tag. Where it doesn't, a click, a fill or nothing follows.
 */
export const shouldRecordIfHandled = ({ key, isComposing }: KeyboardEvent): boolean =>
  !isModifier(key) && !isComposing;

const isModifier = (key: string) => modifiers.some((modifier) => modifier === key);

export const heldModifiers = (event: KeyboardEvent | MouseEvent) =>
  modifiers.filter((modifier) => event.getModifierState(modifier));

function actsOnSpace(target: Element): boolean {
  return target.matches("textarea, button, summary, select, input") || isDrawnText(target);
}

function actsOnEnter(target: Element): boolean {
  return (
    (target.matches("textarea, button, summary, a[href]") && !isDrawnText(target)) ||
    isInputOfType(target, "submit", "button", "reset", "image")
  );
}

function changesValue(arrow: string, control: Element): boolean {
  if (isInputOfType(control, "number")) return arrow === "ArrowUp" || arrow === "ArrowDown";
  return control.localName === "select" || isInputOfType(control, "radio", "range");
}

/**
 * As Playwright's `press` takes it, such as "Control+Shift+Enter". A letter keeps its case, because
 * the app receives it as it is written here.
 */
export function keyText(event: KeyboardEvent): string {
  // Playwright knows only the characters of a US keyboard, but every key by its position.
  const isForeign = /^Dead$|[^ -~]/.test(event.key);
  return [...heldModifiers(event), isForeign ? event.code : event.key].join("+");
}
