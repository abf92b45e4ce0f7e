/** The element that holds the page of the current route. */
export const mainContentId = "layout-main-content-container";

/** The text field in which the user goes on; null on pages without one. */
export const findComposer = (): HTMLElement | null =>
  document.querySelector("main [data-composer-editor]");

/** What the user types into, which may be the code editor, or the app in the preview. */
export const findTypingField = (): Element | null | undefined =>
  document.activeElement?.closest("input, textarea, iframe, [role=textbox]");

/** Pages scroll inside of that element. */
export function scrollPageToTop(behavior: ScrollBehavior = "auto"): void {
  document.querySelector(`#${mainContentId} > *`)?.scrollTo({ top: 0, behavior });
}
