import { computeRole } from "./roles.ts";

const interactiveTags = new Set(["button", "a", "input", "select", "textarea", "summary"]);
const interactiveRoles = new Set(
  "button link checkbox radio tab menuitem switch option".split(" "),
);
const untypedInputs = "checkbox radio button submit reset file image range color hidden".split(" ");

export function isInputOfType(element: Element, ...types: string[]): boolean {
  return element instanceof HTMLInputElement && types.includes(element.type);
}

export const isContentEditable = (element: Element): element is HTMLElement =>
  element instanceof HTMLElement && element.isContentEditable;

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
  return labelled ?? (element.matches("input, select, textarea") ? element : undefined);
}

/** The button or link that a click on its icon or text is aimed at. */
export function retarget(element: Element): Element {
  for (let node: Element | null = element; node; node = node.parentElement) {
    if (interactiveTags.has(node.localName) || interactiveRoles.has(computeRole(node) ?? ""))
      return node;
  }
  return element;
}

export function accessibilityParent({ parentElement, parentNode }: Element): Element | null {
  return parentElement ?? (parentNode instanceof ShadowRoot ? parentNode.host : null);
}

/** Whether Playwright's role locator finds the element. */
export function isAriaVisible(element: Element): boolean {
  for (let node: Element | null = element; node; node = accessibilityParent(node))
    if (node.ariaHidden === "true" || node.hasAttribute("hidden")) return false;
  return (
    element.checkVisibility({ visibilityProperty: true, contentVisibilityAuto: true }) ||
    // Such an element has no box of its own, and still shows its children.
    getComputedStyle(element).display === "contents"
  );
}

/** In Playwright's order: the elements of each open shadow root follow those of its tree. */
export function allElements(root: Document | ShadowRoot = document): Element[] {
  const elements = [...root.querySelectorAll("*")];
  const shadowRoots = elements.filter(({ shadowRoot }) => shadowRoot);
  return elements.concat(...shadowRoots.map(({ shadowRoot }) => allElements(shadowRoot!)));
}
