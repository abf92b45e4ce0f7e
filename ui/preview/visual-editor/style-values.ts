/*
 * Translates between the styles of a component, as the page reports them, and the flat strings
 * that the toolbar's controls show. toStyleValues turns measured styles into control values, and
 * toStyleEdit turns one changed control back into a small style edit. mergeStyles then adds that
 * edit to those already pending. Some edits carry a second style along, so toStyleEdit needs the
 * complete set of values and not just the changed one.
 */
import type { VisualEditingStyles } from "#bridge/contracts/visual-editing.ts";
import type { ComponentStyles } from "#bridge/shared/preview-page/messages.ts";

/** What the toolbar's controls show, as the user typed it. */
export const initialStyleValues = {
  marginX: "",
  marginY: "",
  paddingX: "",
  paddingY: "",
  borderWidth: "",
  borderRadius: "",
  borderColor: "#000000",
  backgroundColor: "#ffffff",
  fontSize: "",
  /** Has no control of its own: it goes with a new font size. */
  lineHeight: "",
  fontWeight: "",
  fontFamily: "",
  textColor: "#000000",
};

export type StyleValues = typeof initialStyleValues;
/**
 * Leaves out lineHeight, so no control can name it as the style to change.
 */
export type StyleName = Exclude<keyof StyleValues, "lineHeight">;

export function toStyleValues(styles: ComponentStyles): StyleValues {
  const { margin, padding, border, text } = styles;
  // Two sides that differ give an empty field, as one number could not stand for both. A missing
  // side counts as empty, so "8px" on one side alone is also shown as empty.
  const shared = (one = "", other = "") => (one === other ? one : "");
  return {
    marginX: shared(margin?.left, margin?.right),
    marginY: shared(margin?.top, margin?.bottom),
    paddingX: shared(padding?.left, padding?.right),
    paddingY: shared(padding?.top, padding?.bottom),
    borderWidth: border?.width ?? "",
    borderRadius: border?.radius ?? "",
    borderColor: rgbToHex(border?.color),
    backgroundColor: rgbToHex(styles.backgroundColor),
    fontSize: text?.fontSize ?? "",
    lineHeight: text?.lineHeight ?? "",
    fontWeight: text?.fontWeight ?? "",
    fontFamily: text?.fontFamily ?? "",
    textColor: rgbToHex(text?.color),
  };
}

function rgbToHex(color: string | undefined): string {
  if (!color) return "#000000";
  // Matches opaque colours only; an rgba value or a colour name is returned unchanged. "rgb(255,
  // 0, 128)" gives "#ff0080", where padStart turns the single digit 0 into 00.
  const channels = /^rgb\((\d+),\s*(\d+),\s*(\d+)\)$/.exec(color)?.slice(1);
  if (!channels) return color;
  return `#${channels.map((channel) => Number(channel).toString(16).padStart(2, "0")).join("")}`;
}

/**
 * Adds px to a bare number: "1.5" becomes "1.5px". A value that has a unit, such as "8px", a word
 * or an empty string stays as it is.
 */
const withPxUnit = (value: string): string => (/^-?\d*\.?\d+$/.test(value) ? `${value}px` : value);

/**
 * The first argument already has its unit, but the values in the second are raw, which is why
 * borderColor completes the width itself. An empty width becomes "0px" there.
 */
const edits: Record<StyleName, (value: string, all: StyleValues) => ComponentStyles> = {
  marginX: (value) => ({ margin: { left: value, right: value } }),
  marginY: (value) => ({ margin: { top: value, bottom: value } }),
  paddingX: (value) => ({ padding: { left: value, right: value } }),
  paddingY: (value) => ({ padding: { top: value, bottom: value } }),
  borderWidth: (width, { borderColor: color }) => ({ border: { width, color } }),
  borderColor: (color, { borderWidth }) => ({
    border: { width: withPxUnit(borderWidth) || "0px", color },
  }),
  borderRadius: (radius) => ({ border: { radius } }),
  backgroundColor: (backgroundColor) => ({ backgroundColor }),
  // An empty line height is left out, so that the edit does not set one.
  fontSize: (fontSize, { lineHeight }) => ({
    text: { fontSize, ...(lineHeight && { lineHeight }) },
  }),
  fontWeight: (fontWeight) => ({ text: { fontWeight } }),
  fontFamily: (fontFamily) => ({ text: { fontFamily } }),
  textColor: (color) => ({ text: { color } }),
};

/** The edit that one control's value stands for; null for an empty or half-typed value. */
export function toStyleEdit(name: StyleName, values: StyleValues): ComponentStyles | null {
  const value = values[name];
  // The string "0" is not empty and counts as an edit. For colours, "#ff" is refused until enough
  // digits are typed.
  if (!value || (name.endsWith("Color") && !CSS.supports("color", value))) return null;
  // The weight is a plain number in CSS, so 700 must not become 700px.
  return edits[name](name === "fontWeight" ? value : withPxUnit(value), values);
}

export function mergeStyles(
  styles: VisualEditingStyles,
  edit: ComponentStyles,
): VisualEditingStyles {
  // This spread alone would replace a whole group, and an edit of the top margin would lose the
  // left one. The loop therefore merges the groups field by field, without changing either
  // argument.
  const merged = { ...styles, ...edit };
  for (const group of ["margin", "padding", "border", "text"] as const)
    if (edit[group]) merged[group] = { ...styles[group], ...edit[group] };
  return merged;
}
