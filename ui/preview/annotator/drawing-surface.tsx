/*
 * Turns pointer input over the screenshot into marks and draws them as SVG in the screenshot's own
 * pixels. Pressing starts a drag that holds a working copy of a mark, moving changes that copy,
 * and releasing commits it if it is new or was moved. Text takes another path: a click opens an
 * input on the surface, and leaving the input commits what it holds. The list of marks belongs to
 * the parent, and the surface keeps only the drag and the place of the open input.
 */
import { type KeyboardEvent, type PointerEvent, useState } from "react";
import { cn } from "#ui/kit/cn.ts";
import { ownKeys } from "#ui/kit/own-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import {
  fitText,
  inOwnDirection,
  lineWidth,
  type Mark,
  type Point,
  textFont,
  textLineHeight,
} from "./marks.ts";

export type Tool = "select" | "draw" | "text";

const cursors = { select: "cursor-default", draw: "cursor-crosshair", text: "cursor-text" };

interface DrawingSurfaceProps {
  /** The size of the screenshot below it. */
  size: { width: number; height: number };
  marks: readonly Mark[];
  tool: Tool;
  color: string;
  selectedId: string | null;
  onSelect(id: string | null): void;
  /** A mark was added or moved. */
  onCommit(mark: Mark): void;
}

/** Covers the screenshot, shows its marks and turns the pointer's moves into new ones. */
export function DrawingSurface(props: DrawingSurfaceProps) {
  const { t } = useTranslator("home");
  const { size, marks, tool, color, selectedId, onSelect, onCommit } = props;
  /** The mark under the pressed pointer, and where the pointer holds it. */
  const [drag, setDrag] = useState<{ mark: Mark; grip: Point } | null>(null);
  // Null while no input is open. Clicks inside the input bubble up to the svg, which ignores them
  // as long as this is set.
  const [textAt, setTextAt] = useState<Point | null>(null);

  const onPointerDown = (event: PointerEvent<SVGSVGElement>) => {
    if (tool === "text") return;
    const at = pointOf(event);
    const id = event.target instanceof SVGElement ? event.target.dataset.mark : undefined;
    // A new line starts with a segment of no length, which its round caps show as a dot, so a
    // press without a move still leaves a mark.
    const mark: Mark | undefined =
      tool === "draw"
        ? { kind: "line", id: crypto.randomUUID(), color, at, path: "M0 0L0 0" }
        : marks.find((one) => one.id === id);
    // Drawing, or pressing on an empty spot, clears the selection.
    onSelect(tool === "select" && mark ? mark.id : null);
    if (!mark) return;
    // Keeps the moves and the release coming to the svg when the pointer leaves it; a drag would
    // otherwise hang.
    event.currentTarget.setPointerCapture(event.pointerId);
    setDrag({ mark, grip: minus(at, mark.at) });
  };
  const onPointerMove = (event: PointerEvent<SVGSVGElement>) => {
    // Read before the state update, because React may run the updater after the handler, when
    // `currentTarget` is no longer set.
    const point = pointOf(event);
    setDrag((held) => {
      if (!held) return null;
      const { mark, grip } = held;
      // Subtracting the grip stops the mark from jumping to the pointer. A mark at (100, 50)
      // pressed at (110, 55) has the grip (10, 5), and a pointer at (150, 75) puts it at (140,
      // 70). The test for text also tells the compiler that a path exists below.
      if (tool === "select" || mark.kind === "text")
        return { grip, mark: { ...mark, at: minus(point, grip) } };
      // Path points are relative to the start: for a line begun at (100, 50), a pointer at (103,
      // 58) appends "L3 8".
      const { x, y } = minus(point, mark.at);
      return { grip, mark: { ...mark, path: `${mark.path}L${x} ${y}` } };
    });
  };
  const onPointerUp = () => {
    // Compares by identity: a mark that was pressed but not moved is still the object from the
    // list, so merely selecting it adds no step to the history.
    if (drag && !marks.includes(drag.mark)) onCommit(drag.mark);
    setDrag(null);
  };
  const commitText = (at: Point, text: string) => {
    if (text.trim())
      onCommit({ kind: "text", id: crypto.randomUUID(), color, ...fitText(text, at, size) });
    setTextAt(null);
  };

  // The dragged copy replaces its stored version and is drawn last, the same place it gets when
  // committed.
  const shown = drag ? [...marks.filter(({ id }) => id !== drag.mark.id), drag.mark] : marks;
  return (
    <svg
      data-testid="annotation-surface"
      viewBox={`0 0 ${size.width} ${size.height}`}
      className={cn("absolute inset-0 size-full touch-none select-none", cursors[tool])}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerUp}
      onClick={(event) => tool === "text" && !textAt && setTextAt(pointOf(event))}
    >
      {shown.map((mark) => (
        <MarkShape key={mark.id} mark={mark} isSelected={mark.id === selectedId} />
      ))}
      {textAt && (
        // Higher than its line, or it cuts the marks above Thai letters.
        <foreignObject x={textAt.x} y={textAt.y - 28} width={size.width - textAt.x} height={44}>
          <input
            autoFocus
            aria-label={t("preview.annotator.annotationText")}
            style={{ font: textFont, color }}
            // The text begins where the pointer was, in every script.
            dir="auto"
            className="size-full text-left outline-none"
            onBlur={({ target }) => commitText(textAt, target.value)}
            onKeyDown={ownKeys(({ key, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
              // Both keys finish through the blur handler. Escape empties the input first, so
              // `commitText` finds only blank text and adds no mark.
              if (key === "Escape") currentTarget.value = "";
              if (key === "Enter" || key === "Escape") currentTarget.blur();
            })}
          />
        </foreignObject>
      )}
    </svg>
  );
}

function MarkShape({ mark, isSelected }: { mark: Mark; isSelected: boolean }) {
  // The position sits in the transform, so moving a mark leaves its path or lines alone.
  // `data-mark` is what a press reads to find the mark, and the bounding box as target makes a
  // thin line easy to catch.
  const common = {
    "data-mark": mark.id,
    transform: `translate(${mark.at.x} ${mark.at.y})`,
    className: cn("[pointer-events:bounding-box]", isSelected && "outline-2 outline-accent"),
  };
  return mark.kind === "line" ? (
    <path
      {...common}
      d={mark.path}
      fill="none"
      stroke={mark.color}
      strokeWidth={lineWidth}
      strokeLinecap="round"
      strokeLinejoin="round"
    />
  ) : (
    <text {...common} fill={mark.color} style={{ font: textFont }}>
      {mark.lines.map((line, row) => (
        <tspan key={row} x={0} y={row * textLineHeight}>
          {inOwnDirection(line)}
        </tspan>
      ))}
    </text>
  );
}

/** The screenshot may be shown smaller than it is. */
function pointOf(event: { currentTarget: SVGSVGElement; clientX: number; clientY: number }): Point {
  // Maps window coordinates to the view box, undoing scale and scrolling. On a screenshot shown at
  // half size, 50 pixels from the edge become 100.
  const toPicture = event.currentTarget.getScreenCTM()?.inverse();
  const { x, y } = new DOMPoint(event.clientX, event.clientY).matrixTransform(toPicture);
  return { x: Math.round(x), y: Math.round(y) };
}

const minus = (a: Point, b: Point): Point => ({ x: a.x - b.x, y: a.y - b.y });
