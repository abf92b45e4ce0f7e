import { type ClipboardEvent, type ComponentProps, useCallback } from "react";
import { isRightToLeft } from "#bridge/shared/office/direction.ts";
import { cn } from "#ui/kit/cn.ts";
import { paragraphToHtml, readRuns, textOf } from "./runs.ts";
import type { Areas } from "./write-document.ts";

/** Edits as the user's own typing does, for which the browser alone says nothing before. */
export function runEditingCommand(command: string, value?: string): void {
  document.activeElement?.dispatchEvent(new InputEvent("beforeinput", { bubbles: true }));
  document.execCommand(command, false, value);
}

/** Foreign markup would show what the file cannot keep. Of a line, what is bold and the like stays so. */
export function pasteAsText(event: ClipboardEvent): void {
  event.preventDefault();
  const { clipboardData } = event;
  const text = clipboardData.getData("text/plain").replace(/\r\n?/g, "\n");
  const page = new DOMParser().parseFromString(clipboardData.getData("text/html"), "text/html");
  const children = readRuns(page.body.childNodes);
  const isFormatted = children.some((run) => Object.keys(run).length > 1);
  if (isFormatted && textOf({ children }) === text)
    runEditingCommand("insertHTML", paragraphToHtml({ children }));
  else runEditingCommand("insertText", text);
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
      onPaste={pasteAsText}
      onDrop={(event) => event.preventDefault()}
      {...props}
    />
  );
}
