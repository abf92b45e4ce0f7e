/*
 * Draws one cell of the grid from its stored content and its calculated value. The value decides
 * the text, the default alignment and whether a fault is reported; the style decides the rest.
 * Cells with dropdown options show their text as a coloured pill, and other texts may run on over
 * empty neighbours when room is given.
 */
import { memo } from "react";
import { cn } from "#ui/kit/cn.ts";
import { type Hue, hueColor } from "#ui/kit/hue.ts";
import { contrastTextColor } from "../color.ts";
import { isFormula, shownText } from "#bridge/shared/office/formula/cell-values.ts";
import type { SheetCell } from "#bridge/shared/office/formula/sheet.ts";
import {
  FormulaError,
  type FormulaValue,
  uncalculated,
} from "#bridge/shared/office/formula/values.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

const optionHues: Hue[] = ["sky", "emerald", "amber", "violet", "red"];

/**
 * The colours repeat after the fifth option: index 5 is sky again, like index 0. A text that is
 * not among the options has index -1, which is raised to 0 and gives sky too.
 */
export const optionColor = (index: number): string =>
  hueColor(optionHues[Math.max(0, index) % optionHues.length] ?? "sky");

interface GridCellProps {
  row: number;
  col: number;
  width: number;
  /** How wide a text may be that goes on over the empty cells beside it. */
  room: number | undefined;
  cell: SheetCell;
  value: FormulaValue;
  isSelected: boolean;
}

/** Why a formula shows no figure. */
function faultOf(cell: SheetCell, value: FormulaValue): string | undefined {
  // Compared by identity, as uncalculated is one shared marker and not a text.
  if (value === uncalculated)
    return String(phrase("home:files.office.notCalculatedHereSpreadsheet"));
  if (value instanceof FormulaError) return value.message;
  // A formula with a mistake has its own typed text as its value, as "=ROUND(4,6)" has under
  // German settings. The isFormula check is needed because a plain text equals its value as well.
  return value === cell.text && isFormula(cell)
    ? String(phrase("home:files.office.formulaMistakeSoKept"))
    : undefined;
}

/**
 * With memo, a cell is drawn again only when one of its props is a different value or object. Code
 * that changes a cell must therefore pass a new cell object, and unchanged cells should keep
 * theirs.
 */
export const GridCell = memo(function GridCell(props: GridCellProps) {
  const { row, col, width, room, cell, isSelected } = props;
  // An explicit align wins; otherwise numbers go right and everything else left, as do all cells
  // with options. On a fault the inline colour is left out, because it would override the class
  // for danger.
  const { bold, italic, underline, strike, align, color, options } = cell.style ?? {};
  const fault = faultOf(cell, props.value);
  const fill = cell.style?.fill;
  const shown =
    props.value === uncalculated
      ? String(phrase("chat:transcript.cards.notCalculated"))
      : shownText(cell, props.value);
  return (
    <div
      role="gridcell"
      aria-colindex={col + 1}
      aria-selected={isSelected}
      data-row={row}
      data-col={col}
      title={fault}
      className={cn(
        // Neither positioned nor `overflow: hidden`: each would give every cell a layer to paint.
        "shrink-0 cursor-cell text-ellipsis whitespace-nowrap border-r border-b px-1.5 py-1 aria-selected:tint-accent [unicode-bidi:plaintext]",
        room === undefined && "overflow-clip",
        bold && "font-semibold",
        italic && "italic",
        underline && "underline",
        strike && "line-through",
        fault && "text-danger",
      )}
      style={{
        width,
        textAlign: align ?? (typeof props.value !== "number" || options ? "left" : "right"),
        backgroundColor: fill,
        color: fault ? undefined : contrastTextColor(color, fill),
      }}
    >
      {options && <OptionPill text={shown} index={options.indexOf(cell.text)} />}
      {!options && room === undefined && shown}
      {!options && room !== undefined && (
        // No wider than its text: a click beside it is meant for the next cell.
        <span
          className={cn("block w-max overflow-clip text-ellipsis", align === "center" && "mx-auto")}
          style={{ maxWidth: room }}
        >
          {shown}
        </span>
      )}
    </div>
  );
});

/**
 * The index comes from the stored text of the cell, while the text is the formatted one, so the
 * two may differ. An empty text shows the prompt to select, without the option colour.
 */
function OptionPill({ text, index }: { text: string; index: number }) {
  const { t } = useTranslator("home");
  const color = optionColor(index);
  const look = {
    color,
    backgroundColor: `color-mix(in oklch, ${color} 20%, var(--color-paper))`,
    borderColor: `color-mix(in oklch, ${color} 45%, var(--color-line))`,
  };
  return (
    <span
      data-pill
      className="cursor-pointer rounded-full border px-2 text-micro text-3"
      style={text === "" ? undefined : look}
    >
      {text || t("files.office.select")}
    </span>
  );
}
