/*
 * Renders one block of a document for editing and turns keys and pastes into calls on the session.
 * The kind of the block picks the view: a text block gets one editable area, a table gets one for
 * each cell, and both begin with HTML made from the loaded record. What changes the blocks
 * themselves, such as splitting, joining, removing or adding a row, goes through the session,
 * which is told the block or its id. A key handler prevents the browser's default only where it
 * does the work itself; otherwise the browser edits the area as usual.
 */
import { Trash2 } from "lucide-react";
import { type ClipboardEvent, type KeyboardEvent, memo } from "react";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { cellId, type DocxBlock, type TableBlock, type TextBlock } from "./blocks.ts";
import { isCaretAt } from "./area-content.ts";
import {
  EditableArea,
  holdsNotes,
  insertRuns,
  readPasted,
  runEditingCommand,
} from "./editable-area.tsx";
import { isBlank } from "./note-signs.ts";
import { isFilled, linesOf, paragraphToHtml } from "./runs.ts";
import type { DocumentSession } from "./session.ts";
import { cellToHtml } from "./write-document.ts";

/**
 * The views for text and tables narrow the type of the block, so BlockView has to check the kind
 * before it hands a block on.
 */
interface BlockProps<Block = DocxBlock> {
  block: Block;
  /** The number of an item in a numbered list. */
  itemNumber?: number | string;
  session: DocumentSession;
}

// Headings stay below the weight of bold, which the browser's command would take for bold text.
const headingLooks = [
  "",
  "mt-4 text-display font-medium",
  "mt-3 text-[1.4em] leading-[1.3] font-medium",
  "mt-2 text-title font-medium",
  "mt-2 text-[1.07em] font-medium",
];

/** The letters that fit before a text. */
const longestMark = 6;

/**
 * Because of memo, a block is rendered again only when one of the props is another object or
 * value. A change to a block must therefore come as a new object; one made in place would not
 * show.
 */
export const BlockView = memo(function BlockView({ block, itemNumber, session }: BlockProps) {
  const { t } = useTranslator("home");
  if (block.kind === "other") return block.hidden ? null : <ObjectPlaceholder />;
  if (block.kind === "table") return <TableView block={block} session={session} />;
  // Only dividers, paragraphs and callouts get here, and they share the delete button. Tables and
  // other objects have returned above and have none.
  return (
    <div className="group relative">
      {block.kind === "divider" ? (
        <hr className="my-3" />
      ) : (
        <TextView block={block} itemNumber={itemNumber} session={session} />
      )}
      <IconButton
        size="sm"
        label={t(`files.office.deleteBlock.${block.kind}`)}
        // Backspace deletes an empty paragraph; a divider has nowhere to press it.
        tabIndex={block.kind === "divider" ? 0 : -1}
        className="absolute top-0 left-full opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
        onClick={() => session.remove(block.id)}
      >
        <Trash2 />
      </IconButton>
    </div>
  );
});

/**
 * The number 3 gives "3.", a text such as "Clause 1" stays as it is, and an item without a number
 * gets the bullet.
 */
const markOf = (itemNumber: number | string = "•") =>
  typeof itemNumber === "number" ? `${itemNumber}.` : itemNumber;

function ObjectPlaceholder() {
  const { t } = useTranslator("home");
  return (
    <div className="m-1 rounded-2 border border-dashed border-line-2 px-3 py-2 text-small text-3">
      {t("files.office.embeddedDocumentObject")}
    </div>
  );
}

