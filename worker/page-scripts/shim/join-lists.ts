import { hasOtherForm, isRecord, lacksEntries, open } from "./list-loss.ts";

/**
 * One list with the entries that code had left out, and those that the user has added since. Undefined where a part of
 * them is in another form, or where no ids tell which are the same.
 */
export function joinLists(former: string, made: string, value: string): string | undefined {
  const [old, now] = [open(former), open(value)];
  if (!isRecord(old) || !isRecord(now) || hasOtherForm(old, now) || hasOtherForm(now, old))
    return undefined;
  const joined = JSON.stringify(join(old, now));
  const isWhole = [former, value].every((list) => !lacksEntries(list, "", joined));
  // Examples, with which new code has begun, are not the user's.
  return isWhole && !lacksEntries(made, "", former) ? joined : undefined;
}

function join(former: unknown, value: unknown): unknown {
  if (!isRecord(former) || !isRecord(value)) return value;
  if (!Array.isArray(former) || !Array.isArray(value)) {
    const parts = Object.entries(value).map(([name, part]) => [
      name,
      join(Reflect.get(former, name), part),
    ]);
    return { ...former, ...Object.fromEntries(parts) };
  }
  const added = new Map(value.map((entry) => [idOf(entry), entry]));
  if (added.size < value.length || [...former, ...value].some((entry) => idOf(entry) === undefined))
    return value;
  const known = former.map((entry) => {
    const present = added.get(idOf(entry));
    added.delete(idOf(entry));
    return present === undefined ? entry : join(entry, present);
  });
  return [...known, ...added.values()];
}

const idOf = (entry: unknown): unknown => Object(entry).id;
