/// <reference lib="dom" />
import type { MappedElement } from "../shared/embedded-view.ts";

const indexAttribute = "data-morvint-index";
const badgeAttribute = "data-morvint-overlay";
const interactive =
  "a, button, input, textarea, select, summary, [role=button], [role=link], [role=textbox], [tabindex]";
const badgeStyle =
  "position:fixed;z-index:2147483647;pointer-events:none;padding:1px 3px;border-radius:3px;background:#17181b;color:#fff;font:10px/12px monospace";
const longestLabel = 80;

export const findMappedElement = (index: number) =>
  document.querySelector<HTMLElement>(`[${indexAttribute}="${index}"]`);

/** Numbers the visible interactive elements, and shows each number on the page. */
export function elementIndexOverlayScript(): MappedElement[] {
  for (const badge of document.querySelectorAll(`[${badgeAttribute}]`)) badge.remove();
  // An element that has been hidden since would keep a number that now belongs to another.
  for (const element of document.querySelectorAll(`[${indexAttribute}]`))
    element.removeAttribute(indexAttribute);

  // Everything is measured before anything changes, so that the page is laid out once.
  const found = Array.from(document.querySelectorAll<HTMLElement>(interactive))
    .map((element) => ({ element, box: element.getBoundingClientRect() }))
    .filter(({ box }) => box.width > 0 && box.height > 0)
    .filter(({ element }) => getComputedStyle(element).visibility !== "hidden")
    .map((entry) => ({ ...entry, text: labelOf(entry.element) }));

  return found.map(({ element, box, text }, index) => {
    element.setAttribute(indexAttribute, String(index));
    const badge = document.createElement("span");
    badge.setAttribute(badgeAttribute, "true");
    badge.textContent = `[${index}]`;
    badge.style.cssText = `${badgeStyle};left:${Math.max(0, box.left)}px;top:${Math.max(0, box.top)}px`;
    document.documentElement.append(badge);
    return { index, tag: element.localName, text };
  });
}

function labelOf(element: HTMLElement): string {
  // The user's password must reach neither the model nor the stored chat.
  const hasValue = "value" in element && !element.matches("input[type=password]");
  const label =
    element.innerText || element.getAttribute("aria-label") || (hasValue ? element.value : "");
  return String(label).trim().slice(0, longestLabel).toWellFormed();
}
