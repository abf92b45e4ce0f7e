import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import {
  type Copies,
  type Entries,
  type Kept,
  type Period,
  periodOf,
  readStorage,
} from "./kept-entries.ts";
import { readStoredLists } from "./kept-stores.ts";
import {
  areOthers,
  describeGone,
  findAdded,
  hasEntries,
  hasMovedTo,
  hasOtherForm,
  losesEntries,
} from "./list-loss.ts";

/** Null where the name was not there. */
export type Change = Record<string, string | null>;

/**
 * Gives code that is there again the entries as it has left them. Only what the user alone has changed since then stays,
 * if this code knows its form. Returns what is to be put there.
 */
export async function followCode(
  kept: Kept,
  copies: Copies,
  { since, isRedo, leaves, brings, at }: CodeReturn,
): Promise<Change> {
  const { periods } = kept;
  // Of two pages that are told, the first one has done it.
  if (periods.some(({ codeReturn }) => codeReturn?.at === at)) return {};
  // Two versions may have the same files.
  if (brings !== undefined && brings === leaves) return {};
  const present = readStorage();
  if (!periods.some((period) => period.at >= at)) await copies.add(periodOf(kept, at), present);
  const now = periods.findIndex((period) => period.at >= at);
  const next = periods[now]!;
  const returned: string[] = [];
  next.codeReturn = { at, isRedo, since, leaves, brings, returned };

  // Any version may follow any other, and answers may have changed it since it was there again.
  const isEndOfVersion = (n: number) =>
    brings !== undefined &&
    [periods[n]!.codeReturn?.leaves, periods[n - 1]?.codeReturn?.brings].includes(brings);
  // A redo takes back its undo, and the next undo that redo.
  const opposite = periods.findLastIndex(
    ({ codeReturn }, n) =>
      n <= now &&
      (isEndOfVersion(n) || (codeReturn?.isRedo === !isRedo && codeReturn.since === since)),
  );
  const first =
    opposite >= 0 || isRedo ? opposite : periods.findIndex((period) => period.at >= since);
  const between = first < 0 ? [] : periods.slice(first, now);
  const start = opposite >= 0 ? periods[opposite]!.at : since;
  next.codeReturn.from = start;
  const changedByCode = listChangedByCode(between, start);
  const former = await copies.read(between[0]?.copies[0]);
  const left = await copies.read(next.copies[0]);
  if (!former || !left) return {};

  const isNew = (key: string) => former[key] === undefined;
  const hasMoved = (from: string, to: string) =>
    !isNew(from) && isNew(to) && hasMovedTo(former[from]!, left[from] ?? "", left[to]!);
  const change: Change = {};
  const replaced: string[] = [];
  for (const key of Object.keys({ ...former, ...left })) {
    const [old = null, last = null] = [former[key], left[key]];
    // An undo takes no time back. Entries that the app saves by itself may be lost all the same.
    const goesOn = kept.ongoing?.includes(key) && !losesEntries(old ?? "", last ?? "");
    const isOfCode = !goesOn && changedByCode.has(key);
    // Code may also have set it as a property, which nobody sees.
    const isOfUser = !isOfCode || between.some(({ byUser }) => byUser.includes(key));
    // A list that the former code does not know is in nobody's way.
    const isKnown = old === null || last === null || !hasOtherForm(old, last);
    // But what he has put there, as into an archive, would be nowhere.
    const isMoved = Object.keys(left).some((other) => hasMoved(key, other) || hasMoved(other, key));
    const stays = isOfUser && isKnown && !isMoved && (old === null || !isOfCode);
    change[key] = stays ? last : old;
    if (stays || old === last) continue;
    // So the opposite brings it back.
    returned.push(key);
    if (isOfUser && (!isMoved || findAdded(JSON.stringify(Object.values(former)), last)))
      replaced.push(key);
  }
  // With the entries comes back which of them are his: the next undo or redo names no examples of the code.
  next.byUser.push(...(periods[first - 1]?.byUser ?? []));
  kept.losses = kept.losses.filter(({ isOfCode }) => !isOfCode);
  const { made } = between.find((period) => period.made) ?? {};
  await noteLosses(kept, copies, { copy: next.copies[0]!, keys: replaced, change, made });
  // He has looked at the version which he restores, and entered something there.
  const seen = periods.slice(now).find((period) => period.made);
  if (seen) {
    const copy = await copies.add(periods.at(-1)!, present);
    await noteLosses(kept, copies, { copy, keys: seen.byUser, change, made: seen.made });
  }
  await noteMovedLists(kept, copies, { period: next, left, change });
  return change;
}

/** The code that is gone may have moved a list into a database, where this code does not see what has come since. */
async function noteMovedLists(
  kept: Kept,
  copies: Copies,
  { period, left, change }: { period: Period; left: Entries; change: Change },
): Promise<void> {
  const returned = Object.entries(change).filter(
    (one): one is [string, string] =>
      one[1] !== null && one[1] !== left[one[0]] && hasEntries(one[1]),
  );
  if (returned.length === 0) return;
  const stored = await readStoredLists().catch(() => []);
  const now = Object.values({ ...left, ...change }).filter((value) => value !== null);
  for (const [key, value] of returned) {
    const moved = stored.filter((list) => !areOthers(value, list));
    const list = moved.find((one) => !hasOtherForm(value, one)) ?? moved[0];
    const example = list && describeGone(list, { lists: [list], now, before: [value] });
    if (!example) continue;
    const copy = await copies.add(period, { ...left, [key]: list });
    kept.losses.push({ copy, key, example, isInDatabase: true });
  }
}

/** Under these names, code has changed something that no undo has taken back since. */
function listChangedByCode(periods: Period[], since: number): Set<string> {
  const before = [new Set<string>()];
  for (const { byCode, codeReturn: { from = 0, returned = [] } = {} } of periods) {
    const isTakenBack = from >= since;
    const former = before.at(isTakenBack ? periods.findIndex(({ at }) => at >= from) : -1)!;
    before.push(new Set([...former, ...byCode, ...(isTakenBack ? [] : returned)]));
  }
  return before.at(-1)!;
}

interface Replaced {
  copy: number;
  /** The names under which the user has entered something. */
  keys: string[];
  /** What replaces it. */
  change: Change;
  /** What stood there before he did. */
  made: number | undefined;
  isByChoice?: boolean;
}

/** The user is told what he has entered and does not see any more. */
export async function noteLosses(
  kept: Kept,
  copies: Copies,
  { copy, keys, change, made, isByChoice }: Replaced,
): Promise<void> {
  const entries = (await copies.read(copy)) ?? {};
  const madeOf = await copies.read(made);
  const lists = Object.values(entries);
  const now = Object.values({ ...entries, ...change }).filter((value) => value !== null);
  const before = madeOf && Object.values(madeOf);
  for (const key of new Set(keys)) {
    const example = describeGone(entries[key] ?? "", { lists, now, before });
    if (example !== undefined) kept.losses.push({ copy, key, example, isByChoice });
  }
}
