/** Accepts six hex digits, or eight with the alpha first. */
export function colorToHex(color: string | null | undefined): string | undefined {
  const [, digits] = /^#?(?:[\da-f]{2})?([\da-f]{6})$/i.exec(color ?? "") ?? [];
  return digits && `#${digits}`;
}
