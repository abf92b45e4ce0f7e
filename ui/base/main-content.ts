/** The element that holds the page of the current route. */
export const mainContentId = "layout-main-content-container";

/** The text field in which the user goes on; null on pages without one. */
export const findComposer = (): HTMLElement | null =>
  document.querySelector("main [data-composer-editor]");

/** Pages scroll inside of that element. */
export function scrollPageToTop(behavior: ScrollBehavior = "auto"): void {
  document.querySelector(`#${mainContentId} > *`)?.scrollTo({ top: 0, behavior });
}
