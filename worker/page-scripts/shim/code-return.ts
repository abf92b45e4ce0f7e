import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import {
  type Copies,
  type Entries,
  type Kept,
  type Period,
  findLacking,
  periodOf,
  readStorage,
  withoutNumbers,
} from "./kept-entries.ts";
import { bringStoresBack, readReplacedStores, readStoredLists } from "./kept-stores.ts";
import { findMissing, hasOtherForm } from "./stored-form.ts";

export interface Returned {
  /** What is to stand there, unless all stays. */
  entries?: Entries | undefined;
  /** What stood there as the code returned. */
  left?: Entries;
  /** Whether the page has to begin anew all the same. */
  isNew?: boolean;
}

/**
 * Code that is there again goes on with each list that has the form in which this code had left it. One to which newer
 * code has given another form, or from which it has taken entries by itself, is as this code had left it again. What the
 * user has entered there since then can come back.
 */
export async function followCode(
  kept: Kept,
  copies: Copies,
  codeReturn: CodeReturn,
): Promise<Returned> {
  const { since, isLook, leaves, brings, at } = codeReturn;
  const { periods } = kept;
  // Of two pages that are told, the first one has done it.
  if (periods.some((period) => period.codeReturn?.at === at)) return {};
  // Two versions may have the same files.
  if (brings !== undefined && brings === leaves) return {};
  const present = readStorage();
  if (!periods.some((period) => period.at >= at)) await copies.add(periodOf(kept, at), present);
  const now = periods.findIndex((period) => period.at >= at);
  const next = periods[now]!;
  next.codeReturn = codeReturn;
  const left = (await copies.read(next.copies[0])) ?? present;
  // The code that is gone may have had no time to begin.
  if (kept.unjudged !== next.copies[0]) await judgeCode(kept, copies, left, periods[now - 1]?.at);
  else kept.generation = next.generation;
  next.generation = kept.generation;

  const { opposite, between } = findReturned(periods, now, codeReturn);
  const former = await copies.read(between[0]?.copies[0]);
  const stores = isLook ? [] : await readReplacedStores(opposite?.at ?? since);
  const isOther =
    stores.some((one) => hasOtherForm(one.former, one.present)) ||
    (former && hasOtherForm(former, left));
  const isTaken = between[0] && between[0].generation !== next.generation;
  const isUsed = between.some((period) => period.isUsed);
  // As he went on with a version at which he had looked, or before this page heard of the return.
  if (next.isUsed && !isLook) kept.lacking.push(await copies.add(next, present));
  next.wasUsed = isUsed;
  // What comes back with a redo, the next undo takes out of his sight again.
  if (opposite?.wasUsed) next.isUsed = true;
  let entries: Entries | undefined = left;
  if (former) {
    entries = shareEntries(
      { entries: former, names: between[0]!.names },
      { entries: left, names: next.names },
    );
    // The user himself may have corrected or deleted what is missing in a list that has kept its form.
    const generation = Math.min(between[0]!.generation, next.generation);
    const isMissing = (one: string, other: string | undefined, name: string) =>
      hasOtherForm(one, other) ||
      (((isTaken && kept.taken[name]! > generation) || other === undefined) &&
        findMissing(one, other).length > 0);
    if (isOther || isTaken) entries = returnMissing(former, entries, isMissing);
    // Of a list that is newer, nobody knows whether an older version can read it.
    if (isLook)
      entries = Object.fromEntries(Object.entries(entries).filter(([name]) => name in former));
  }
  let isNew = false;
  if (isOther || isTaken) {
    kept.generation = between[0]?.generation ?? kept.generation;
    const storesLeft = await bringStoresBack(stores.map(({ key }) => key));
    isNew = storesLeft !== undefined;
    if (isUsed && storesLeft !== undefined) kept.lacking.push(storesLeft);
  }
  if (entries && !isLook) {
    // What the newer code had taken has just come back. The rest the user has taken away himself.
    if (isOther || isTaken)
      kept.lacking = kept.lacking.filter((copy) => copy !== between[0]?.copies[0]);
    if (isUsed) kept.lacking.push(next.copies[0]!);
    const saved = between.flatMap((period) => period.saved ?? []);
    next.isReplaced = saved.some((name) => entries[name] !== left[name]);
    for (const moved of isUsed && former ? await findMoved(former, left, entries) : [])
      kept.lacking.push(await copies.add(next, { ...entries, ...moved }));
    kept.unjudged = await copies.add(next, entries);
    kept.names = between[0]?.names ?? kept.names;
  }
  return { entries, left, isNew };
}

