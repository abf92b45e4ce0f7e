/**
 * Returns `after`, with every part that equals that of `before` taken from there, so that views of
 * unchanged data do not render again. The query library's own rule takes no two dates as equal, and
 * nearly every record of the host holds one.
 */
export function shareUnchanged(before: unknown, after: unknown): unknown {
  if (before === after) return before;
  if (before instanceof Date && after instanceof Date)
    return before.getTime() === after.getTime() ? before : after;
  if (Array.isArray(before) && Array.isArray(after)) {
    const items = after.map((item, index) => shareUnchanged(before[index], item));
    const isSame =
      items.length === before.length && items.every((item, index) => item === before[index]);
    return isSame ? before : items;
  }
  if (!isPlainObject(before) || !isPlainObject(after)) return after;
  const entries = Object.keys(after).map(
    (key) => [key, shareUnchanged(before[key], after[key])] as const,
  );
  const isSame =
    entries.length === Object.keys(before).length &&
    entries.every(([key, value]) => value === before[key] && Object.hasOwn(before, key));
  return isSame ? before : Object.fromEntries(entries);
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  return (
    typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype
  );
}
