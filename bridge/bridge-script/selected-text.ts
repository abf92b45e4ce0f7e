/// <reference lib="dom" />

/** What is selected in `element` if it is a text field, else in the document. */
export function selectedText(element: EventTarget | undefined): string {
  const isField = element instanceof HTMLTextAreaElement || element instanceof HTMLInputElement;
  if (!isField) return getSelection()?.toString() ?? "";
  return element.value.slice(element.selectionStart ?? 0, element.selectionEnd ?? 0);
}
