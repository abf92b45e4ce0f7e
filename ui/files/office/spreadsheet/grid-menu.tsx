/*
 * Builds the context menu of the grid from the place that was clicked. A target with only a row
 * gets the row commands, one with only a column the sorting and column commands, and any other the
 * clipboard and clearing commands. Each entry carries the command to run, so the component only
 * draws the list and calls it.
 */
import {
  ArrowDownAZ,
  ArrowDownToLine,
  ArrowDownZA,
  ArrowLeftToLine,
  ArrowRightToLine,
  ArrowUpToLine,
  ClipboardPaste,
  Copy,
  Eraser,
  ListChecks,
  type LucideIcon,
  Scissors,
  Trash2,
} from "lucide-react";
import { MenuItem } from "#ui/kit/menu.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import * as commands from "./commands.ts";
import type { GridTarget } from "./pointer.ts";
import type { SessionProps, SpreadsheetSession } from "./session.ts";

/**
 * The result of run is ignored, so a command may be asynchronous without the menu waiting for it.
 */
type Entry = [label: Phrase, icon: LucideIcon, run: () => unknown];

/**
 * Inserting takes the new position and then the clicked line: for row 4 that is 4, 4 above and 5,
 * 4 below. Columns work the same way to the left and right.
 */
function entriesFor(session: SpreadsheetSession, { row, col }: GridTarget): Entry[] {
  // Compared with undefined because row 0 and column 0 are valid targets that a truth test would
  // miss.
  if (row !== undefined && col === undefined)
    return [
      [
        phrase("home:files.office.insertRowAbove"),
        ArrowUpToLine,
        () => commands.insertRow(session, row, row),
      ],
      [
        phrase("home:files.office.insertRowBelow"),
        ArrowDownToLine,
        () => commands.insertRow(session, row + 1, row),
      ],
      [phrase("home:files.office.deleteRow"), Trash2, () => commands.deleteRow(session, row)],
    ];
  if (col !== undefined && row === undefined)
    return [
      [
        phrase("home:files.office.sortZ"),
        ArrowDownAZ,
        () => commands.sortByColumn(session, col, 1),
      ],
      [
        phrase("home:files.office.sortZ2"),
        ArrowDownZA,
        () => commands.sortByColumn(session, col, -1),
      ],
      [
        phrase("home:files.office.insertColumnLeft"),
        ArrowLeftToLine,
        () => commands.insertColumn(session, col, col),
      ],
      [
        phrase("home:files.office.insertColumnRight"),
        ArrowRightToLine,
        () => commands.insertColumn(session, col + 1, col),
      ],
      [phrase("home:files.office.deleteColumn"), Trash2, () => commands.deleteColumn(session, col)],
    ];
  // These commands get no row or column and work from the session alone, unlike those above.
  const entries: Entry[] = [
    [phrase("home:files.office.copy"), Copy, () => commands.copy(session)],
    [phrase("home:files.office.cut"), Scissors, () => commands.cut(session)],
    [phrase("home:files.office.paste"), ClipboardPaste, () => commands.paste(session)],
    [phrase("home:files.office.clearContents"), Eraser, () => commands.clearSelection(session)],
  ];
  // Only sets the state that opens the options popover in the format controls; the list itself is
  // edited there.
  if (session.options.allowFormatting)
    entries.push([
      phrase("home:files.office.dropdownListOptions"),
      ListChecks,
      () => session.set({ popup: "options" }),
    ]);
  return entries;
}

/** The context menu of a cell, a row or a column. */
export function GridMenu({ session, target }: SessionProps & { target: GridTarget }) {
  const { t } = useTranslator();
  // The label key serves as the React key, so no two entries of one menu may share a label. The
  // bin icon is what marks an entry as dangerous: another entry with Trash2 would get that look
  // too.
  return entriesFor(session, target).map(([label, Icon, run]) => (
    <MenuItem key={label.key} icon={<Icon />} danger={Icon === Trash2} onClick={() => void run()}>
      {t(label)}
    </MenuItem>
  ));
}
