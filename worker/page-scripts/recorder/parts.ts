// Many elements look alike and are told apart only by what stands beside them: the checkbox of a row, or
// the icon under a heading. Their places in the whole page change with the next banner.
import type { RecorderLocator } from "#bridge/shared/recorder/records.ts";
import { allElements, ancestorsOf } from "./elements.ts";
import {
  elementText,
  getAriaRole,
  isElementHiddenForAria,
  normalizeWhiteSpace,
  type TextCache,
} from "./playwright-rules.js";

export const maxTextLength = 40;
/** A position among more matches than this says nothing to a reader. */
export const maxIndexedMatches = 20;
const rowRoles = new Set(["listitem", "row", "article", "treeitem"]);

export interface Candidate {
  locator: RecorderLocator;
  matches(element: Element): boolean;
}

/** Finds an element by a text of the part of the page that it is in. */
export class Parts {
  readonly #element: Element;
  readonly #own: Candidate;
  readonly #texts: TextCache;
  readonly #elements = allElements();

  /** `own` is what the element is by itself. */
  constructor(element: Element, own: Candidate, texts: TextCache) {
    this.#element = element;
    this.#own = own;
    this.#texts = texts;
  }

  /** By a text that no other row of its list or table has. */
  locateInRow(): RecorderLocator | undefined {
    for (const row of ancestorsOf(this.#element)) {
      const role = getAriaRole(row);
      if (!role || !rowRoles.has(role)) continue;
      const others = [...(row.parentElement?.children ?? [])].filter((other) => other !== row);
      for (const text of this.#textsIn(row)) {
        if (others.some((other) => this.#hasText(other, text))) continue;
        const isRow = (other: Element) =>
          getAriaRole(other) === role &&
          this.#hasText(other, text) &&
          !isElementHiddenForAria(other);
        const rows = new Set(this.#elements.filter(isRow));
        if (this.#alikeIn(rows).length === 1)
          return { ...this.#own.locator, within: { role, text } };
      }
    }
    return undefined;
  }

  /** In the smallest part that holds it together with a text that no other such part has. */
  locateNearText(): RecorderLocator | undefined {
    const alike = this.#elements.filter((other) => this.#own.matches(other));
    const holders = new Set(alike.flatMap((other) => [...ancestorsOf(other)]));
    const tried = new Set<string>();
    for (const part of ancestorsOf(this.#element)) {
      if (part === document.body) return undefined;
      for (const text of this.#textsIn(part).filter((one) => !tried.has(one))) {
        tried.add(text);
        const around = this.#elements.filter(
          (other) => holders.has(other) && this.#hasText(other, text),
        );
        const nearest = around.at(-1) ?? part;
        const outer = new Set(ancestorsOf(nearest));
        const isOnce = around.slice(0, -1).every((other) => outer.has(other));
        const found = isOnce ? this.#alikeIn(new Set([nearest])) : [];
        const nth = found.indexOf(this.#element);
        if (nth === -1 || found.length > maxIndexedMatches) continue;
        return { ...this.#own.locator, within: { text }, ...(found.length > 1 && { nth }) };
      }
    }
    return undefined;
  }

  #alikeIn(parts: Set<Element>): Element[] {
    const isInside = (other: Element) => [...ancestorsOf(other)].some((one) => parts.has(one));
    return this.#elements.filter((other) => isInside(other) && this.#own.matches(other));
  }

  #hasText(element: Element, text: string): boolean {
    const { normalized } = elementText(this.#texts, element);
    return normalized.toLowerCase().includes(text.toLowerCase());
  }

  /**
   * The short texts by which a person tells the part from others; those with numbers last. What a page
   * announces to screen readers, as while something is dragged, has gone by the next time.
   */
  #textsIn(part: Element): string[] {
    const all = [part, ...part.querySelectorAll("*")]
      .filter((one) => !one.closest("[aria-live], [role=status], [role=alert], [role=log]"))
      .flatMap(ownTexts)
      .filter((text) => /\p{L}/u.test(text) && text.length <= maxTextLength)
      .filter((text) => this.#hasText(part, text) && !this.#hasText(this.#element, text));
    const isPlain = (text: string) => !/\d/.test(text);
    return [...new Set([...all.filter(isPlain), ...all])].slice(0, 5);
  }
}

/** Those between the element's children. */
function ownTexts({ childNodes }: Element): string[] {
  const own = [""];
  for (const node of childNodes) {
    if (node instanceof Text) own.push(own.pop() + node.data);
    else if (node instanceof Element) own.push("");
  }
  return own.map(normalizeWhiteSpace);
}
