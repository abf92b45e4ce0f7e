/** A command of the application menu that has keys. */
export type MenuCommand =
  | "reload"
  | "forceReload"
  | "toggleDevTools"
  | "togglefullscreen"
  | "minimize"
  | "close"
  | "quit";

// "Mod" is the command key on macOS and Ctrl elsewhere.
export const commandKeys: Record<MenuCommand, string[]> = {
  reload: ["Mod+R", "F5"],
  forceReload: ["Mod+Shift+R", "Mod+F5"],
  toggleDevTools: ["Mod+Shift+I", "F12"],
  togglefullscreen: ["F11"],
  minimize: ["Mod+M"],
  close: ["Mod+W"],
  quit: ["Mod+Q"],
};

// The browser reacts to these with windows, bars and a zoom of its own. The page still receives them.
const browserKeys = [
  "F1",
  "F3",
  "F7",
  ...["+", "=", "-", "0", "Shift++", "Shift+_"].map((key) => `Mod+${key}`),
  "Shift+Escape",
  "Alt+Home",
  ...["D", "E", "F", "G", "H", "J", "K", "L", "N", "O", "P", "S", "T", "U"].map(
    (key) => `Mod+${key}`,
  ),
  ...["A", "B", "C", "D", "Delete", "J", "M", "N", "O", "T", "W"].map((key) => `Mod+Shift+${key}`),
];

const decisions = new Map<string, MenuCommand | "block">([
  ...browserKeys.map((keys) => [keys, "block"] as const),
  ...Object.entries(commandKeys).flatMap(([command, all]) =>
    all.map((keys) => [keys, command as MenuCommand] as const),
  ),
]);

const macDecisions = new Map([
  ...decisions,
  ...["Mod+,", "Mod+Y", "Mod+Shift+H"].map((keys) => [keys, "block"] as const),
]);
// On macOS these keys hide the application.
macDecisions.delete("Mod+H");

interface KeyPress {
  key: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

/** What becomes of a key press: a menu command, nothing at all, or what the page makes of it. */
export function decideKeys(press: KeyPress, isMac: boolean): MenuCommand | "block" | undefined {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = press;
  const keys = [
    (isMac ? metaKey : ctrlKey) && "Mod",
    altKey && "Alt",
    shiftKey && "Shift",
    key.length === 1 ? key.toUpperCase() : key,
  ];
  return (isMac ? macDecisions : decisions).get(keys.filter(Boolean).join("+"));
}
