import { followChanges, hasEntriesOf, losesEntries } from "./list-loss.ts";

/** What the user had entered in a list of the browser's storage, before changed code replaced that by itself. */
export interface KeptEntries {
  /** The list's name. */
  key: string;
  value: string;
  /** What the page has put there; null if it has deleted the list. */
  by: string | null;
  /** The page may well mean it, so that only an undo brings them back. */
  isMeant: boolean;
  /** The page has not read them before, so what it has put there can't hold them, even with the same names. */
  isUnread?: boolean;
  at: number;
  /** An undo of the code since then has replaced them: the same again is a redo. */
  undoneSince?: number;
}

/** Those of each list, the oldest first. An undo of more than these is rare. */
const maxOfList = 5;

/** Outlasts the session: one ends with the window, and the next day's code may be new. */
let all: KeptEntries[] = [];

const cacheName = "morvint-kept";
const address = "/entries";

/** One change after another, or an older one could be written last. */
let saved = Promise.resolve().then(async () => {
  const cache = await caches.open(cacheName);
  const former = (await (await cache.match(address))?.json()) as KeptEntries[] | undefined;
  all.unshift(...(former ?? []));
  return cache;
});

saved.catch(() => {});

export const whenSaved = (): Promise<unknown> => saved;

export const keptEntries = (key?: string): KeptEntries[] =>
  all.filter((kept) => key === undefined || kept.key === key);

/** Puts one in the place of others. */
export function replaceKept(former: KeptEntries[], kept?: KeptEntries): void {
  all = all.filter((one) => !former.includes(one));
  if (kept && kept.value !== kept.by) all.push(kept);
  const ofList = keptEntries(kept?.key);
  if (kept && ofList.length > maxOfList) all = all.filter((one) => one !== ofList[0]);
  saved = saved.then(async (cache) => {
    await cache.put(address, Response.json(all));
    return cache;
  });
  saved.catch(() => {});
}

export const isMissing = ({ value, isUnread }: KeptEntries, current: string | null): boolean =>
  losesEntries(value, current ?? "") || (Boolean(isUnread) && !hasEntriesOf(value, current ?? ""));

export const isMistake = (kept: KeptEntries): boolean => !kept.isMeant && isMissing(kept, kept.by);

/** What the page replaces after that is its own, unless the user has gone on with it, or an undo or a redo has. */
export function keepEntries(entries: KeptEntries, changedAt: number): void {
  const { key, value, by } = entries;
  const last = keptEntries(key).findLast(({ undoneSince }) => undoneSince === undefined);
  const isOwn = last && (last.by === value || value === "");
  const isPart = last && last.at >= changedAt && !losesEntries(value, by ?? "");
  if (isOwn && (isMistake(last) || isPart)) replaceKept([last], { ...last, by });
  else if (value) replaceKept([], entries);
}

/** What stood in a list before the page has replaced it, once or several times, with all that the user has done since. */
export const recall = (kept: KeptEntries[], current: string | null, form: "former" | "present") =>
  kept.reduceRight(
    (now, { value, by }) => (now === by ? value : followChanges(value, by, now ?? "", form)),
    current,
  );
