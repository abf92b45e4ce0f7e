// The raised numbers of footnotes and endnotes, and the marks of comments, in an editable area.
import { type NoteKind, noteSigns, readNoteSign } from "#bridge/shared/office/note-signs.ts";

/** The browser counts them, wherever they are moved. */
const looks: Record<NoteKind, string> = {
  footnote: "[counter-increment:footnote] before:content-[counter(footnote)]",
  endnote: "[counter-increment:endnote] before:content-[counter(endnote,lower-roman)]",
  comment: "before:content-['✱'] text-accent",
};

/** For the caret, a control is one letter, also at the end of a line, where it can't stand behind other elements. */
const toControl = (sign: string): string =>
  `<input type="checkbox" tabindex="-1" aria-hidden="true" data-note="${sign}" class="indeterminate:before:bg-[Highlight] indeterminate:before:text-[HighlightText] pointer-events-none appearance-none align-super text-[0.7em] leading-[0] ${looks[readNoteSign(sign).kind]}">`;

export const showNoteSigns = (html: string): string => html.replaceAll(noteSigns, toControl);

export const readNoteElement = (element: Element): string =>
  (element instanceof HTMLElement && element.dataset.note) || "";

/** The browser shows no selection on controls. As a property, this is no part of what the user edits. */
export function markSelectedNotes(page: Element): void {
  const selection = getSelection();
  for (const note of page.querySelectorAll<HTMLInputElement>("input[data-note]"))
    note.indeterminate = selection?.isCollapsed === false && selection.containsNode(note);
}

/** Whether neither a text nor the sign of a note stands there. */
export const isBlank = (content: Element): boolean =>
  !content.textContent && !content.querySelector("[data-note]");
