// Playwright's own functions; `scripts/playwright-rules.ts` puts them into the recorder.

interface ElementText {
  normalized: string;
}
export type TextCache = Map<Element | ShadowRoot, ElementText>;

/** Between these two calls, roles, names and styles are computed once for each element. */
export function beginAriaCaches(): void;
export function endAriaCaches(): void;

export function getAriaRole(element: Element): string | null;
export function getElementAccessibleNameText(element: Element, includeHidden: boolean): string;
export function isElementHiddenForAria(element: Element): boolean;
export function isElementVisible(element: Element): boolean;
export function isGuidLike(id: string): boolean;
export function elementText(cache: TextCache, root: Element | ShadowRoot): ElementText;
export function getElementLabels(cache: TextCache, element: Element): ElementText[];
export function normalizeWhiteSpace(text: string): string;
