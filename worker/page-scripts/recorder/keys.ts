import { isContentEditable, isInputOfType, resolveControl } from "./elements.ts";
import { computeRole } from "./roles.ts";

const modifiers = ["Control", "Meta", "Alt", "Shift"];
const arrows = ["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight"];
const rolesPressedBySpace = ["button", "checkbox", "radio", "switch", "menuitem"];

/** False for typing, and for keys whose effect is recorded as a click, a fill or a change. */
export function shouldRecordPress(event: KeyboardEvent, target: Element): boolean {
  const { key } = event;
  if (modifiers.includes(key) || event.isComposing) return false;
  if (event.ctrlKey || event.metaKey || event.altKey) return true;
  if (key === " ")
    return !actsOnSpace(target) && rolesPressedBySpace.includes(computeRole(target) ?? "");
  if (key === "Enter") return !actsOnEnter(target);
  if (arrows.includes(key)) return !changesValue(key, resolveControl(target) ?? target);
  return key === "Escape";
}

/** The browser answers such a key with a click, unless the app handles the key itself. */
export function isClickKey({ key }: KeyboardEvent, target: Element): boolean {
  return (key === "Enter" || key === " ") && target.matches("button, summary, a[href]");
}

function actsOnSpace(target: Element): boolean {
  return target.matches("textarea, button, summary, select, input") || isContentEditable(target);
}

function actsOnEnter(target: Element): boolean {
  return (
    target.matches("textarea, button, summary, a[href]") ||
    isInputOfType(target, "submit", "button", "reset", "image") ||
    isContentEditable(target)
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
  const held = modifiers.filter((modifier) => event.getModifierState(modifier));
  // Playwright knows only the characters of a US keyboard, but every key by its position.
  const isForeign = /^Dead$|[^ -~]/.test(event.key);
  return [...held, isForeign ? event.code : event.key].join("+");
}
