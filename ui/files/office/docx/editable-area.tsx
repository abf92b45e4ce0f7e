import { type ClipboardEvent, type ComponentProps, useCallback } from "react";
import { isRightToLeft } from "#bridge/shared/office/direction.ts";
import type { Run } from "#bridge/shared/office/document-tree.ts";
import { withoutNoteSigns } from "#bridge/shared/office/note-signs.ts";
import { cn } from "#ui/kit/cn.ts";
import { paragraphToHtml, readRuns, textOf } from "./runs.ts";
import type { Areas } from "./write-document.ts";

/** Edits as the user's own typing does, for which the browser alone says nothing before. */
export function runEditingCommand(command: string, value?: string): void {
  document.activeElement?.dispatchEvent(new InputEvent("beforeinput", { bubbles: true }));
  document.execCommand(command, false, value);
}

const documentOf = (area: Element) =>
  area.closest<HTMLElement>("[data-document]")?.dataset.document;

/** Without the notes of another document, which has them to itself. */
function readPasted({ currentTarget, clipboardData }: ClipboardEvent): Run[] {
  const page = new DOMParser().parseFromString(clipboardData.getData("text/html"), "text/html");
  for (const note of page.querySelectorAll<HTMLElement>("[data-note]"))
    if (note.dataset.of !== documentOf(currentTarget)) note.remove();
  return readRuns(page.body.childNodes);
}

const hasNote = ({ text }: Run) => text !== withoutNoteSigns(text);

export const holdsNotes = (event: ClipboardEvent): boolean => readPasted(event).some(hasNote);

const ordinarySpaces = (text: string) => text.replaceAll("\u00a0", " ");

/** Foreign markup would show what the file cannot keep. Of a line, what is bold and the like stays so. */
export function pasteAsText(event: ClipboardEvent): void {
  event.preventDefault();
  const text = event.clipboardData.getData("text/plain").replace(/\r\n?/g, "\n");
  const children = readPasted(event);
  const isMore = children.some((run) => Object.keys(run).length > 1 || hasNote(run));
  // Browsers copy the no-break spaces of a page as ordinary ones into its text alone.
  if (isMore && ordinarySpaces(textOf({ children })) === ordinarySpaces(text))
    runEditingCommand("insertHTML", paragraphToHtml({ children }));
  else runEditingCommand("insertText", text);
}

/**
 * The browser would copy no-break spaces as ordinary ones, so that a clause with « quotes » would not be known as the
 * same one in its new place. And other programs would show the sign of a note as a box to tick.
 */
function copyText(event: ClipboardEvent): void {
  const { currentTarget: area, clipboardData, type } = event;
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return;
  event.preventDefault();
  const range = selection.getRangeAt(0);
  let content: Element = document.createElement("div");
  content.append(range.cloneContents());
  // Bold and the like may begin before the selection.
  let around: Node | null = range.commonAncestorContainer;
  for (; around && around !== area; around = around.parentNode) {
    if (!(around instanceof Element)) continue;
    const copy = around.cloneNode() as Element;
    copy.append(content);
    content = copy;
  }
  const children = readRuns([content]);
  const page = document.createElement("div");
  page.innerHTML = paragraphToHtml({ children });
  for (const sign of page.querySelectorAll<HTMLElement>("[data-note]")) {
    const copy = document.createElement("span");
    Object.assign(copy.dataset, { note: sign.dataset.note, of: documentOf(area) });
    sign.replaceWith(copy);
  }
  clipboardData.setData("text/plain", textOf({ children }));
  clipboardData.setData("text/html", page.outerHTML);
  if (type !== "cut") return;
  const hide = (input: Event) => input.stopPropagation();
  area.addEventListener("input", hide);
  runEditingCommand("delete");
  area.removeEventListener("input", hide);
  area.dispatchEvent(new InputEvent("input", { inputType: "deleteByCut", bubbles: true }));
}

interface EditableAreaProps extends ComponentProps<"div"> {
  areaId: string;
  areas: Areas;
  initialHtml: string;
  /** Whether most of the document runs from right to left. */
  isAmongRightToLeft: boolean;
}

/** The browser owns the content: React writes it once and never again. */
export function EditableArea({
  areaId,
  areas,
  initialHtml,
  isAmongRightToLeft,
  className,
  ...props
}: EditableAreaProps) {
  const attach = useCallback(
    (area: HTMLDivElement | null) => {
      if (!area) return;
      // An editor that is opened again takes over what was typed into the closed one.
      const earlier = areas.get(areaId);
      if (earlier) area.replaceChildren(...earlier.childNodes);
      else area.innerHTML = initialHtml;
      areas.set(areaId, area);
      const text = area.textContent;
      // The browser goes by the first letter, also by that of a Latin name in a Hebrew sentence.
      if (isRightToLeft(text) || !isRightToLeft(text, isAmongRightToLeft)) return;
      area.dir = "rtl";
      area.style.unicodeBidi = "isolate";
    },
    [areaId, areas, initialHtml, isAmongRightToLeft],
  );
  return (
    <div
      ref={attach}
      role="textbox"
      aria-multiline
      contentEditable
      data-area={areaId}
      className={cn(
        "rounded-1 px-1 wrap-anywhere whitespace-pre-wrap [unicode-bidi:plaintext] [&>div]:[unicode-bidi:plaintext]",
        className,
      )}
      onCopy={copyText}
      onCut={copyText}
      onPaste={pasteAsText}
      onDrop={(event) => event.preventDefault()}
      {...props}
    />
  );
}
