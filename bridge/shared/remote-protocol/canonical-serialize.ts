/** Equal plain data gives equal bytes, whatever the order of its members. */
export function canonicalSerialize(value: unknown): Uint8Array {
  return new TextEncoder().encode(canonicalText(value));
}

function canonicalText(value: unknown): string {
  if (value === null || value === undefined) return "null";
  // JSON would write the non-finite numbers as null and so make them equal.
  if (typeof value === "number") return String(value);
  if (typeof value !== "object") return JSON.stringify(value);
  // A hole in a list counts as an absent element, which `map` would skip.
  if (Array.isArray(value)) {
    return `[${Array.from(value, (element) => canonicalText(element)).join(",")}]`;
  }
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .toSorted(([a], [b]) => (a < b ? -1 : 1))
    .map(([name, member]) => `${JSON.stringify(name)}:${canonicalText(member)}`);
  return `{${members.join(",")}}`;
}
