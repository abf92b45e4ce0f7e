/*
 * Builds the colours that the emulator is given as plain values. The sixteen named colours come
 * from one of two fixed palettes, while background, text, cursor and selection are read from the
 * page's CSS variables, so the terminal blends in with the panel around it.
 */
import type { ISearchOptions } from "@xterm/addon-search";
import type { ITheme } from "@xterm/xterm";

// Programs ask for the sixteen colours by name, so they are no tokens of our look.

const dark: ITheme = {
  black: "#1f1f23",
  red: "#ef4444",
  green: "#22c55e",
  yellow: "#f59e0b",
  blue: "#60a5fa",
  magenta: "#c084fc",
  cyan: "#2dd4bf",
  white: "#e5e7eb",
  brightBlack: "#6b7280",
  brightRed: "#f87171",
  brightGreen: "#4ade80",
  brightYellow: "#fbbf24",
  brightBlue: "#93c5fd",
  brightMagenta: "#d8b4fe",
  brightCyan: "#5eead4",
  brightWhite: "#ffffff",
};

const light: ITheme = {
  black: "#1f2937",
  red: "#dc2626",
  green: "#16a34a",
  yellow: "#d97706",
  blue: "#2563eb",
  magenta: "#9333ea",
  cyan: "#0891b2",
  white: "#f8fafc",
  brightBlack: "#6b7280",
  brightRed: "#ef4444",
  brightGreen: "#22c55e",
  brightYellow: "#f59e0b",
  brightBlue: "#3b82f6",
  brightMagenta: "#a855f7",
  brightCyan: "#06b6d4",
  brightWhite: "#ffffff",
};

/**
 * One set serves both palettes. The current match has the stronger amber, #f59e0b, against #fde68a
 * for the others, so it stands out among them.
 */
export const searchDecorations: ISearchOptions["decorations"] = {
  matchBackground: "#fde68a",
  matchOverviewRuler: "#f59e0b",
  activeMatchBackground: "#f59e0b",
  activeMatchColorOverviewRuler: "#d97706",
};

/**
 * Gives the value in force on the root element at the time of the call, or an empty string if the
 * variable is not set. The trim removes white space that a custom property may keep from its
 * declaration.
 */
export function readToken(name: string): string {
  return getComputedStyle(document.documentElement).getPropertyValue(name).trim();
}

/** To be called once the page has the theme. */
export function terminalTheme(isDarkMode: boolean): ITheme {
  // The flag picks just the named colours; the tokens follow the page. The result is a snapshot,
  // so a change of theme needs a new call.
  return {
    ...(isDarkMode ? dark : light),
    background: readToken("--color-paper"),
    foreground: readToken("--text-color-1"),
    cursor: readToken("--color-accent"),
    cursorAccent: readToken("--color-on-accent"),
    selectionBackground: readToken("--color-accent-line"),
  };
}
