export interface Size {
  width: number;
  height: number;
}

// At four bytes a pixel, one capture takes at most 16 MiB.
const maxSide = 4096;
const maxPixels = 4 * 1024 * 1024;

/** Scales a size down until it is within the budget; one that is within it stays as it is. */
export function fitScreenshotToBudget({ width, height }: Size): Size {
  const scale = Math.min(
    1,
    maxSide / width,
    maxSide / height,
    Math.sqrt(maxPixels / (width * height)),
  );
  return {
    width: Math.max(1, Math.floor(width * scale)),
    height: Math.max(1, Math.floor(height * scale)),
  };
}

export function fitsBudget({ width, height }: Size): boolean {
  return width <= maxSide && height <= maxSide && width * height <= maxPixels;
}
