/** The element that holds the page of the current route. */
export const mainContentId = "layout-main-content-container";

/** The text field in which the user goes on; null on pages without one. */
const findComposer = (): HTMLElement | null =>
  document.querySelector("main [data-composer-editor]");

/** For the element around a composer and all that belongs to it, such as the messages of its chat. */
export const composerArea = { "data-composer-area": true };

export const isInComposerArea = (element: Element): boolean =>
  element.closest("[data-composer-area]")?.contains(findComposer()) ?? false;

/** Gives the focus to the composer, whose caret is where it was, or else at the end. */
export function typeOn(): void {
  const composer = findComposer();
  const selection = getSelection();
  const hasCaret = composer?.contains(selection?.anchorNode ?? null);
  composer?.focus({ preventScroll: true });
  if (!composer || hasCaret) return;
  selection?.selectAllChildren(composer);
  selection?.collapseToEnd();
}

/** What the user types into, which may be the code editor, or the app in the preview. */
export const findTypingField = (): Element | null | undefined =>
  document.activeElement?.closest("input, textarea, iframe, [role=textbox]");

/** Whether the rest of his sentence would be lost if something else took the place of what is beside the chat. */
export function isTypingBesideChat(): boolean {
  const field = findTypingField();
  return field instanceof Element && !isInComposerArea(field);
}

/** The open dialog in which the user is. */
export const findFocusedDialog = (): Element | null | undefined =>
  document.activeElement?.closest("[role$=dialog]:not([data-closed])");

/** Whether the user is at a text or in a dialog. An empty composer has the focus by itself. */
export function isUserBusy(): boolean {
  const field = findTypingField();
  const isEmptyComposer = field === findComposer() && field?.textContent === "";
  return Boolean(findFocusedDialog() ?? (field && !isEmptyComposer));
}

/** Pages scroll inside of that element. */
export function scrollPageToTop(behavior: ScrollBehavior = "auto"): void {
  document.querySelector(`#${mainContentId} > *`)?.scrollTo({ top: 0, behavior });
}
