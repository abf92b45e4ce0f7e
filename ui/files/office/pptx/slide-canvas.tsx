/*
 * Draws a slide as plain HTML on a canvas of fixed width and scales the result as a whole, so text
 * wraps alike in a thumbnail and on the stage. Elements are painted in the order of the slide's
 * children, later ones on top. For each shape or table the canvas first finds the colour behind it
 * and hands that down, so that text colours can be chosen to stay readable.
 */
import { type CSSProperties, memo } from "react";
import type {
  Frame,
  Shape,
  Slide,
  SlideTable,
  TextParagraph,
} from "#bridge/shared/office/presentation-tree.ts";
import { cn } from "#ui/kit/cn.ts";
import { colorToHex } from "#bridge/shared/office/colors.ts";
import { darkText, lightText, readableTextColor } from "../color.ts";

/** In EMU. */
export type SlideExtent = { width: number; height: number };

/** Every slide is laid out at this width in pixels, and then scaled. */
export const canvasWidth = 960;
/**
 * A slide of 12192000 by 6858000 gives 540, one of 9144000 by 6858000 gives 720.
 */
export const canvasHeight = ({ width, height }: SlideExtent) =>
  Math.round((canvasWidth * height) / width);

/**
 * Keys are in lower case, as the lookup lowers the value first. An unknown value finds nothing,
 * and the text keeps the canvas's left alignment.
 */
const alignments: Partial<Record<string, CSSProperties["textAlign"]>> = {
  center: "center",
  ctr: "center",
  right: "right",
  r: "right",
  justify: "justify",
  just: "justify",
};

const cornerRadii: Partial<Record<string, string>> = {
  roundRect: "10px",
  roundRectangle: "10px",
  ellipse: "50%",
};

/**
 * Turns EMU into canvas pixels: on a slide 12192000 wide, an x of 6096000 becomes 480. The
 * vertical factor uses the rounded canvas height, so a full-height element ends exactly at the
 * edge.
 */
function place({ x, y, width, height }: Frame, size: SlideExtent): CSSProperties {
  const [across, down] = [canvasWidth / size.width, canvasHeight(size) / size.height];
  return {
    position: "absolute",
    left: x * across,
    top: y * down,
    width: width * across,
    height: height * down,
  };
}

type SlideProps = { slide: Slide; size: SlideExtent };

/**
 * A CSS scale does not change the room an element takes, so the outer box is given the scaled size
 * itself. The scale is kept from the memoised canvas, which therefore need not render again on
 * zooming while slide and size are the same objects.
 */
export function ScaledSlide({ scale, ...props }: SlideProps & { scale: number }) {
  return (
    <div
      className="shrink-0 overflow-hidden ring ring-line-2 transition-[width,height] duration-75"
      style={{ width: canvasWidth * scale, height: canvasHeight(props.size) * scale }}
    >
      <div className="origin-top-left" style={{ scale }}>
        <SlideCanvas {...props} />
      </div>
    </div>
  );
}

/** Shows shapes, texts and tables; pictures and charts are left out. */
const SlideCanvas = memo(function SlideCanvas({ slide, size }: SlideProps) {
  const background = colorToHex(slide.background?.fill.color) ?? "#FFFFFF";
  return (
    <div
      className="relative overflow-hidden text-left"
      style={{ width: canvasWidth, height: canvasHeight(size), background }}
    >
      {slide.children.map((element, index) => {
        // Only earlier siblings can lie behind an element. If none of them counts, the slide's own
        // background does.
        const on = (frame: Frame) => ({
          size,
          background: fillBehind(frame, slide.children.slice(0, index)) ?? background,
        });
        if ("shape" in element)
          return <ShapeView key={index} shape={element.shape} {...on(element.shape)} />;
        if ("table" in element)
          return <TableView key={index} table={element.table} {...on(element.table)} />;
        return null;
      })}
    </div>
  );
});

