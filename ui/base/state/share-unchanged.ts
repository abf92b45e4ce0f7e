/**
 * Returns `after`, with every part that equals that of `before` taken from there, so that views of
 * unchanged data do not render again. The query library's own rule takes no two dates as equal, and
 * nearly every record of the host holds one.
 */
export function shareUnchanged<Value>(before: unknown, after: Value): Value;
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
  // A loop, not a list of entries: this runs over every message of a long chat.
  const keys = Object.keys(after);
  const shared = { ...after };
  let isSame = keys.length === Object.keys(before).length;
  for (const key of keys) {
    const old = before[key];
    const next = after[key];
    if (old === next) isSame &&= old !== undefined || Object.hasOwn(before, key);
    else {
      shared[key] = shareUnchanged(old, next);
      isSame &&= shared[key] === old;
    }
  }
  return isSame ? before : shared;
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  return (
    typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype
  );
}
