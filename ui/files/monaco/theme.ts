/*
 * Turns the CSS variables of the window into a theme for Monaco. Two tables list, by variable, the
 * syntax tokens and the editor colours that take it; `editorTheme` resolves both into pairs of a
 * name and a hex colour. The variables are read at each call, so the result is a snapshot and has
 * to be built again when the window's theme changes. `isDark` only picks the base to inherit from
 * and must agree with what the document shows.
 */
import type { editor } from "monaco-editor";

/**
 * The empty name is the default for all tokens. A rule for `string` also covers longer names such
 * as `string.yaml`, unless the inherited base has a rule of its own for these, so such names are
 * listed too.
 */
const syntaxColors = {
  "--text-color-1": ["", "identifier", "delimiter", "delimiter.html", "delimiter.xml"],
  "--color-code-key": ["keyword", "keyword.flow", "metatag", "metatag.html", "string.escape"],
  "--color-code-str": [
    "string",
    "string.value.json",
    "string.yaml",
    "string.sql",
    "string.html",
    "regexp",
    "attribute.value",
    "attribute.value.html",
    "attribute.value.xml",
  ],
  "--color-code-fn": ["type", "attribute.name", "predefined", "predefined.sql"],
  "--color-code-const": [
    "number",
    "number.hex",
    "constant",
    "tag",
    "key",
    "variable",
    "keyword.json",
    "string.key.json",
    "attribute.value.number",
    "attribute.value.unit",
  ],
  "--color-code-note": ["comment"],
};

/**
 * The first three depths of brackets share one colour, so nesting is not told by colour.
 */
const surfaceColors = {
  "--color-paper": ["editor.background", "minimap.background"],
  "--color-raised": ["editorWidget.background", "menu.background"],
  "--color-hover": ["editor.lineHighlightBackground", "list.hoverBackground"],
  "--color-select": [
    "editor.inactiveSelectionBackground",
    "menu.selectionBackground",
    "editorSuggestWidget.selectedBackground",
  ],
  "--color-line": [
    "editorIndentGuide.background1",
    "editorOverviewRuler.border",
    "menu.separatorBackground",
    "scrollbar.shadow",
  ],
  "--color-line-2": ["editorWidget.border", "menu.border", "editorIndentGuide.activeBackground1"],
  "--text-color-1": [
    "editor.foreground",
    "editorCursor.foreground",
    "editorLineNumber.activeForeground",
    "menu.foreground",
    "menu.selectionForeground",
    "editorSuggestWidget.selectedForeground",
    "editorSuggestWidget.selectedIconForeground",
  ],
  "--text-color-2": [1, 2, 3].map((depth) => `editorBracketHighlight.foreground${depth}`),
  "--text-color-3": ["editorLineNumber.foreground", "editorLineNumber.dimmedForeground"],
  "--color-accent": ["focusBorder", "list.highlightForeground", "list.focusHighlightForeground"],
  "--color-accent-line": ["editor.selectionBackground"],
  "--color-danger": ["editorError.foreground"],
  "--color-warn": ["editorWarning.foreground"],
  "--color-add-wash": ["diffEditor.insertedLineBackground"],
  "--color-del-wash": ["diffEditor.removedLineBackground"],
};

/** Monaco takes no CSS variables, so this reads the tokens of the theme that the window shows. */
export function editorTheme(isDark: boolean): editor.IStandaloneThemeData {
  const resolve = (table: Record<string, string[]>) =>
    Object.entries(table).flatMap(([token, names]) =>
      names.map((name) => [name, hexColor(token)] as const),
    );
  return {
    base: isDark ? "vs-dark" : "vs",
    inherit: true,
    rules: resolve(syntaxColors).map(([token, foreground]) => ({ token, foreground })),
    colors: {
      ...Object.fromEntries(resolve(surfaceColors)),
      "editor.lineHighlightBorder": hexColor("--color-hover", 0),
      "diffEditor.insertedTextBackground": hexColor("--color-add-mark", 0.16),
      "diffEditor.removedTextBackground": hexColor("--color-del-mark", 0.16),
    },
  };
}

/**
 * A variable that is not defined gives an empty string, which `hexColor` turns into opaque black,
 * `#000000ff`.
 */
export const readToken = (name: string): string =>
  getComputedStyle(document.documentElement).getPropertyValue(name);

/** The build writes a colour in its shortest form; the browser turns each into `rgba(...)`. */
function hexColor(token: string, opacity = 1): string {
  const { style } = document.createElement("span");
  style.color = readToken(token);
  // An opaque colour has no fourth number, so alpha falls back to 1: `#abc` is read back as
  // `rgb(170, 187, 204)`. With an opacity of 0.16 the last byte is 41, and the result `#aabbcc29`.
  const [red = 0, green = 0, blue = 0, alpha = 1] = style.color.match(/[\d.]+/g)?.map(Number) ?? [];
  const bytes = [red, green, blue, Math.round(alpha * opacity * 255)];
  return `#${bytes.map((byte) => byte.toString(16).padStart(2, "0")).join("")}`;
}
