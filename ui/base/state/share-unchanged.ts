/**
 * Returns `after`, with every part that equals that of `before` taken from there, so that views of
 * unchanged data do not render again. Without such a part it is `after` itself: what was shared once
 * is the same the next time, and quickly compared. The query library's own rule takes no two dates as
 * equal, and nearly every record of the host holds one.
 */
export function shareUnchanged<Value>(before: unknown, after: Value): Value;
export function shareUnchanged(before: unknown, after: unknown): unknown {
  if (before === after) return before;
  if (before instanceof Date && after instanceof Date)
    return before.getTime() === after.getTime() ? before : after;
  if (Array.isArray(before) && Array.isArray(after)) {
    const items = after.map((item, index) => shareUnchanged(before[index], item));
    const equals = (list: unknown[]) =>
      items.length === list.length && items.every((item, index) => item === list[index]);
    return [before, after].find(equals) ?? items;
  }
  if (!isPlainObject(before) || !isPlainObject(after)) return after;
  // A loop, not a list of entries: this runs over every message of a long chat.
  const keys = Object.keys(after);
  let shared = after;
  let isSame = keys.length === Object.keys(before).length;
  for (const key of keys) {
    const old = before[key];
    const next = after[key];
    if (old === next) isSame &&= old !== undefined || Object.hasOwn(before, key);
    else {
      const value = shareUnchanged(old, next);
      isSame &&= value === old;
      if (value === next) continue;
      if (shared === after) shared = { ...after };
      shared[key] = value;
    }
  }
  return isSame ? before : shared;
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  return (
    typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype
  );
}
