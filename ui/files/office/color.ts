export const lightText = "#FFFFFF";
export const darkText = "#0F172A";

/** From 0 for black to 1 for white. What is no colour counts as white. */
function relativeLuminance(color: string): number {
  const text = color.trim().replace(/^#/, "");
  const digits = text.length === 3 ? text.replace(/./g, "$&$&") : text;
  if (digits.length < 6) return 1;
  const linear = (at: number) => {
    const channel = Number.parseInt(digits.slice(at, at + 2), 16) / 255;
    return channel <= 0.03928 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(0) + 0.7152 * linear(2) + 0.0722 * linear(4);
}

const isDark = (color: string) => relativeLuminance(color) < 0.45;
const textOn = (background: string) => (isDark(background) ? lightText : darkText);

function contrastRatio(a: string, b: string): number {
  const luminances = [relativeLuminance(a), relativeLuminance(b)];
  return (Math.max(...luminances) + 0.05) / (Math.min(...luminances) + 0.05);
}

/** Workbooks are coloured for white paper: their navy text could not be read in the dark theme. */
const readableInTheme = (color: string) =>
  `light-dark(oklch(from ${color} min(l, 0.58) c h), oklch(from ${color} max(l, 0.78) c h))`;

/** The colour of a cell's text. A fill always sets one, since the theme's may not show on it. */
export function contrastTextColor(color?: string, fill?: string): string | undefined {
  if (!fill) return color && readableInTheme(color);
  return color && isDark(color) !== isDark(fill) ? color : textOn(fill);
}

/** The colour of a text on a slide: its own, unless that is hard to read. */
export function readableTextColor(color: string | undefined, background: string): string {
  return color && contrastRatio(color, background) >= 3.2 ? color : textOn(background);
}
