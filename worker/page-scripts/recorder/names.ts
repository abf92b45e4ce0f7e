// Names, labels and texts as Playwright computes them when it replays a test.
import { isAriaVisible, isInputOfType } from "./elements.ts";
import { computeRole } from "./roles.ts";

/**
 * Consulted only after labels, `alt` and `value` gave nothing. The list must touch both backticks:
 * a space there would add an empty string to the set, and `computeAccName` looks up an element
 * without a role as "".
 */
const rolesNamedByContent = new Set(
  `button link heading tab menuitem option checkbox radio switch menuitemcheckbox menuitemradio
  treeitem cell gridcell columnheader rowheader row tooltip`.split(/\s+/),
);
const textlessTags = new Set(["script", "style", "noscript", "head"]);

export function normalize(text: string | null | undefined): string {
  return (text ?? "")
    .replaceAll(/[\u200b\u00ad]/g, "")
    .replaceAll(/\s+/g, " ")
    .trim();
}

export function computeAccName(element: Element): string {
  const texts = (sources: Element[], includeHidden: boolean) =>
    sources.map((source) => contentText(source, { named: element, includeHidden })).join(" ");
  // The first source that is not blank wins, so a label of mere spaces falls through to the next.
  // Hidden parts count only for `aria-labelledby`.
  return (
    normalize(texts(labellingElements(element), true)) ||
    normalize(element.ariaLabel) ||
    normalize(texts(nativeLabels(element), false)) ||
    normalize(nativeName(element)) ||
    normalize(rolesNamedByContent.has(computeRole(element) ?? "") ? texts([element], false) : "") ||
    normalize(element.getAttribute("title"))
  );
}

/** A field without a name is recorded by its placeholder, which Playwright also takes as its name. */
export function nameAtReplay(element: Element): string {
  return computeAccName(element) || normalize(element.getAttribute("placeholder"));
}

/** `getByLabel` compares each label by itself, hidden parts included. */
export function labelsOf(element: Element): string[] {
  const labelling = labellingElements(element);
  const ariaLabel = normalize(element.ariaLabel);
  // An `aria-label` counts only when `aria-labelledby` finds no element.
  if (labelling.length === 0 && ariaLabel) return [ariaLabel];
  const sources = labelling.length > 0 ? labelling : nativeLabels(element);
  return sources.map((source) => normalize(wholeText(source)));
}

/** The text that `getByText` compares. */
export function wholeText(element: Element, cache = new Map<Element, string>()): string {
  let text = cache.get(element);
  // Compared with undefined, since "" is a valid cached text. Entries are not renewed, so a cache
  // may be shared only while the page stays as it is.
  if (text !== undefined) return text;
  text = "";
  if (isInputOfType(element, "submit", "button")) text = element.getAttribute("value") ?? "";
  else if (!textlessTags.has(element.localName)) {
    // Light children come before the shadow root's, whatever the slots show.
    for (const root of [element, element.shadowRoot]) {
      for (let node = root?.firstChild; node; node = node.nextSibling) {
        if (node.nodeType === Node.TEXT_NODE) text += node.nodeValue;
        else if (node instanceof Element) text += wholeText(node, cache);
      }
    }
  }
  cache.set(element, text);
  return text;
}

function labellingElements(element: Element): Element[] {
  const ids = element.getAttribute("aria-labelledby")?.split(/\s+/) ?? [];
  // Order follows the attribute, and ids that match nothing drop out.
  return ids.flatMap((id) => document.getElementById(id) ?? []);
}

function nativeLabels(element: Element): Element[] {
  // `labels` is null on a hidden input, which the `instanceof` check turns into an empty list.
  return "labels" in element && element.labels instanceof NodeList
    ? [...(element.labels as NodeListOf<HTMLLabelElement>)]
    : [];
}

function nativeName(element: Element): string | null | undefined {
  if (element.localName === "img" || isInputOfType(element, "image"))
    return element.getAttribute("alt");
  if (element.localName === "svg") return element.querySelector(":scope > title")?.textContent;
  return isInputOfType(element, "button", "submit", "reset") ? element.getAttribute("value") : "";
}

interface NameScope {
  /** The element that gets the name: inside its own label it adds nothing. */
  named: Element;
  /**
   * Tested on descendants only: `contentText` reads its starting element even if that is hidden.
   */
  includeHidden: boolean;
}

function contentText(element: Element, scope: NameScope): string {
  let text = generatedText(element, "::before");
  for (const node of element.childNodes) {
    if (node.nodeType === Node.TEXT_NODE) text += node.nodeValue;
    else if (node instanceof Element) text += childText(node, scope);
  }
  return text + generatedText(element, "::after");
}

function childText(child: Element, scope: NameScope): string {
  const isHidden = !scope.includeHidden && !isAriaVisible(child);
  const isSkipped = isHidden || child === scope.named || textlessTags.has(child.localName);
  // An empty `aria-label` or `alt` lets the content speak instead.
  const text = isSkipped ? "" : child.ariaLabel || nativeName(child) || contentText(child, scope);
  const isInline = getComputedStyle(child).display === "inline" && child.localName !== "br";
  // Spaces keep blocks apart: two divs "A" and "B" end as "A B" once normalized, two spans as
  // "AB". A skipped block still separates its neighbours.
  return isInline ? text : ` ${text} `;
}

function generatedText(element: Element, pseudo: string): string {
  const { content, display } = getComputedStyle(element, pseudo);
  // Computed strings come in quotes; `none` and `normal` have none, so they add nothing.
  const text = /^"(.*)"$/.exec(content)?.[1];
  if (!text || display === "none") return "";
  return display === "inline" ? text : ` ${text} `;
}