/** A cover is often a dark rectangle on a white slide, with text boxes that have no fill on it. */
function fillBehind(frame: Frame, earlier: Slide["children"]): string | undefined {
  // The centre alone decides, so a text box that sticks out of its panel a little still counts as
  // lying on it.
  const [x, y] = [frame.x + frame.width / 2, frame.y + frame.height / 2];
  const holdsCenter = (other: Frame) =>
    x >= other.x && x <= other.x + other.width && y >= other.y && y <= other.y + other.height;
  // The last match is the topmost one. Shapes without a fill colour are passed over, since what is
  // beneath them shows through.
  const shapes = earlier.filter((element) => "shape" in element).map(({ shape }) => shape);
  return colorToHex(
    shapes.findLast((shape) => shape.fill?.color && holdsCenter(shape))?.fill?.color,
  );
}

type OnSlide = { size: SlideExtent; background: string };

/** The window's font is wider than a deck's, and a title that wraps would be cut off. */
function shrinkToFit(text: HTMLElement | null): void {
  // As a ref this gets null on unmounting. Being the same function at every render, it measures on
  // mounting and not at each update.
  if (!text?.textContent) return;
  // The padding of a text may stand out of its box.
  const room = (text.parentElement?.clientHeight ?? 0) + 32;
  for (let percent = 100; percent > 50; percent -= 10) {
    // With a room of 100 and a height that stays 140, the steps test 140, 126, 112 and 98, and the
    // zoom ends at 70%. The height is read anew each time because smaller text may wrap into fewer
    // lines. The last step sets 50%, even if that is still too tall.
    if ((text.offsetHeight * percent) / 100 <= room) return;
    text.style.zoom = `${percent - 10}%`;
  }
}

function ShapeView({ shape, size, background }: OnSlide & { shape: Shape }) {
  const [fill, outline] = [colorToHex(shape.fill?.color), colorToHex(shape.outline?.color)];
  return (
    <div
      className="flex flex-col justify-center overflow-hidden"
      style={{
        ...place(shape, size),
        background: fill,
        border: outline && `1px solid ${outline}`,
        borderRadius: cornerRadii[shape.geometry ?? ""],
      }}
    >
      {/* Padding on the box itself would make a thin rule 24 pixels thick. */}
      <div ref={shrinkToFit} className="p-3">
        {shape.textBody?.paragraphs.map((paragraph, index) => (
          <ParagraphView key={index} paragraph={paragraph} background={fill ?? background} />
        ))}
      </div>
    </div>
  );
}

function ParagraphView({
  paragraph,
  background,
}: {
  paragraph: TextParagraph;
  background: string;
}) {
  // The paragraph takes its first run's colour so that the bullet matches the text.
  const { alignment = "", bullet } = paragraph.properties ?? {};
  // Runs without text are dropped, and a paragraph left with none gets no bullet.
  const runs = paragraph.children.filter(({ text }) => text);
  return (
    <p
      className={cn(
        "my-0.5 [unicode-bidi:plaintext]",
        bullet && runs.length > 0 && "ml-4 list-item list-disc",
      )}
      style={{
        textAlign: alignments[alignment.toLowerCase()],
        lineHeight: 1.3,
        color: readableTextColor(colorToHex(runs[0]?.fill?.color), background),
      }}
    >
      {runs.map(({ text, size, bold, italic, underline, fill }, index) => (
        <span
          key={index}
          className="whitespace-pre-wrap"
          style={{
            fontSize: size ? Math.max(10, Math.round(size * 1.1)) : 16,
            fontWeight: bold ? 700 : 400,
            fontStyle: italic ? "italic" : undefined,
            textDecoration: underline ? "underline" : undefined,
            color: readableTextColor(colorToHex(fill?.color), background),
          }}
        >
          {text}
        </span>
      ))}
    </p>
  );
}

function TableView({ table, size, background }: OnSlide & { table: SlideTable }) {
  return (
    <table className="table-fixed text-small" style={place(table, size)}>
      <tbody>
        {table.rows.map(({ cells }, row) => (
          <tr key={row}>
            {cells.map(({ text, fill }, col) => {
              // The first row is treated as a header, light on its own fill or on the dark
              // default. A cell without a fill in other rows is see-through, so its text is
              // matched to what lies behind the table.
              const color = colorToHex(fill?.color);
              const look =
                row === 0
                  ? { background: color ?? darkText, color: lightText }
                  : { background: color, color: readableTextColor(undefined, color ?? background) };
              return (
                <td key={col} className="truncate border border-current/20 px-2 py-1" style={look}>
                  {text}
                </td>
              );
            })}
          </tr>
        ))}
      </tbody>
    </table>
  );
}
