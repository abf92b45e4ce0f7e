import { maxScreenshotLength } from "#bridge/contracts/app.ts";

/** The page sends a PNG file, which is too long for the host where the page has large photos. */
export async function shortenPicture(dataUrl: string): Promise<string> {
  if (dataUrl.length <= maxScreenshotLength || !dataUrl.startsWith("data:image/png;"))
    return dataUrl;
  const image = new Image();
  image.src = dataUrl;
  await image.decode();
  const canvas = document.createElement("canvas");
  canvas.width = image.naturalWidth;
  canvas.height = image.naturalHeight;
  const context = canvas.getContext("2d");
  // Not translated: a fault of the program.
  if (!context) throw new Error("Could not draw the picture anew");
  // The format for photos knows nothing transparent, and a page without a ground of its own is white.
  context.fillStyle = "white";
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, 0);
  return canvas.toDataURL("image/jpeg", 0.85);
}
