import type { ComponentBox } from "#bridge/shared/preview-page/messages.ts";

/** The component tagger writes these two: the element's place in the source, and its name. */
export const idAttribute = "data-velkrin-studio-id";
export const nameAttribute = "data-velkrin-studio-name";

/** Written when an element is selected; tells apart the elements that share one id. */
export const runtimeIdAttribute = "data-velkrin-studio-runtime-id";

/** The class of the boxes that the selector draws over the page. */
export const overlayClass = "__velkrin_studio_overlay__";

export const findByAttribute = (name: string, value: string): HTMLElement | null =>
  findAllByAttribute(name, value)[0] ?? null;

export const findAllByAttribute = (name: string, value: string): HTMLElement[] =>
  Array.from(document.querySelectorAll(`[${name}="${CSS.escape(value)}"]`));

/**
 * All elements that come from its place in the source, as the cards of one list do. A save changes
 * each of them, which the user should see before.
 */
export const usesOf = (element: HTMLElement): HTMLElement[] =>
  findAllByAttribute(idAttribute, element.getAttribute(idAttribute) ?? "");

export function viewportBox(element: Element): ComponentBox {
  const { top, left, width, height } = element.getBoundingClientRect();
  return { top, left, width, height };
}

/** The scripts stand at the start of the head, so they run before there is a body. */
export function whenParsed(callback: () => void): void {
  if (document.readyState === "loading") document.addEventListener("DOMContentLoaded", callback);
  else callback();
}

/** No usual timer: a game that starts anew may end all that it finds, and would then report nothing more. */
export const afterSecond = (callback: () => void): void =>
  AbortSignal.timeout(1000).addEventListener("abort", callback);

/** Never throws, whatever the app threw or logged. */
export function textOf(value: unknown): string {
  try {
    return String(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}

export const messageOf = (thrown: unknown): string =>
  (thrown instanceof Error && thrown.message) || textOf(thrown);
