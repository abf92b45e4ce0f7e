import { atomWithStorage } from "jotai/utils";

const sizes = { smallest: 10, usual: 14, largest: 24 };

export const terminalFontSizeAtom = atomWithStorage(
  "velkrinStudio:terminal-font-size",
  sizes.usual,
  undefined,
  { getOnInit: true },
);

const within = (size: number) => Math.min(sizes.largest, Math.max(sizes.smallest, size));

/** What each key does to the size while Ctrl or Cmd is held. */
export const fontSizeSteps: Readonly<Record<string, (size: number) => number>> = {
  "+": (size) => within(size + 1),
  "=": (size) => within(size + 1),
  "-": (size) => within(size - 1),
  "0": () => sizes.usual,
};
