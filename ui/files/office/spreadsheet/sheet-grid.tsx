/*
 * Draws the shown sheet as a scrolling grid, with elements for only those rows and columns that
 * the scroller's visible box reaches. The session owns cells, values, widths and selection; the
 * component keeps just the visible box and the target of the context menu. Scrolling and resizing
 * replace the box, which yields new visible lines, while presses, keys and double clicks go to
 * handlers that work on the session. A changed selection comes back as a cell to bring into view,
 * except where a whole row or column was picked.
 */
import { type MouseEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { cn } from "#ui/kit/cn.ts";
import { ContextMenu } from "#ui/kit/context-menu.tsx";
import {
  type CellPosition,
  columnLetters,
  isInRange,
  rangeBetween,
} from "#bridge/shared/office/formula/addresses.ts";
import { cellAt } from "#bridge/shared/office/formula/sheet.ts";
import { GridCell } from "./grid-cell.tsx";
import {
  type Box,
  boxOf,
  columnEdges,
  roomForText,
  rowHeaderWidth,
  rowHeight,
  scrollToShow,
  visibleLines,
} from "./grid-layout.ts";
import { GridMenu } from "./grid-menu.tsx";
import { GridOverlays } from "./grid-overlays.tsx";
import { handleGridKey } from "./keys.ts";
import { type GridTarget, gridTargetOf, pressColumnEdge, pressGrid } from "./pointer.ts";
import type { SessionProps } from "./session.ts";

const header = "h-full border-r border-b bg-sunken py-1 text-center text-micro text-3";
/**
 * Added to a header as soon as the selection reaches its row or column, even with a single cell.
 */
const selectedHeader = "tint-press text-1";

/**
 * Client sizes leave out the scrollbars, so lines hidden behind them do not count as visible.
 */
const viewOf = (scroller: Element): Box => ({
  left: scroller.scrollLeft,
  top: scroller.scrollTop,
  width: scroller.clientWidth,
  height: scroller.clientHeight,
});

/** Renders only the cells in view. */
export function SheetGrid({ session }: SessionProps) {
  // The session keeps computed values per workbook snapshot, so the renders that scrolling causes
  // do not calculate again. Range and position come clamped to the grid, also when the stored
  // selection lies beyond its last row or column.
  const { grid, values, widths, range, position } = session;
  const scroller = useRef<HTMLDivElement>(null);
  const [view, setView] = useState<Box>({ left: 0, top: 0, width: 0, height: 0 });
  const [menuTarget, setMenuTarget] = useState<GridTarget>({});
  // Left offsets that include the row header, with the full width as the last entry: widths of
  // 100, 100 and 50 end at rowHeaderWidth + 250.
  const edges = columnEdges(widths);
  const { rows, cols } = visibleLines(view, grid.length, edges);
  // The cells of a row are laid out by flex, so the row header's margin must stand in for the
  // columns left out before them. If the first one drawn is column 3 and each is 100 wide, this is
  // 300.
  const skippedWidth = (edges[cols[0] ?? 0] ?? rowHeaderWidth) - rowHeaderWidth;

  // Observing also reports the initial size, which replaces the empty box of the first render;
  // without it nothing would be measured until the first scroll.
  useEffect(() => {
    const element = scroller.current;
    if (!element) return undefined;
    const observer = new ResizeObserver(() => setView(viewOf(element)));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const { active, focus: end } = session.selection;
  // The cell that Enter or Tab has reached inside a range goes first; otherwise the end that
  // moves, so that extending a selection follows that end and not the anchor.
  const shown = active ?? end;
  const lastRow = useRef(shown.row);
  const showFocus = useEffectEvent((focus: CellPosition) => {
    // Selecting whole rows or columns should not throw the view to one of their ends, or back to the cell in use.
    const isColumn = range.maxRow - range.minRow === grid.length - 1;
    const isRow = range.maxCol - range.minCol === widths.length - 1;
    // Picking a column sets an active cell in the row already in use, so an unchanged row means a
    // press on the header. Once Enter goes from row 4 to row 5 of that column, the rows differ and
    // the view follows.
    const isPressed = active
      ? isColumn && range.minCol === range.maxCol && focus.row === lastRow.current
      : isColumn || isRow;
    // Stored even when no scrolling follows, as the next selection is compared with this row.
    lastRow.current = focus.row;
    if (scroller.current && !isPressed)
      scrollToShow(scroller.current, boxOf(rangeBetween(focus, focus), edges));
  });
  // Depends on the position object alone: scrolling by hand or resizing a column renders again but
  // must not pull the view back to the selection.
  useEffect(() => showFocus(shown), [shown]);

  function openCell(event: MouseEvent) {
    // A header gives no full pair of row and column, so it matches no position and opens nothing.
    const { row, col } = gridTargetOf(event);
    if (row === position.row && col === position.col) session.openCell();
  }

  return (
    <ContextMenu menu={<GridMenu session={session} target={menuTarget} />}>
      <div
        ref={scroller}
        tabIndex={-1}
        className="isolate min-h-thumb-md flex-1 overflow-auto text-small outline-none select-none"
        onFocus={({ target }) => target === scroller.current && session.focusGrid()}
        onScroll={({ currentTarget }) => setView(viewOf(currentTarget))}
        onKeyDown={(event) => handleGridKey(session, event)}
        onMouseDown={(event) => pressGrid(session, event)}
        onClick={(event) =>
          event.target instanceof Element && event.target.matches("[data-pill]") && openCell(event)
        }
        onDoubleClick={openCell}
        onContextMenu={(event) => setMenuTarget(gridTargetOf(event))}
      >
        <div
          className="relative"
          style={{ width: edges.at(-1), height: (grid.length + 1) * rowHeight }}
        >
          <div
            role="grid"
            aria-label={session.sheet.name}
            aria-rowcount={grid.length + 1}
            aria-colcount={widths.length}
            className="contents"
          >
            <div role="row" className="sticky top-0 z-20" style={{ height: rowHeight }}>
              <div className={cn(header, "sticky left-0 z-10")} style={{ width: rowHeaderWidth }} />
              {cols.map((col) => (
                <div
                  key={col}
                  role="columnheader"
                  data-col={col}
                  className={cn(
                    header,
                    "absolute top-0",
                    col >= range.minCol && col <= range.maxCol && selectedHeader,
                  )}
                  style={{ left: edges[col], width: widths[col] }}
                >
                  {columnLetters(col)}
                  <div
                    className="absolute inset-y-0 right-0 w-1 cursor-col-resize hover:bg-accent"
                    onMouseDown={(event) => pressColumnEdge(session, col, event)}
                  />
                </div>
              ))}
            </div>
            {rows.map((row) => (
              <div
                key={row}
                role="row"
                aria-rowindex={row + 2}
                className="absolute flex w-full"
                style={{ top: (row + 1) * rowHeight, height: rowHeight }}
              >
                <div
                  role="rowheader"
                  data-row={row}
                  className={cn(
                    header,
                    "sticky left-0 z-10",
                    row >= range.minRow && row <= range.maxRow && selectedHeader,
                  )}
                  style={{ width: rowHeaderWidth, marginRight: skippedWidth }}
                >
                  {row + 1}
                </div>
                {cols.map((col) => (
                  <GridCell
                    key={col}
                    row={row}
                    col={col}
                    width={widths[col] ?? 0}
                    room={roomForText(grid[row] ?? [], values[row]?.[col], col, widths)}
                    cell={cellAt(grid, { row, col })}
                    value={values[row]?.[col] ?? ""}
                    isSelected={isInRange(range, { row, col })}
                  />
                ))}
              </div>
            ))}
          </div>
          <GridOverlays session={session} edges={edges} />
        </div>
      </div>
    </ContextMenu>
  );
}
