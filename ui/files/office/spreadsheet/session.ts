import { clamp } from "#bridge/shared/clamp.ts";
import { isMostlySplit, withAccents } from "#bridge/shared/letter-forms.ts";
import { EditSession } from "../edit-session.ts";
import {
  type CellPosition,
  type CellRange,
  rangeBetween,
} from "#bridge/shared/office/formula/addresses.ts";
import {
  type ComputedWorkbook,
  computeWorkbook,
  openWorkbook,
  type ValueGrid,
  type WorkbookValues,
} from "#bridge/shared/office/formula/recalculate.ts";
import {
  constantOf,
  editTextOf,
  formatForUser,
  isFormula,
} from "#bridge/shared/office/formula/cell-values.ts";
import { formulasOfEntry } from "#bridge/shared/office/formula/column-formulas.ts";
import { computeEdited } from "#bridge/shared/office/formula/grow-tables.ts";
import type { SheetMove } from "#bridge/shared/office/formula/moves.ts";
import { withNewFormula } from "#bridge/shared/office/formula/names.ts";
import { moveWorkbook } from "#bridge/shared/office/formula/move-workbook.ts";
import {
  cellAt,
  type Grid,
  gridWidth,
  isFormulaText,
  padWorkbook,
  type PlacedCell,
  placeCells,
  type SheetCell,
  type SheetModel,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";
import { findUncountedText } from "#bridge/shared/office/formula/uncounted-text.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import type { AppFile } from "../../editor/edit-states.ts";
import { followLine } from "../follow-text.ts";
import { commit, type History, type HistoryStep, startHistory } from "../history.ts";
import {
  asRead,
  isTextAmongDates,
  labelsOf,
  textToEdit,
  withFormatAbove,
  withTypedText,
  withYearAbove,
} from "#bridge/shared/office/sheets/typed-cell.ts";
import { localDateFormat } from "#bridge/shared/office/local-forms.ts";
import { followCurrency } from "#bridge/shared/office/sheets/follow-currency.ts";
import { showDecimals } from "#bridge/shared/office/sheets/show-decimals.ts";
import { fromLocalFormula } from "#bridge/shared/office/formula/typed-formula.ts";

interface SpreadsheetOptions {
  /** Whoever looks at another file and comes back gets a new session for the same one. */
  file?: AppFile;
  initialSheets: Workbook;
  allowMultipleSheets: boolean;
  allowFormatting: boolean;
  /** What the kind of file reads in a typed text that is no value to spreadsheet programs. */
  readTyped?: (text: string) => Pick<SheetCell, "text" | "loaded">;
  /** In pixels, by the ids of the sheets. */
  columnWidths?: Record<string, readonly number[]>;
  onSave: (workbook: Workbook, values: WorkbookValues) => Promise<unknown>;
  encode?: (workbook: Workbook, values: WorkbookValues) => Promise<string>;
  /** The sheets hold edits that are not in the file. */
  isEdited?: boolean;
}

/** A Japanese input method may also type the first sign of a formula. */
const readWideFormula = (text: string) =>
  (/^＝./.test(text) ? fromLocalFormula(text.replace("＝", "=")) : undefined) ?? text;

export interface CellEdit {
  /** Another sheet than this may be shown: the user picks a reference for the formula there. */
  sheetId: string;
  position: CellPosition;
  value: string;
  /** The field that has the keyboard focus when the edit begins. */
  field: "cell" | "bar";
  /** The edit began with a typed letter, not in the text of the cell: the arrow keys go on to the next cell. */
  isNewText: boolean;
  /** The last value that a save has put into the cell. */
  taken?: string;
}

/** From where it began to where it was last extended. */
interface Selection {
  anchor: CellPosition;
  focus: CellPosition;
  /** The cell that Enter and Tab have gone on to, while its cells are filled in turn. */
  active?: CellPosition;
  /** The column where Tabs through a row began. */
  rowBegan?: number;
}

const firstCell: CellPosition = { row: 0, col: 0 };

interface SpreadsheetState {
  history: History<Workbook>;
  /** The snapshot that the file holds. */
  saved: Workbook;
  isSaving: boolean;
  activeIndex: number;
  /** By the id of the sheet. */
  selections: Record<string, Selection>;
  edit: CellEdit | null;
  fillTarget: CellRange | null;
  /** By the id of the sheet. Not part of the history, and not saved. */
  columnWidths: Record<string, readonly number[]>;
  popup: "dropdown" | "options" | null;
  isFindOpen: boolean;
}

export const defaultColumnWidth = 100;

/** Formulas change with each row or column that is inserted before them. */
const lineOf = (cells: readonly SheetCell[]): string =>
  cells.map(({ text }) => (isFormulaText(text) ? "=" : text)).join("\t");

const columnsOf = (grid: Grid): SheetCell[][] =>
  (grid[0] ?? []).map((_, col) => grid.map((row) => row[col]!));

/** Where the cells are after somebody else has inserted, deleted or changed rows or columns. */
function followCells(before: Grid, after: Grid, cells: CellPosition[]): CellPosition[] {
  const rows = [before, after].map((grid) => grid.map(lineOf));
  const columns = [before, after].map((grid) => columnsOf(grid).map(lineOf));
  return cells.map(({ row, col }) => ({
    row: followLine(rows[0]!, rows[1]!, row),
    col: followLine(columns[0]!, columns[1]!, col),
  }));
}

/**
 * One gesture fires several events (a blur that commits, then a press that selects), and each sees
 * here what the one before did, without waiting for a render.
 */
export class SpreadsheetSession extends EditSession<SpreadsheetState> {
  readonly options: SpreadsheetOptions;
  /** Takes the keys of the selected cell: an input method needs a text field to type into. */
  cellField: HTMLElement | null = null;
  /** The one above the grid. It stays when another sheet is shown. */
  barField: HTMLTextAreaElement | null = null;
  /** The values of each snapshot, so that an undo also brings back results of the file. */
  readonly #computed = new WeakMap<Workbook, ComputedWorkbook>();
  #lastComputed: ComputedWorkbook;
  #accents: "NFC" | "NFD" | undefined;

  constructor(options: SpreadsheetOptions) {
    const workbook = padWorkbook(options.initialSheets);
    super({
      history: startHistory(workbook),
      saved: options.isEdited ? [] : workbook,
      isSaving: false,
      activeIndex: 0,
      selections: {},
      edit: null,
      fillTarget: null,
      columnWidths: options.columnWidths ?? {},
      popup: null,
      isFindOpen: false,
    });
    this.options = options;
    this.#lastComputed = openWorkbook(workbook);
    this.#computed.set(workbook, this.#lastComputed);
  }

  readonly attachField = (field: HTMLElement | null): void => {
    this.cellField = field;
  };

  readonly attachBar = (field: HTMLTextAreaElement | null): void => {
    this.barField = field;
  };

  focusGrid(): void {
    this.cellField?.focus({ preventScroll: true });
  }

  /** What is typed into a cell counts before it is committed. */
  get isDirty(): boolean {
    const { saved, edit } = this.state;
    const isEdited = edit !== null && edit.value !== (edit.taken ?? textToEdit(this.cell));
    return this.workbook !== saved || isEdited || this.isPickingElsewhere;
  }

  hasFile({ appId, filePath }: Partial<AppFile> = {}): boolean {
    const { file } = this.options;
    return file !== undefined && file.appId === appId && file.filePath === filePath;
  }

  get present(): Workbook {
    return this.workbook;
  }

  async encode(): Promise<string> {
    return (await this.options.encode?.(this.workbook, this.#compute())) ?? "";
  }

  get workbook(): Workbook {
    return this.state.history.present;
  }

  get sheet(): SheetModel {
    const sheet = this.workbook[this.state.activeIndex] ?? this.workbook[0];
    if (!sheet) throw new Error("A workbook needs a sheet");
    return sheet;
  }

  get grid(): Grid {
    return this.sheet.grid;
  }

  get values(): ValueGrid {
    return this.#compute().get(this.sheet.id) ?? [];
  }

  /** Inserts or deletes rows or columns of the shown sheet. */
  moveLines(move: SheetMove, like: number): void {
    this.#compute();
    const index = this.workbook.indexOf(this.sheet);
    const computed = moveWorkbook(this.#lastComputed, index, move, like);
    this.#computed.set(computed.workbook, computed);
    this.commit(computed.workbook);
  }

  #compute(): WorkbookValues {
    const { workbook } = this;
    this.#lastComputed =
      this.#computed.get(workbook) ?? computeWorkbook(workbook, this.#lastComputed);
    this.#computed.set(workbook, this.#lastComputed);
    return this.#lastComputed.values;
  }

  get widths(): number[] {
    const changed = this.state.columnWidths[this.sheet.id];
    return Array.from(
      { length: gridWidth(this.grid) },
      (_, col) => changed?.[col] ?? defaultColumnWidth,
    );
  }

  get lastCell(): CellPosition {
    return { row: this.grid.length - 1, col: gridWidth(this.grid) - 1 };
  }

  get selection(): Selection {
    return this.state.selections[this.sheet.id] ?? { anchor: firstCell, focus: firstCell };
  }

  /** Whether the edited formula is in another sheet than the one that is shown. */
  get isPickingElsewhere(): boolean {
    const { edit } = this.state;
    return edit !== null && edit.sheetId !== this.sheet.id;
  }

  /** The edited cell, else the one that is typed into: where the selection began, as in other spreadsheet programs. */
  get position(): CellPosition {
    const edit = this.isPickingElsewhere ? null : this.state.edit;
    const { active, anchor } = this.selection;
    return edit?.position ?? this.#inGrid(active ?? anchor);
  }

  get cell(): SheetCell {
    return cellAt(this.grid, this.position);
  }

  get range(): CellRange {
    return rangeBetween(this.#inGrid(this.selection.anchor), this.#inGrid(this.selection.focus));
  }

  /** The selected rows, if they are selected as a whole and this is one of them; else the row itself. */
  rowsWith(row: number): number[] {
    const { minRow, maxRow, minCol, maxCol } = this.range;
    const isSelected =
      minCol === 0 && maxCol === this.lastCell.col && row >= minRow && row <= maxRow;
    return isSelected ? Array.from({ length: maxRow - minRow + 1 }, (_, at) => minRow + at) : [row];
  }

  #inGrid({ row, col }: CellPosition): CellPosition {
    const last = this.lastCell;
    return { row: clamp(row, 0, last.row), col: clamp(col, 0, last.col) };
  }

  select(anchor: CellPosition, focus = anchor): void {
    this.#setSelection({ anchor, focus });
  }

  /** The cell in the same row stays the one that is typed into. */
  selectColumn(col: number): void {
    const active = { row: this.position.row, col };
    this.#setSelection({ anchor: { row: 0, col }, focus: { row: this.lastCell.row, col }, active });
  }

  #setSelection(selection: Selection): void {
    this.set({ selections: { ...this.state.selections, [this.sheet.id]: selection } });
  }

  /** Where the next step of the selection begins. */
  endOf(extend: boolean): CellPosition {
    return extend ? this.#inGrid(this.selection.focus) : this.position;
  }

  goTo(cell: CellPosition, extend: boolean): void {
    const at = this.#inGrid(cell);
    this.select(extend ? this.selection.anchor : at, at);
  }

  move(rows: number, cols: number, extend = false): void {
    const { row, col } = this.endOf(extend);
    this.goTo({ row: row + rows, col: col + cols }, extend);
  }

  /** To the last of the filled cells, or over empty ones to the next that is filled. */
  jump(rows: number, cols: number, extend: boolean): void {
    const nextTo = ({ row, col }: CellPosition) =>
      this.#inGrid({ row: row + rows, col: col + cols });
    const isFilled = (at: CellPosition) => cellAt(this.grid, at).text !== "";
    const isAtEdge = (at: CellPosition) => {
      const { row, col } = nextTo(at);
      return row === at.row && col === at.col;
    };
    let at = this.endOf(extend);
    const isInside = isFilled(at) && isFilled(nextTo(at));
    do at = nextTo(at);
    while (!isAtEdge(at) && (isInside ? isFilled(nextTo(at)) : !isFilled(at)));
    this.goTo(at, extend);
  }

  /** As Tab does while a row is filled. */
  moveInRow(cols: number): void {
    if (this.#moveInSelection("row", cols)) return;
    const { rowBegan = this.position.col } = this.selection;
    this.move(0, cols);
    this.#setSelection({ ...this.selection, rowBegan });
  }

  /** After Tabs, to where the first was pressed: the next row is filled from there. */
  moveToNextRow(): void {
    if (this.#moveInSelection("col", 1)) return;
    const { rowBegan = this.position.col } = this.selection;
    this.move(1, rowBegan - this.position.col);
  }

  /** Goes on along the rows or the columns of several selected cells, and never to what stands beside them. */
  #moveInSelection(along: "row" | "col", by: number): boolean {
    const { minRow, maxRow, minCol, maxCol } = this.range;
    const [height, width] = [maxRow - minRow + 1, maxCol - minCol + 1];
    const count = height * width;
    if (count === 1) return false;
    const [row, col] = [this.position.row - minRow, this.position.col - minCol];
    const at = (along === "row" ? row * width + col : col * height + row) + by + count;
    const next =
      along === "row"
        ? { row: Math.floor(at / width) % height, col: at % width }
        : { row: at % height, col: Math.floor(at / height) % width };
    const active = { row: minRow + next.row, col: minCol + next.col };
    this.#setSelection({ ...this.selection, active });
    return true;
  }

  commit(workbook: Workbook, activeIndex = this.state.activeIndex): void {
    // What is padded goes on from the values that are known.
    this.#lastComputed = this.#computed.get(workbook) ?? this.#lastComputed;
    this.set({ history: commit(this.state.history, padWorkbook(workbook)), activeIndex });
  }

  travel(step: HistoryStep): void {
    this.commitEdit();
    this.set({ history: step(this.state.history) });
  }

  updateGrid(
    grid: Grid,
    follow = (edited: Workbook) => edited,
    show = (_before: WorkbookValues, computed: ComputedWorkbook) => computed,
  ): void {
    const active = this.sheet;
    const edited = follow(
      this.workbook.map((sheet) => (sheet === active ? { ...sheet, grid } : sheet)),
    );
    this.#compute();
    const index = this.workbook.indexOf(active);
    const grown = computeEdited(edited, index, active.grid, this.#lastComputed);
    const shown = show(this.#lastComputed.values, grown);
    this.#computed.set(shown.workbook, shown);
    return this.commit(shown.workbook);
  }

  setWidths(widths: readonly number[]): void {
    this.set({ columnWidths: { ...this.state.columnWidths, [this.sheet.id]: widths } });
  }

  setText(position: CellPosition, text: string): void {
    const cell = cellAt(this.grid, position);
    if (textToEdit(cell) === text) return;
    const typed = this.typed(cell, text, position);
    const isFigure = cell.text === "" && !isFormula(typed) && typeof constantOf(typed) === "number";
    const entry = { ...position, cell: typed };
    this.place([entry, ...(isFigure ? this.#formulasOfEntry(position) : [])]);
  }

  /** Whoever clears an amount to type another one has no new entry: what was empty beside the old one stays so. */
  #formulasOfEntry(typed: CellPosition): PlacedCell[] {
    const formulas = formulasOfEntry(this.grid, typed);
    const former = this.state.history.past.at(-1)?.find(({ id }) => id === this.sheet.id);
    if (!former || former.moves !== this.sheet.moves) return formulas;
    const wasEmpty = (at: CellPosition) => cellAt(former.grid, at).text === "";
    return wasEmpty(typed) ? formulas : formulas.filter((formula) => !wasEmpty(formula));
  }

  place(cells: readonly PlacedCell[]): void {
    const { grid } = this;
    const sheet = this.workbook.indexOf(this.sheet);
    this.updateGrid(
      placeCells(grid, cells),
      (edited) => followCurrency(edited, sheet, grid, cells),
      showDecimals,
    );
    const text = findUncountedText(this.workbook, sheet, cells);
    const example = formatForUser("#,##0.00", 1234.5);
    if (text) showWarning(phrase("home:files.office.textNotCounted", { text, example }));
    const day = cells.find((at) => isTextAmongDates(this.grid, at));
    if (day)
      showWarning(
        phrase("home:files.office.textNoDate", {
          text: cellAt(this.grid, day).text,
          example: editTextOf(46_387, localDateFormat),
        }),
      );
  }

  /** With its accents as the file has them, or its totals would leave out a name that looks the same. */
  #inFormOfFile(text: string): string {
    if (/^\p{ASCII}*$/u.test(text)) return text;
    const texts = () => this.workbook.flatMap(({ grid }) => grid.flat().map((cell) => cell.text));
    const form = (this.#accents ??= isMostlySplit(texts().join("")) ? "NFD" : "NFC");
    return isFormulaText(text)
      ? text.replaceAll(/"[^"]*"|'[^']*'/g, (name) => withAccents(name, form))
      : withAccents(text, form);
  }

  /** The cell with a text that was typed, pasted or replaced. */
  typed(cell: SheetCell, written: string, at: CellPosition, grid = this.grid): SheetCell {
    const text = this.#inFormOfFile(written);
    // Only a result needs a format: what is typed into a plain text is shown as it was typed.
    if (!this.options.allowFormatting && !isFormulaText(text)) {
      const whole = asRead(withYearAbove(text, grid, at), grid, at);
      return { ...cell, text: whole, style: undefined, ...this.options.readTyped?.(whole) };
    }
    // An equal formula may have meant other cells before.
    const { plain: _, ...look } = cell;
    const read = isFormulaText(text)
      ? fromLocalFormula(text)
      : readWideFormula(asRead(text, grid, at));
    // What is wrong stays as it was typed, also where the signs of files would make sense of it.
    if (read === undefined) return { ...look, text, plain: { text, formula: "=" } };
    // A formula that is changed keeps its format: "Replace all" would look for thousands of headings.
    const labels = isFormulaText(text) && !isFormulaText(cell.text) ? labelsOf(grid, at) : [];
    const styled = withFormatAbove(look, read, grid, at);
    const typed = withTypedText(styled, read, grid, this.workbook, labels);
    return withNewFormula(typed, this.workbook, this.sheet, at.row);
  }

  /** Begins an edit of the focused cell, or changes the value of the running one. */
  edit(typed?: string, field: CellEdit["field"] = "cell"): void {
    const { position, sheet } = this;
    const begun = { sheetId: sheet.id, position, field, isNewText: typed !== undefined };
    const value = typed ?? this.state.edit?.value ?? textToEdit(this.cell);
    this.set({ edit: { ...begun, ...this.state.edit, value } });
  }

  commitEdit(): void {
    const { edit } = this.state;
    if (!edit) return;
    this.cancelEdit();
    if (edit.value !== edit.taken) this.setText(edit.position, edit.value);
  }

  /** The arrow keys move in the text from now on. */
  editInside(): void {
    const { edit } = this.state;
    if (edit?.isNewText) this.set({ edit: { ...edit, isNewText: false } });
  }

  cancelEdit(): void {
    const { edit } = this.state;
    if (this.isPickingElsewhere)
      this.set({ activeIndex: this.workbook.findIndex(({ id }) => id === edit?.sheetId) });
    this.set({ edit: null });
  }

  /** Opens the dropdown of a cell that has one, else edits its text. */
  openCell(): void {
    if (this.cell.style?.options) this.set({ popup: "dropdown" });
    else this.edit();
  }

  resume(earlier: this): void {
    const { state, workbook: former } = earlier;
    const { isFindOpen, selections, edit } = state;
    const entries = this.workbook.flatMap(({ id, name, grid }) => {
      const sheet = former.find((one) => one.name === name);
      const selection = selections[sheet?.id ?? ""];
      if (!sheet || !selection) return [];
      const [anchor, focus] = followCells(sheet.grid, grid, [selection.anchor, selection.focus]);
      return [[id, { anchor: anchor!, focus: focus! }] as const];
    });
    const activeName = former[state.activeIndex]?.name;
    const activeIndex = this.workbook.findIndex(({ name }) => name === activeName);
    this.set({
      isFindOpen,
      selections: Object.fromEntries(entries),
      activeIndex: Math.max(0, activeIndex),
    });
    if (!edit || earlier.isPickingElsewhere) return;
    const [position] = followCells(earlier.grid, this.grid, [edit.position]);
    const isSameCell = cellAt(this.grid, position!).text === earlier.cell.text;
    if (isSameCell) this.set({ edit: { ...edit, sheetId: this.sheet.id, position: position! } });
  }

  protected async write(): Promise<Phrase> {
    if (this.isPickingElsewhere) this.commitEdit();
    const { edit } = this.state;
    if (edit && edit.value !== edit.taken) {
      this.setText(edit.position, edit.value);
      // The user types on.
      this.set({ edit: { ...edit, taken: edit.value } });
    }
    const { workbook } = this;
    await this.options.onSave(workbook, this.#compute());
    this.set({ saved: workbook });
    return phrase("home:files.office.saved");
  }
}

export type SessionProps = { session: SpreadsheetSession };