function TextView({ block, itemNumber, session }: BlockProps<TextBlock>) {
  const { t } = useTranslator("home");
  const { id, kind, look, paragraph } = block;
  // Without a list in the record the level is 0, also for a paragraph that only now became an
  // item. The margin below follows from it: level 2 gives 4.5rem, or 3rem with a long mark, which
  // stands inside the line and needs no room before it.
  const level = (paragraph.numbering ?? paragraph.bullet)?.level ?? 0;
  // A numbered heading has a mark without being a list item. It then gets its number inside the
  // line and no margin.
  const hasMark = look.bulleted || itemNumber !== undefined;
  // There is no room for "Clause 1" beside the paper.
  const isMarkLong = String(itemNumber ?? "").length > longestMark;
  function handleKey(event: KeyboardEvent<HTMLElement>) {
    const { key, currentTarget: area } = event;
    // While an input method composes, Enter and Backspace belong to it. Handled here, they would
    // split or join paragraphs in the middle of a word.
    if (event.nativeEvent.isComposing) return;
    if (isTab(event) && !event.shiftKey) {
      // Else what is typed next would go into the next paragraph or table.
      event.preventDefault();
      runEditingCommand("insertText", "\t");
      return;
    }
    // An embedded object is not part of the editable text, so a paragraph that holds one can look
    // blank. It must not count as empty, or Backspace would remove the object with it.
    const isEmpty = isBlank(area) && !paragraph.hasObjects;
    // Enter in a callout and Shift+Enter anywhere are left to the browser, so they stay within the
    // same block.
    if (key === "Enter" && kind === "paragraph" && !event.shiftKey) {
      event.preventDefault();
      // A second Enter ends a list.
      if (isEmpty && look.bulleted) session.setLook(id, { bulleted: false });
      else session.splitAtCaret(id, [[], []]);
    } else if (key === "Backspace" || key === "Delete") {
      // The order matters. An empty paragraph is removed outright; otherwise the key concerns the
      // neighbor only when the caret is at the edge it points to. Within the text, or when the
      // session joins nothing, the return skips preventDefault and the browser deletes as usual.
      if (isEmpty) session.remove(id, key === "Delete" ? "after" : "before");
      else if (!isCaretAt(key === "Delete" ? "end" : "start", area)) return;
      else if (!session.join(id, key === "Delete" ? "after" : "before")) return;
      event.preventDefault();
    }
  }
  function handlePaste(event: ClipboardEvent) {
    event.preventDefault();
    const runs = readPasted(event, session);
    // The lines only decide between inserting and splitting. In a list, two filled lines with an
    // empty one between them count as two, and one filled line with an empty one behind it counts
    // as one, so it is inserted at the caret with all its runs.
    const allLines = linesOf(runs);
    // An empty item would have a number.
    const lines = look.bulleted ? allLines.filter(isFilled) : allLines;
    if (kind !== "paragraph" || lines.length < 2 || holdsNotes(event)) insertRuns(runs);
    else session.splitAtCaret(id, lines);
  }
  return (
    <>
      <EditableArea
        areaId={id}
        aria-label={kind === "callout" ? t("files.office.callout") : t("files.office.paragraph")}
        session={session}
        initialHtml={paragraphToHtml(paragraph)}
        data-mark={hasMark ? markOf(itemNumber) : undefined}
        className={cn(
          headingLooks[look.headingLevel],
          hasMark && "list-item",
          (!look.bulleted || isMarkLong) && "list-inside",
          look.bulleted && (itemNumber === undefined ? "list-disc" : "list-decimal"),
          kind === "callout" && "rounded-2 border bg-sunken px-3 py-2",
        )}
        // The mark of a Hebrew item stands at its right, also before a Latin name.
        dir={hasMark ? (paragraph.isMirrored ? "rtl" : "auto") : undefined}
        style={{
          // A new Arabic text begins at the right, as it will in print.
          textAlign:
            look.alignment === "left" && !paragraph.sourceId && !paragraph.alignment
              ? "start"
              : look.alignment,
          ...(look.bulleted && {
            marginInlineStart: `${(isMarkLong ? level : level + 1) * 1.5}rem`,
          }),
          ...(typeof itemNumber === "number" && { counterSet: `list-item ${itemNumber}` }),
          ...(typeof itemNumber === "string" && {
            listStyleType: JSON.stringify(`${itemNumber}\u2002`),
          }),
        }}
        onKeyDown={handleKey}
        onPaste={handlePaste}
      />
      {paragraph.hasObjects && <ObjectPlaceholder />}
    </>
  );
}

/**
 * Shift is let through, for the callers to decide: a paragraph leaves Shift+Tab to the browser,
 * while a table goes back one cell.
 */
const isTab = ({ key, ctrlKey, altKey }: KeyboardEvent) => key === "Tab" && !ctrlKey && !altKey;

function TableView({ block, session }: BlockProps<TableBlock>) {
  const { t } = useTranslator("home");
  /** As word processors do, so that what is typed replaces the text of the cell. The last is followed by a new row. */
  function selectNextCell(event: KeyboardEvent<HTMLElement>) {
    if (!isTab(event)) return;
    // The cells come in document order, so the next one after the end of a row is the first of the
    // row below.
    const cells = [...event.currentTarget.querySelectorAll<HTMLElement>("[contenteditable]")];
    // This is -1 when no cell has the focus. Tab then goes to the first cell, and Shift+Tab finds
    // none.
    const current = cells.findIndex((cell) => cell === document.activeElement);
    const next = cells[current + (event.shiftKey ? -1 : 1)];
    // Before the first cell the browser keeps the key, so that the focus can leave the table
    // backward. Forward it does not leave: in a table of six cells, Tab in the cell with index 5
    // finds nothing at 6 and asks for a row.
    if (!next && event.shiftKey) return;
    event.preventDefault();
    if (!next) {
      session.addRow(block);
      return;
    }
    // The focus comes first, because focusing an area can set a caret of its own and undo the
    // selection.
    next.focus();
    getSelection()?.selectAllChildren(next);
  }
  // A table from the file keeps its own direction, even when the document runs the other way. A
  // new one has no sourceId and follows the document.
  const { sourceId, isMirrored } = block.table;
  return (
    <table
      dir={(sourceId ? isMirrored : session.isRightToLeft) ? "rtl" : undefined}
      className="my-2 w-full table-fixed text-ui"
      onKeyDown={selectNextCell}
    >
      <tbody>
        {block.table.rows.map(({ cells }, row) => (
          <tr key={row} className="first:bg-select first:font-medium not-first:odd:bg-sunken">
            {cells.map((cell, col) => (
              <td key={col} colSpan={cell.columnSpan} className="border p-1 align-top">
                <EditableArea
                  areaId={cellId(block, row, col)}
                  aria-label={t("files.office.rowColumn", { row: row + 1, column: col + 1 })}
                  session={session}
                  initialHtml={cellToHtml(cell)}
                />
                {cell.children.some(
                  (child) => "paragraph" in child && child.paragraph.hasObjects,
                ) && <ObjectPlaceholder />}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}
