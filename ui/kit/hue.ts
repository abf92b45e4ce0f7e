/** The colours that tell kinds of cards apart. */
export type Hue =
  | "blue"
  | "purple"
  | "violet"
  | "red"
  | "amber"
  | "green"
  | "emerald"
  | "teal"
  | "sky"
  | "indigo"
  | "slate";

export const hueColor = (hue: Hue): string => `var(--color-hue-${hue})`;
