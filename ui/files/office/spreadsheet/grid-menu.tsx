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
import * as commands from "./commands.ts";
import type { GridTarget } from "./pointer.ts";
import type { SessionProps, SpreadsheetSession } from "./session.ts";

type Entry = [label: string, icon: LucideIcon, run: () => unknown];

function entriesFor(session: SpreadsheetSession, { row, col }: GridTarget): Entry[] {
  if (row !== undefined && col === undefined)
    return [
      ["Insert row above", ArrowUpToLine, () => commands.insertRow(session, row, row)],
      ["Insert row below", ArrowDownToLine, () => commands.insertRow(session, row + 1, row)],
      ["Delete row", Trash2, () => commands.deleteRow(session, row)],
    ];
  if (col !== undefined && row === undefined)
    return [
      ["Sort A → Z", ArrowDownAZ, () => commands.sortByColumn(session, col, 1)],
      ["Sort Z → A", ArrowDownZA, () => commands.sortByColumn(session, col, -1)],
      ["Insert column left", ArrowLeftToLine, () => commands.insertColumn(session, col, col)],
      ["Insert column right", ArrowRightToLine, () => commands.insertColumn(session, col + 1, col)],
      ["Delete column", Trash2, () => commands.deleteColumn(session, col)],
    ];
  const entries: Entry[] = [
    ["Copy", Copy, () => commands.copy(session)],
    ["Cut", Scissors, () => commands.cut(session)],
    ["Paste", ClipboardPaste, () => commands.paste(session)],
    ["Clear contents", Eraser, () => commands.clearSelection(session)],
  ];
  if (session.options.allowFormatting)
    entries.push(["Dropdown list options…", ListChecks, () => session.set({ popup: "options" })]);
  return entries;
}

/** The context menu of a cell, a row or a column. */
export function GridMenu({ session, target }: SessionProps & { target: GridTarget }) {
  return entriesFor(session, target).map(([label, Icon, run]) => (
    <MenuItem key={label} icon={<Icon />} danger={Icon === Trash2} onClick={() => void run()}>
      {label}
    </MenuItem>
  ));
}
