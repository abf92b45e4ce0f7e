import { readTextsInCode } from "./hot-updates.ts";
import type { Copies, Entries, Kept, Loss, Period } from "./kept-entries.ts";
import { describeGone, hasEntries, standsIn } from "./list-loss.ts";

const maxPages = 50;

/** The name of the list that code has moved to a new name, with all that it holds. */
export const findMoved = (entries: Entries, list: string): string | undefined =>
  Object.keys(entries).find(
    (name) => hasEntries(entries[name]!) && standsIn(entries[name]!, [list]),
  );

/** Any other value is a setting, such as the colours of the page, and a list in its place would break the app. */
const mayBecomeList = (stored: string) => /^(?:[[{]|(?:"")?$)/.test(stored);

/** Another page of the app may look there, or this one later. Some names end with a day or an id. */
const isNamedIn = (texts: string[], name: string) =>
  texts.some((text) => text === name || (/[-_:./]$/.test(text) && name.startsWith(text)));

interface Page {
  period: Period;
  path: string;
  /** What it has read as it began. */
  names: string[];
  present: Entries;
}

/**
 * New code may look for the entries under another name, and so does the former code after an undo, once the newer one has
 * moved them. They are still in the storage, but the app does not show them. So a copy is kept that has them under the name
 * where this page looks, and the user is told of it.
 */
export async function noteRenamed(
  kept: Kept,
  copies: Copies,
  { period, path, names, present }: Page,
): Promise<void> {
  // Code that fails as it begins. The next one is compared with what the user has seen.
  if (names.length === 0) return;
  const { at } = period;
  const { pages = [], moved = {} } = kept;
  const known = pages.find((page) => page.path === path && page.at === at);
  if (known) {
    known.names = [...new Set([...known.names, ...names])];
    return;
  }
  const former = pages.findLast((page) => page.path === path)?.names ?? [];
  kept.pages = [...pages, { path, at, names }].slice(-maxPages);
  const lists = Object.values(present);
  const now = names.map((name) => present[name] ?? "");
  const isNew = (name: string) =>
    !former.includes(name) &&
    mayBecomeList(present[name] ?? "") &&
    !hasEntries(present[name] ?? "");
  const renamed: Entries = {};
  const losses: Omit<Loss, "copy">[] = [];
  for (const from of former) {
    const list = present[from] ?? "";
    if (names.includes(from) || !hasEntries(list)) continue;
    const hasMoved = (name: string) => moved[from] === name || moved[name] === from;
    // Where the list has two names already, the user misses only what he has entered under the other one since.
    const isLatest = (name: string) =>
      kept.periods
        .findLast(
          ({ byUser, made }, n, all) =>
            all[n] !== period && made && (byUser.includes(from) || byUser.includes(name)),
        )
        ?.byUser.includes(from);
    const key = names
      .filter((name) => renamed[name] === undefined)
      .find((name) => (hasMoved(name) ? isLatest(name) : isNew(name)));
    const example = describeGone(list, { lists, now });
    if (key === undefined || example === undefined) continue;
    if (!hasMoved(key) && isNamedIn(await readTextsInCode(), from)) continue;
    renamed[key] = list;
    moved[key] = from;
    losses.push({ key, from, example });
  }
  if (losses.length === 0) return;
  kept.moved = moved;
  const copy = await copies.add(period, { ...present, ...renamed });
  kept.losses.push(...losses.map((loss) => ({ copy, ...loss })));
}
