export interface Point {
  x: number;
  y: number;
}

/** A line or a text on the screenshot, in the screenshot's own pixels. */
export type Mark = { id: string; color: string; at: Point } & (
  | {
      kind: "line";
      /** SVG path data, relative to `at`. */
      path: string;
    }
  | { kind: "text"; lines: readonly string[] }
);

export const lineWidth = 4;
export const textFont = "600 20px sans-serif";
export const textLineHeight = 28;
const lineAscent = 18;

/** A line that reads in the direction of its first letter, also where text is drawn and not laid out. */
export const inOwnDirection = (line: string): string => `\u2068${line}\u2069`;

/** A text that would reach beyond the picture starts earlier, and takes more lines if it has to. */
export function fitText(text: string, at: Point, picture: { width: number; height: number }) {
  const context = new OffscreenCanvas(1, 1).getContext("2d")!;
  context.font = textFont;
  const widthOf = (line: string) => context.measureText(line).width;
  // Thai, Chinese and Japanese have no blanks between their words.
  const words = new Intl.Segmenter(undefined, { granularity: "word" });
  const pieces = text
    .trim()
    .split(/(?<=\s)(?=\S)/)
    .flatMap((piece) =>
      widthOf(piece.trimEnd()) > picture.width
        ? Array.from(words.segment(piece), ({ segment }) => segment)
        : piece,
    );
  const rows: string[] = [];
  for (const piece of pieces) {
    const longer = (rows.at(-1) ?? "") + piece;
    if (rows.length > 0 && widthOf(longer.trimEnd()) <= picture.width)
      rows[rows.length - 1] = longer;
    else rows.push(piece);
  }
  const lines = rows.map((row) => row.trimEnd());
  const x = Math.min(at.x, picture.width - Math.ceil(Math.max(...lines.map(widthOf))));
  const y = Math.min(at.y, picture.height - lines.length * textLineHeight + lineAscent);
  return { lines, at: { x: Math.max(0, x), y: Math.max(lineAscent, y) } };
}

/** The screenshot with its marks as a PNG file. */
export async function renderAnnotatedFile(
  image: HTMLImageElement,
  marks: readonly Mark[],
): Promise<File> {
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
  const context = canvas.getContext("2d");
  // Not translated: a fault of the program.
  if (!context) throw new Error("Could not draw the annotated screenshot.");
  context.drawImage(image, 0, 0);
  Object.assign(context, { lineWidth, lineCap: "round", lineJoin: "round", font: textFont });
  for (const mark of marks) {
    context.setTransform(1, 0, 0, 1, mark.at.x, mark.at.y);
    context.strokeStyle = context.fillStyle = mark.color;
    if (mark.kind === "line") context.stroke(new Path2D(mark.path));
    else
      mark.lines.forEach((line, row) =>
        context.fillText(inOwnDirection(line), 0, row * textLineHeight),
      );
  }
  const type = "image/png";
  return new File([await canvas.convertToBlob({ type })], "annotated-screenshot.png", { type });
}
