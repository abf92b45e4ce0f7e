/*
 * Checks that the colour tokens of base.css contrast enough with the grounds they are used on, in
 * the light and the dark theme. A table names the pairs; for each one the test reads the computed
 * colours, lays a tint over the ground if there is one, and compares the contrast ratio with the
 * minimum of that row.
 */
import { afterEach, expect, test } from "vitest";
import "./base.css";

type Color = [red: number, green: number, blue: number, alpha: number];

afterEach(() => {
  document.documentElement.className = "";
});

/** A token as the page computes it; "--text-color-1" or, for short, "paper" for "--color-paper". */
function colorOf(token: string): Color {
  const name = token.startsWith("--") ? token : `--color-${token}`;
  const value = getComputedStyle(document.documentElement).getPropertyValue(name).trim();
  // "#ff8000" gives 255, 128 and 0; from other notations the numbers are taken in order, so "rgb(0
  // 0 0 / 0.5)" gives an alpha of 0.5.
  const hex = /^#(..)(..)(..)$/.exec(value);
  const parts = hex
    ? hex.slice(1).map((part) => Number.parseInt(part, 16))
    : (value.match(/[\d.]+/g) ?? []).map(Number);
  const [red, green, blue, alpha = 1] = parts;
  // Without this a misspelt token would yield NaN, which is below no minimum, and its pair would
  // pass unnoticed.
  if (red === undefined || green === undefined || blue === undefined) {
    throw new Error(`${name} is no colour: "${value}"`);
  }
  return [red, green, blue, alpha];
}

/**
 * Black with alpha 0.1 on white gives 0 * 0.1 + 255 * 0.9 = 229.5 for each part; the result is
 * opaque.
 */
const lay = (top: Color, ground: Color): Color => {
  const mix = (at: 0 | 1 | 2) => top[at] * top[3] + ground[at] * (1 - top[3]);
  return [mix(0), mix(1), mix(2), 1];
};

/**
 * Relative luminance as WCAG defines it, from 0 for black to 1 for white.
 */
function luminance([red, green, blue]: Color): number {
  const linear = (part: number) => {
    const share = part / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue);
}

function contrast(one: Color, other: Color): number {
  // Sorted so that the order of the arguments does not matter: black and white give 1.05 / 0.05 =
  // 21 either way.
  const [dark = 0, light = 0] = [luminance(one), luminance(other)].toSorted((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

/**
 * Every front is checked on every ground of its row.
 */
interface Pairs {
  front: string[];
  grounds: string[];
  /** A tint laid over the ground. */
  tint?: string;
  atLeast: number;
}

/**
 * The WCAG minimums: 4.5 for text, 3 for large text and for parts of the interface.
 */
const text = { atLeast: 4.5 };
const sign = { atLeast: 3 };
const surfaces = ["frame", "paper", "sunken", "raised"];
const words = ["--text-color-1", "--text-color-2"];
const hues = "blue sky teal emerald green amber red violet purple indigo slate".split(" ");
const kinds = ["danger", "warn", "ok"];

const pairs: Pairs[] = [
  { front: [...words, "--text-color-3"], grounds: surfaces, ...text },
  { front: words, grounds: surfaces, tint: "hover", ...text },
  { front: words, grounds: surfaces, tint: "select", ...text },
  { front: words, grounds: surfaces, tint: "press", ...text },
  { front: ["accent", ...kinds], grounds: surfaces, ...text },
  { front: ["danger"], grounds: ["raised"], tint: "select", ...text },
  ...["accent", ...kinds].map((kind) => ({
    front: [kind, ...words],
    grounds: [`${kind}-wash`],
    ...text,
  })),
  ...["ink", "accent", "danger"].map((kind) => ({
    front: [`on-${kind}`],
    grounds: [kind, `${kind}-hover`],
    ...text,
  })),
  { front: hues.map((hue) => `hue-${hue}`), grounds: ["paper"], ...text },
  {
    front: ["key", "str", "fn", "const", "note"].map((part) => `code-${part}`),
    grounds: ["sunken", "paper", "add-wash", "del-wash"],
    ...text,
  },
  { front: ["add-mark", "--text-color-3"], grounds: ["add-wash"], ...text },
  { front: ["del-mark", "--text-color-3"], grounds: ["del-wash"], ...text },
  // What only has to be seen: edges of fields, focus rings, the index mark, segments, icons of tiles.
  { front: ["line-field", "accent"], grounds: surfaces, ...sign },
  { front: ["accent"], grounds: surfaces, tint: "select", ...sign },
  { front: hues.map((hue) => `hue-${hue}`), grounds: ["paper"], tint: "select", ...sign },
  {
    front: ["history", "codebase", "apps", "system", "input"].map((part) => `seg-${part}`),
    grounds: ["paper"],
    ...sign,
  },
];

test.each(["light", "dark"])("every pair of tokens can be read in the %s theme", (theme) => {
  // Has to be set before any colour is read, since the tokens are computed from the root element.
  document.documentElement.className = theme;
  const weak = pairs.flatMap(({ front, grounds, tint, atLeast }) =>
    grounds.flatMap((ground) => {
      const under = tint ? lay(colorOf(tint), colorOf(ground)) : colorOf(ground);
      return front
        .map((name) => ({ name, ratio: contrast(colorOf(name), under) }))
        .filter(({ ratio }) => ratio < atLeast)
        .map(({ name, ratio }) => `${name} on ${ground}, ${tint ?? "plain"}: ${ratio.toFixed(2)}`);
    }),
  );
  // Comparing the whole list makes one run name every weak pair with its ratio, not just the
  // first.
  expect(weak).toEqual([]);
});
