import { memo } from "react";
import { cn } from "#ui/kit/cn.ts";
import { type Hue, hueColor } from "#ui/kit/hue.ts";
import { contrastTextColor } from "../color.ts";
import { formatCellNumber } from "../formula/number-formats.ts";
import { isFormulaText, type SheetCell } from "../formula/sheet.ts";
import { type FormulaValue, isErrorText, numericValue, valueToText } from "../formula/values.ts";

const optionHues: Hue[] = ["sky", "emerald", "amber", "violet", "red"];

export const optionColor = (index: number): string =>
  hueColor(optionHues[Math.max(0, index) % optionHues.length] ?? "sky");

interface GridCellProps {
  row: number;
  col: number;
  width: number;
  cell: SheetCell;
  value: FormulaValue;
  isSelected: boolean;
}

export const GridCell = memo(function GridCell(props: GridCellProps) {
  const { row, col, width, cell, isSelected } = props;
  const { bold, italic, underline, align, color, numberFormat, options } = cell.style ?? {};
  const text = valueToText(props.value);
  const isError = isFormulaText(cell.text) && isErrorText(text);
  const fill = isSelected ? undefined : cell.style?.fill;
  const shown = formatCellNumber(text, numberFormat);
  return (
    <div
      role="gridcell"
      aria-colindex={col + 1}
      aria-selected={isSelected}
      data-row={row}
      data-col={col}
      title={isError ? text : undefined}
      className={cn(
        // Neither positioned nor `overflow: hidden`: each would give every cell a layer to paint.
        "shrink-0 cursor-cell overflow-clip text-ellipsis whitespace-nowrap border-r border-b px-1.5 py-1 aria-selected:bg-accent-wash",
        bold && "font-semibold",
        italic && "italic",
        underline && "underline",
        isError && "text-danger",
      )}
      style={{
        width,
        textAlign: align ?? (numericValue(props.value) === undefined || options ? "left" : "right"),
        backgroundColor: fill,
        color: isError ? undefined : contrastTextColor(color, fill),
      }}
    >
      {options ? <OptionPill text={shown} index={options.indexOf(text)} /> : shown}
    </div>
  );
});

function OptionPill({ text, index }: { text: string; index: number }) {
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
      {text || "Select…"}
    </span>
  );
}
