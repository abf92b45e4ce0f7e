/** Deep equality of tree nodes, where an undefined field is the same as a missing one. */
export function isSameData(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== "object" || typeof b !== "object" || !a || !b) return false;
  if (a instanceof Date || b instanceof Date) return Number(a) === Number(b);
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>];
  for (const key in left) if (!isSameData(left[key], right[key])) return false;
  for (const key in right) if (!(key in left) && right[key] !== undefined) return false;
  return true;
}

/** Parsed nodes travel to a window, where undefined fields would only take room. */
export function withoutUndefined<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}

/** Six upper-case digits from six or eight (alpha first), with or without "#". */
export function hexColor(color: string | null | undefined): string | undefined {
  return /^#?(?:[\da-f]{2})?([\da-f]{6})$/i.exec(color ?? "")?.[1]?.toUpperCase();
}

export const colorChannels = (color: string): number[] =>
  [0, 2, 4].map((at) => Number.parseInt(color.slice(at, at + 2), 16));

/** Of 255, for each channel. */
const leastContrast = 16;

/** Whether nobody can read a text in one of the colours on the other. */
export function isAlike(color: string, other: string): boolean {
  const others = colorChannels(other);
  return colorChannels(color).every(
    (channel, at) => Math.abs(channel - (others[at] ?? 0)) < leastContrast,
  );
}

/** Moves a colour towards white (up to 1) or black (down to -1). */
export function tintColor(color: string, tint: number): string {
  const share = Math.min(Math.abs(tint), 1);
  return colorChannels(color)
    .map((channel) => Math.round(channel + ((tint > 0 ? 255 : 0) - channel) * share))
    .map((channel) => channel.toString(16).padStart(2, "0").toUpperCase())
    .join("");
}

/** The formats take whole numbers only. */
export function whole(value: number | undefined, factor = 1): number | undefined {
  if (value === undefined) return undefined;
  const number = Math.round(value * factor);
  if (!Number.isFinite(number)) throw new Error(`${JSON.stringify(value)} is not a number`);
  return number;
}
