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
  | { kind: "text"; text: string }
);

export const lineWidth = 4;
export const textFont = "600 20px sans-serif";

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
    else context.fillText(mark.text, 0, 0);
  }
  const type = "image/png";
  return new File([await canvas.convertToBlob({ type })], "annotated-screenshot.png", { type });
}
