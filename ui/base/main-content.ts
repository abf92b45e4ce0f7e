/** The element that holds the page of the current route. */
export const mainContentId = "layout-main-content-container";

/** Pages scroll inside of that element. */
export function scrollPageToTop(behavior: ScrollBehavior = "auto"): void {
  document.querySelector(`#${mainContentId} > *`)?.scrollTo({ top: 0, behavior });
}
