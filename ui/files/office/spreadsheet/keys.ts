import type { KeyboardEvent } from "react";
import type { CellPosition } from "#bridge/shared/office/formula/addresses.ts";
import { userForms } from "#bridge/shared/office/local-forms.ts";
import { shortcutKey } from "#bridge/shared/shortcut-key.ts";
import { clearSelection, copy, cut, paste, toggleStyle } from "./commands.ts";
import { redo, undo } from "../history.ts";
import { rowHeight } from "./grid-layout.ts";
import type { SpreadsheetSession as Session } from "./session.ts";

type Keys = Partial<Record<string, (session: Session, shift: boolean, page: number) => unknown>>;

/** The last row and the last column that hold something. */
function lastFilled({ grid }: Session): CellPosition {
  const widths = grid.map((cells) => cells.findLastIndex(({ text }) => text !== ""));
  return {
    row: widths.findLastIndex((col) => col >= 0),
    col: widths.reduce((most, col) => Math.max(most, col), 0),
  };
}

function showNextSheet(session: Session, by: 1 | -1): void {
  const next = session.workbook.indexOf(session.sheet) + by;
  if (session.workbook[next]) session.set({ activeIndex: next });
  // The grid of the new sheet is there a moment later.
  queueMicrotask(() => session.focusGrid());
}

const shortcuts: Keys = {
  pageup: (session) => showNextSheet(session, -1),
  pagedown: (session) => showNextSheet(session, 1),
  insert: copy,
  home: (session, shift) => session.goTo({ row: 0, col: 0 }, shift),
  end: (session, shift) => session.goTo(lastFilled(session), shift),
  arrowup: (session, shift) => session.jump(-1, 0, shift),
  arrowdown: (session, shift) => session.jump(1, 0, shift),
  arrowleft: (session, shift) => session.jump(0, -1, shift),
  arrowright: (session, shift) => session.jump(0, 1, shift),
  z: (session, shift) => session.travel(shift ? redo : undo),
  y: (session) => session.travel(redo),
  c: copy,
  x: cut,
  v: paste,
  a: (session) => session.select({ row: 0, col: 0 }, session.lastCell),
  f: (session) => session.set({ isFindOpen: true }),
  s: (session) => session.save(),
  b: (session) => session.options.allowFormatting && toggleStyle(session, "bold"),
  i: (session) => session.options.allowFormatting && toggleStyle(session, "italic"),
  u: (session) => session.options.allowFormatting && toggleStyle(session, "underline"),
};

const gridKeys: Keys = {
  ArrowUp: (session, shift) => session.move(-1, 0, shift),
  ArrowDown: (session, shift) => session.move(1, 0, shift),
  ArrowLeft: (session, shift) => session.move(0, -1, shift),
  ArrowRight: (session, shift) => session.move(0, 1, shift),
  // What is typed next would replace a cell out of sight.
  PageUp: (session, shift, page) => session.move(-page, 0, shift),
  PageDown: (session, shift, page) => session.move(page, 0, shift),
  Home: (session, shift) => session.goTo({ ...session.endOf(shift), col: 0 }, shift),
  Tab: (session, shift) => session.moveInRow(shift ? -1 : 1),
  Enter: (session) => session.openCell(),
  F2: (session) => session.openCell(),
  Delete: clearSelection,
  Backspace: clearSelection,
};

/** Without these, Shift and the space bar replace a figure, and Shift and Delete lose it. */
const shiftKeys: Keys = {
  " ": (session) => {
    const { range, lastCell } = session;
    session.select({ row: range.minRow, col: 0 }, { row: range.maxRow, col: lastCell.col });
  },
  Delete: cut,
  Insert: (session) => paste(session),
};

/** Windows reports AltGr, which types "@" or "€" on many keyboards, as Ctrl and Alt. */
const isShortcut = (event: KeyboardEvent) =>
  (event.ctrlKey || event.metaKey) && !event.getModifierState("AltGraph");

export function handleGridKey(session: Session, event: KeyboardEvent): void {
  // React also passes on the keys of the dropdown's menu, which has closed by then.
  const isOfGrid = event.target instanceof Node && event.currentTarget.contains(event.target);
  if (!isOfGrid || session.state.edit || session.state.popup) return;
  const { key, shiftKey } = event;
  // At the grid's edge Tab leaves it; the keyboard has no other way out.
  if (key === "Tab" && session.position.col === (shiftKey ? 0 : session.lastCell.col)) return;
  const action =
    (isShortcut(event) ? shortcuts[shortcutKey(event)] : undefined) ??
    (shiftKey ? shiftKeys[key] : undefined) ??
    gridKeys[key];
  // Any other key types into the cell's field.
  if (!action) return;
  const page = Math.max(1, Math.floor(event.currentTarget.clientHeight / rowHeight) - 1);
  action(session, shiftKey, page);
  event.preventDefault();
  event.stopPropagation();
}

/** In a field beside the grid. */
export function handleSaveKey(session: Session, event: KeyboardEvent): void {
  if (!isShortcut(event) || shortcutKey(event) !== "s") return;
  event.preventDefault();
  void session.save();
}

/**
 * The keypad of many keyboards, as in France and Spain, has a point where the country has a comma before the
 * decimals. Spreadsheet programs type the comma: 12.50 would be a text, which no total counts.
 */
export function handleKeypad(event: KeyboardEvent): void {
  const { decimalSign } = userForms;
  if (event.code !== "NumpadDecimal" || !/^[.,]$/.test(event.key) || event.key === decimalSign)
    return;
  event.preventDefault();
  document.execCommand("insertText", false, decimalSign);
}

/**
 * Who types a column of figures goes to the next with an arrow key, also after Enter has opened an empty cell. In
 * a formula, it moves the caret.
 */
function goesOn({ state: { edit }, cell }: Session, key: string): boolean {
  if (!edit || edit.value.startsWith("=")) return false;
  const isLine = cell.text === "" && !edit.value.includes("\n");
  return edit.isNewText || (isLine && /^Arrow(?:Up|Down)$/.test(key));
}

/** The keys that save or end an edit, in the cell's field and in the formula bar. */
export function handleEditKey(session: Session, event: KeyboardEvent): void {
  const { key, shiftKey } = event;
  handleSaveKey(session, event);
  if (key === "F2") session.editInside();
  const isEnter = key === "Enter" && !shiftKey;
  const isArrow =
    key.startsWith("Arrow") && !shiftKey && !isShortcut(event) && goesOn(session, key);
  const isEnd = isEnter || isArrow || key === "Tab" || key === "Escape";
  if (event.nativeEvent.isComposing || !isEnd) return;
  event.preventDefault();
  event.stopPropagation();
  // So spreadsheet programs begin a line. What follows would replace the next cell.
  if (isEnter && (event.altKey || isShortcut(event))) {
    document.execCommand("insertText", false, "\n");
    return;
  }
  if (key === "Escape") session.cancelEdit();
  else {
    const isInBar = session.state.edit?.field === "bar";
    session.commitEdit();
    if (isArrow) gridKeys[key]?.(session, false, 1);
    else if (isEnter && isInBar) session.move(1, 0);
    else if (isEnter) session.moveToNextRow();
    else session.moveInRow(shiftKey ? -1 : 1);
  }
  session.focusGrid();
  // The grid of another sheet is there a moment later.
  queueMicrotask(() => session.focusGrid());
}
