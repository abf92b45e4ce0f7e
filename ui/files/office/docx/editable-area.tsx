import { type ClipboardEvent, type ComponentProps, useCallback } from "react";
import { isRightToLeft } from "#bridge/shared/office/direction.ts";
import type { Run } from "#bridge/shared/office/document-tree.ts";
import { withoutNoteSigns } from "#bridge/shared/office/note-signs.ts";
import { cn } from "#ui/kit/cn.ts";
import { addNumbers, readClipboard, removeMarks, withLooksOf } from "./clipboard-text.ts";
import { paragraphToHtml, readRuns, textOf } from "./runs.ts";
import type { DocumentSession } from "./session.ts";

/** Edits as the user's own typing does, for which the browser alone says nothing before. */
export function runEditingCommand(command: string, value?: string): void {
  document.activeElement?.dispatchEvent(new InputEvent("beforeinput", { bubbles: true }));
  document.execCommand(command, false, value);
}

const ordinarySpaces = (text: string) => text.replaceAll("\u00a0", " ");

/**
 * Foreign markup would show what the file cannot keep. What is bold and the like stays so. A note of another document,
 * which has it to itself, becomes a part of the text.
 */
export function readPasted(event: ClipboardEvent, { id }: DocumentSession): Run[] {
  const { clipboardData, currentTarget } = event;
  const { text: copied, page } = readClipboard(clipboardData);
  // In a list, each new item gets its own.
  const text = currentTarget.matches(".list-item")
    ? removeMarks(copied, page)
    : addNumbers(copied, page);
  const read = () => readRuns(page.body.childNodes);
  // Browsers copy no-break spaces as ordinary ones into the text alone.
  if (ordinarySpaces(textOf({ children: read() })) !== ordinarySpaces(text))
    // Of several lines with markup, the browser puts some beside the paragraphs of a cell.
    return text.includes("\n") && currentTarget.closest("td")
      ? [{ text }]
      : withLooksOf(read(), text);
  for (const note of page.querySelectorAll<HTMLElement>("[data-note]")) {
    const { text: words } = note.dataset;
    if (!note.closest(`[data-of="${id}"]`)) note.replaceWith(words ? ` [${words}]` : "");
  }
  return read();
}

const hasNote = ({ text }: Run) => text !== withoutNoteSigns(text);

export const holdsNotes = ({ clipboardData }: ClipboardEvent): boolean =>
  clipboardData.getData("text/html").includes("data-note=");

export function insertRuns(children: Run[]): void {
  // A copied picture has no text, and what is selected would be gone without it.
  if (children.length === 0) return;
  if (children.some((run) => Object.keys(run).length > 1 || hasNote(run)))
    runEditingCommand("insertHTML", paragraphToHtml({ children }));
  else runEditingCommand("insertText", textOf({ children }));
}

/**
 * The browser would copy no-break spaces as ordinary ones, so that a clause with « quotes » would not be known as the
 * same one in its new place. And other programs would show the sign of a note as a box to tick.
 */
function copyText(event: ClipboardEvent, session: DocumentSession): void {
  const { currentTarget: area, clipboardData, type } = event;
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return;
  const range = selection.getRangeAt(0);
  if (!area.contains(range.commonAncestorContainer)) return;
  event.preventDefault();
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
  page.dataset.of = session.id;
  page.innerHTML = paragraphToHtml({ children });
  for (const sign of page.querySelectorAll<HTMLElement>("[data-note]")) {
    const copy = document.createElement("span");
    const { note = "" } = sign.dataset;
    Object.assign(copy.dataset, { note, text: session.readNote(note) });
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

/**
 * A selection that begins outside of an area may go over several paragraphs, or the whole window. The browser copies it
 * with its looks and tables, and for that moment each note is a part of the text.
 */
export function copyAcrossAreas(event: Event, page: Element, session: DocumentSession): void {
  const selection = getSelection();
  if (event.defaultPrevented || !selection?.rangeCount) return;
  const range = selection.getRangeAt(0);
  for (const sign of page.querySelectorAll<HTMLElement>("[data-note]")) {
    if (!range.intersectsNode(sign)) continue;
    const note = session.readNote(sign.dataset.note ?? "");
    const words = document.createTextNode(note && ` [${note}]`);
    sign.before(words);
    sign.hidden = true;
    setTimeout(() => {
      words.remove();
      sign.hidden = false;
    });
  }
  // Who quotes a clause in a mail needs its number, which browsers leave out.
  for (const area of page.querySelectorAll<HTMLElement>("[data-mark]")) {
    if (!range.intersectsNode(area)) continue;
    const mark = document.createElement("span");
    mark.dataset.ofItem = "";
    mark.textContent = `${area.dataset.mark} `;
    area.prepend(mark);
    area.style.display = "block";
    setTimeout(() => {
      mark.remove();
      area.style.display = "";
    });
  }
}

interface EditableAreaProps extends ComponentProps<"div"> {
  areaId: string;
  session: DocumentSession;
  initialHtml: string;
}

/** The browser owns the content: React writes it once and never again. */
export function EditableArea({
  areaId,
  session,
  initialHtml,
  className,
  ...props
}: EditableAreaProps) {
  const attach = useCallback(
    (area: HTMLDivElement | null) => {
      if (!area) return;
      // An editor that is opened again takes over what was typed into the closed one.
      const earlier = session.areas.get(areaId);
      if (earlier) area.replaceChildren(...earlier.childNodes);
      else area.innerHTML = initialHtml;
      session.areas.set(areaId, area);
      const text = area.textContent;
      // The browser goes by the first letter, also by that of a Latin name in a Hebrew sentence.
      if (isRightToLeft(text) || !isRightToLeft(text, session.isRightToLeft)) return;
      area.dir = "rtl";
      area.style.unicodeBidi = "isolate";
    },
    [areaId, session, initialHtml],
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
      onCopy={(event) => copyText(event, session)}
      onCut={(event) => copyText(event, session)}
      onPaste={(event) => {
        event.preventDefault();
        insertRuns(readPasted(event, session));
      }}
      onDrop={(event) => event.preventDefault()}
      {...props}
    />
  );
}
