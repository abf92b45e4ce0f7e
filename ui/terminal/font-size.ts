import { atomWithStorage } from "jotai/utils";
import { clamp } from "#bridge/shared/clamp.ts";

const sizes = { smallest: 10, usual: 14, largest: 24 };

export const terminalFontSizeAtom = atomWithStorage(
  "velkrinStudio:terminal-font-size",
  sizes.usual,
  undefined,
  { getOnInit: true },
);

const within = (size: number) => clamp(size, sizes.smallest, sizes.largest);

/** What each key does to the size while Ctrl or Cmd is held. */
export const fontSizeSteps: Readonly<Record<string, (size: number) => number>> = {
  "+": (size) => within(size + 1),
  "=": (size) => within(size + 1),
  "-": (size) => within(size - 1),
  "0": () => sizes.usual,
};
