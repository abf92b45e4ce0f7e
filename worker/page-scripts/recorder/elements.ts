import { getAriaRole } from "./playwright-rules.js";

const interactiveTags = new Set(["button", "a", "input", "select", "textarea", "summary"]);
const interactiveRoles = new Set(
  "button link checkbox radio tab menuitem switch option combobox".split(" "),
);
const untypedInputs = "checkbox radio button submit reset file image range color hidden".split(" ");

export function isInputOfType(element: Element, ...types: string[]): element is HTMLInputElement {
  return element instanceof HTMLInputElement && types.includes(element.type);
}

export const isToggle = (element: Element): element is HTMLInputElement =>
  isInputOfType(element, "checkbox", "radio");

export const isContentEditable = (element: Element): element is HTMLElement =>
  element instanceof HTMLElement && element.isContentEditable;

/**
 * Whether the app draws the text itself, and each key counts. Editors of code take the keys with a field
 * that nobody sees, and change its text as they like.
 */
export const isDrawnText = (element: Element): boolean =>
  isContentEditable(element) ||
  (element instanceof HTMLTextAreaElement &&
    (element.offsetWidth < 5 || getComputedStyle(element).opacity === "0"));

/** Whether the element takes typed text. */
export function isEditable(element: Element): boolean {
  if (element instanceof HTMLInputElement) return !untypedInputs.includes(element.type);
  return element instanceof HTMLTextAreaElement || isContentEditable(element);
}

/** Also inside an open shadow root, where `event.target` names only the host. */
export function deepTarget(event: Event): Element | undefined {
  return event.composedPath().find((node) => node instanceof Element);
}

/** The form control that an interaction with the element concerns. */
export function resolveControl(element: Element): Element | undefined {
  const label = element.closest("label");
  const labelled = label && (label.control ?? document.getElementById(label.htmlFor));
  // What a label holds beside the name of its field may be a list or a calendar that belongs to it.
  const isOther = labelled && element !== label && element !== labelled && isEditable(labelled);
  return (
    (isOther ? undefined : labelled) ?? element.closest("input, select, textarea") ?? undefined
  );
}

/**
 * The button or link that a click on its icon or text is aimed at. A part of it may do something else, as the
 * cross by which a chosen entry is removed.
 */
export function interactiveAround(element: Element): Element | undefined {
  let part: Element | undefined;
  for (const node of [element, ...ancestorsOf(element)]) {
    if (interactiveTags.has(node.localName) || interactiveRoles.has(getAriaRole(node) ?? ""))
      return part && part.textContent !== node.textContent ? part : node;
    if (takesClicks(node)) part ??= node;
  }
  return undefined;
}

/** React keeps what an element does beside it, and listens in one place for all. */
const takesClicks = (element: Element): boolean =>
  Object.entries(element).some(
    ([name, value]) => name.startsWith("__reactProps$") && (value as { onClick?: unknown }).onClick,
  );

export const retarget = (element: Element): Element =>
  interactiveAround(element) ?? shownAround(element);

/** Some icons disappear on the press. And what draws the text of a web component is never seen. */
function shownAround(element: Element): Element {
  // Playwright measures a line with all that its corners might cover, and so misses it.
  const isLine = element instanceof SVGGeometryElement && getComputedStyle(element).fill === "none";
  if (isLine) return element.ownerSVGElement!;
  const root = element.getRootNode();
  const isText = element instanceof HTMLSlotElement && element.assignedNodes().length > 0;
  if (isText && root instanceof ShadowRoot) return root.host;
  const isShown = (node: Element) => node.getClientRects().length > 0;
  return [element, ...ancestorsOf(element)].find(isShown) ?? element;
}

function accessibilityParent({ parentElement, parentNode }: Element): Element | null {
  return parentElement ?? (parentNode instanceof ShadowRoot ? parentNode.host : null);
}

/** Also those outside of the element's shadow root. */
export function* ancestorsOf(element: Element): Generator<Element> {
  for (let node = accessibilityParent(element); node; node = accessibilityParent(node)) yield node;
}

/** In Playwright's order: the elements of each open shadow root follow those of its tree. */
export function allElements(root: Document | ShadowRoot = document): Element[] {
  const elements = [...root.querySelectorAll("*")];
  const shadowRoots = elements.filter(({ shadowRoot }) => shadowRoot);
  return elements.concat(...shadowRoots.map(({ shadowRoot }) => allElements(shadowRoot!)));
}
