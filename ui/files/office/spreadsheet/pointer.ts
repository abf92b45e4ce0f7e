import type { MouseEvent as ReactMouseEvent } from "react";
import {
  type CellPosition,
  isInRange,
  rangeLabel,
} from "#bridge/shared/office/formula/addresses.ts";
import { sheetPrefix } from "#bridge/shared/office/formula/references.ts";
import { withPlainMarks } from "#bridge/shared/office/typed-number.ts";
import { extendFillRange } from "./fill.ts";
import { finishFill } from "./commands.ts";
import type { SpreadsheetSession as Session } from "./session.ts";

const minColumnWidth = 44;

/** A cell has both numbers, a header one of them. */
export type GridTarget = Partial<CellPosition>;

export function gridTargetOf({ target }: { target: EventTarget | null }): GridTarget {
  const element =
    target instanceof Element ? target.closest<HTMLElement>("[data-row],[data-col]") : null;
  const { row, col } = element?.dataset ?? {};
  return { row: row ? Number(row) : undefined, col: col ? Number(col) : undefined };
}

/** Follows the pointer until its button is released, anywhere in the window. */
function drag(onMove: (event: MouseEvent) => void, onEnd?: () => void): void {
  const end = () => {
    window.removeEventListener("mousemove", onMove);
    onEnd?.();
  };
  window.addEventListener("mousemove", onMove);
  window.addEventListener("mouseup", end, { once: true });
}

function dragOverCells(onCell: (position: CellPosition) => void, onEnd?: () => void): void {
  drag((event) => {
    const { row, col } = gridTargetOf(event);
    if (row !== undefined && col !== undefined) onCell({ row, col });
  }, onEnd);
}

let lastPick: { value: string; start: number; end: number; from: CellPosition } | undefined;

interface ReferencePicker {
  /** Where the reference begins that a press with Shift extends. */
  from: CellPosition | undefined;
  put: (reference: string, from: CellPosition) => void;
}

/**
 * Puts references at the caret of the formula that is being edited, each in place of the one before. After
 * "=A1*2" there is no place for one: a press on a cell ends the edit.
 */
function referencePicker(): ReferencePicker | undefined {
  const field = document.activeElement;
  if (!(field instanceof HTMLTextAreaElement)) return undefined;
  const { value, selectionStart: caret } = field;
  const last = lastPick?.value === value && lastPick.end === caret ? lastPick : undefined;
  const start = last?.start ?? caret;
  const before = withPlainMarks(value.slice(0, start).normalize("NFKC"));
  if (!/^=(?:.*[-+*/^&=<>(,;:!])?\s*$/s.test(before)) return undefined;
  const put = (reference: string, from: CellPosition) => {
    field.setSelectionRange(start, field.selectionEnd);
    document.execCommand("insertText", false, reference);
    lastPick = { value: field.value, start, end: field.selectionEnd, from };
  };
  return { from: last?.from, put };
}

/** Whether a formula goes on while another sheet is shown, so that a reference can be picked there. */
export function keepPicking({ state, barField }: Session): boolean {
  const field = document.activeElement;
  if (!state.edit || !(field instanceof HTMLTextAreaElement) || !referencePicker()) return false;
  // The field in the cell goes with its grid.
  const { selectionStart } = field;
  barField?.focus();
  barField?.setSelectionRange(selectionStart, selectionStart);
  return true;
}

/** Selects, or puts a reference into the formula that is being edited. */
export function pressGrid(session: Session, event: ReactMouseEvent): void {
  const { row, col } = gridTargetOf(event);
  if (row === undefined && col === undefined) return;
  // The focus stays in the edit field, or is moved below.
  event.preventDefault();
  const isCell = row !== undefined && col !== undefined;
  const first = { row: row ?? 0, col: col ?? 0 };
  const last = { row: row ?? session.lastCell.row, col: col ?? session.lastCell.col };

  const picker = event.button === 0 && session.state.edit ? referencePicker() : undefined;
  const { isPickingElsewhere, sheet } = session;
  if (picker) {
    const prefix = isPickingElsewhere ? sheetPrefix(sheet.name) : "";
    const from = (event.shiftKey && picker.from) || first;
    const pick = (to: CellPosition) => picker.put(prefix + rangeLabel(from, to), from);
    pick(last);
    if (isCell) dragOverCells(pick);
    return;
  }

  session.commitEdit();
  session.focusGrid();
  // The sheet of the formula is shown again, and the press was meant for this one.
  if (isPickingElsewhere) return;
  // The menu of a column sorts the list around the selected cell, so its row is kept.
  if (event.button === 2 && row === undefined && col !== undefined) {
    if (col !== session.position.col) session.selectColumn(col);
    return;
  }
  // So is a selection of several rows, which the menu is for.
  if (event.button === 2 && row !== undefined && !isCell && session.rowsWith(row).length > 1)
    return;
  const { anchor: began } = session.selection;
  if (!isCell) {
    const from = { row: row === undefined ? 0 : began.row, col: col === undefined ? 0 : began.col };
    session.select(event.shiftKey ? from : first, last);
  } else if (event.button === 0) {
    const anchor = event.shiftKey ? began : first;
    session.select(anchor, first);
    dragOverCells((to) => session.select(anchor, to));
  } else if (!isInRange(session.range, first)) session.select(first);
}

export function pressFillHandle(session: Session, event: ReactMouseEvent): void {
  event.preventDefault();
  const source = session.range;
  dragOverCells(
    (to) => session.set({ fillTarget: extendFillRange(source, to) }),
    () => finishFill(session),
  );
}

export function pressColumnEdge(session: Session, col: number, event: ReactMouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
  const { widths } = session;
  const left = event.clientX - (widths[col] ?? 0);
  drag(({ clientX }) =>
    session.setWidths(widths.with(col, Math.max(minColumnWidth, clientX - left))),
  );
}