/** Each list of which something is missing comes back whole. What else the user has entered since then stays. */
export const returnMissing = (
  former: Entries,
  present: Entries,
  isMissing: (one: string, other: string | undefined, name: string) => boolean,
): Entries => ({
  ...present,
  ...Object.fromEntries(
    Object.entries(former).filter(([name, list]) => isMissing(list, present[name], name)),
  ),
});

/** Finds what changed code has taken away by itself as it began, and notes what the user misses of that. */
export async function judgeCode(
  kept: Kept,
  copies: Copies,
  present: Entries,
  since = Infinity,
): Promise<void> {
  const { unjudged, isWanted } = kept;
  if (unjudged === undefined) return;
  kept.unjudged = undefined;
  kept.isWanted = false;
  const { changed, missing } = findLacking((await copies.read(unjudged)) ?? {}, present);
  const stores = await readReplacedStores(since);
  const now = [present, ...stores.map((one) => one.present)];
  const taken = stores.filter((one) => findMissing(one.former, now).length > 0);
  if (missing.length + taken.length === 0) return;
  kept.generation = Date.now();
  for (const name of Object.keys(changed)) kept.taken[name] = kept.generation;
  kept.lacking.push(...taken.map(({ key }) => key[0]));
  // Code may have moved a list into a database.
  const stored = await readStoredLists().catch(() => []);
  if (findMissing(missing, stored).length > 0) kept.lacking.push(unjudged);
  if (isWanted) reportError(describeLoss(Object.keys(changed).join(", ")));
}

/** Begins with what the user understands, and goes on for the model. */
function describeLoss(key: string): Error {
  const error = new Error(
    `Your entries can't come back yet: the app replaces them whenever it opens. The page begins by saving another list over what the user has entered in "${key}" of the browser's storage. Let it read the list for its first state, in the form in which it is stored: useState(() => ...).`,
  );
  Error.captureStackTrace(error, Storage.prototype.setItem);
  return error;
}

/** What has come since the code was last there that returns now. The first of these periods has found what it had left. */
function findReturned(periods: Period[], now: number, { since, isRedo, brings }: CodeReturn) {
  // Any version may follow any other, and answers may have changed it since it was there again.
  const isEndOfVersion = (n: number) =>
    brings !== undefined &&
    [periods[n]!.codeReturn?.leaves, periods[n - 1]?.codeReturn?.brings].includes(brings);
  // A redo takes back its undo, and the next undo that redo.
  const opposite = periods.findLastIndex(
    ({ codeReturn: other }, n) =>
      n <= now && (isEndOfVersion(n) || (other?.isRedo === !isRedo && other.since === since)),
  );
  const first =
    opposite >= 0 || isRedo ? opposite : periods.findIndex((period) => period.at >= since);
  return { opposite: periods[opposite], between: first < 0 ? [] : periods.slice(first, now) };
}

interface State {
  entries: Entries;
  names: string[];
}

/**
 * What stands under a name that only one of two versions knows goes and comes with that version: the next answer may use
 * the name for something else.
 */
function shareEntries(returning: State, leaving: State): Entries {
  const knows = ({ entries, names }: State, name: string) =>
    name in entries || names.length === 0 || names.includes(withoutNumbers(name));
  const all = { ...returning.entries, ...leaving.entries };
  return Object.fromEntries(
    Object.keys(all)
      .filter((name) => knows(returning, name))
      .map((name) => [name, (knows(leaving, name) ? leaving : returning).entries[name]])
      .filter((one): one is [string, string] => one[1] !== undefined),
  );
}

/** Newer code may have moved a list to another name, or into a database, where this code does not look. */
async function findMoved(former: Entries, left: Entries, back: Entries): Promise<Entries[]> {
  const gone = Object.entries(left).filter(([name]) => !(name in back));
  const lists = [...gone.map(([, list]) => list), ...(await readStoredLists().catch(() => []))];
  const isOf = (value: string) => (list: string) =>
    value === "[]" ||
    (!hasOtherForm(value, list) && findMissing(value, list).length < findMissing(value, "").length);
  return Object.entries(former).flatMap(([name, value]) =>
    lists.filter(isOf(value)).map((list) => ({ [name]: list })),
  );
}
