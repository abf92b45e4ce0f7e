import { followChanges, losesEntries } from "./list-loss.ts";

/** What stood in the browser's storage before changed code has replaced it. */
export interface KeptEntries {
  /** Its name there. */
  key: string;
  /** Empty if there was nothing. */
  value: string;
  /** What the changed code has put there by itself; null if it has deleted it. None if there was another reason. */
  by?: string | null;
  at: number;
  /** The user is not asked whether he misses them: code has deleted them, or he has answered. */
  isSettled?: boolean;
  /** An undo of the code since then has replaced them: the same again is a redo. */
  undoneSince?: number;
  /** An undo has left out what the user had done, or a redo has returned that. */
  isUnclear?: boolean;
  /**
   * They hold what the user has done, in a form that the code in the app may not know. He may have them instead of those
   * that are there. That changes none of the others here.
   */
  isOffered?: boolean;
}

/** Those of each name, the oldest first. An undo of more than these is rare. */
const maxOfKey = 5;

const name = "morvint-kept";
const address = "/entries";

/** In the storage of the session: what the page has just replaced, since code may load it anew at once. */
const waitingName = "morvint-replaced";

const readWaiting = () =>
  JSON.parse(sessionStorage.getItem(waitingName) ?? "[]") as [KeptEntries, number][];

/** Several windows may show the app, and the next day's code may be new: so the browser has them, and no page. */
export const changeKept = (change: (all: KeptEntries[]) => KeptEntries[]): Promise<void> =>
  navigator.locks.request(name, async () => {
    const cache = await caches.open(name);
    const all = ((await (await cache.match(address))?.json()) ?? []) as KeptEntries[];
    const waiting = readWaiting();
    const present = waiting.reduce((now, [kept, changedAt]) => addKept(now, kept, changedAt), all);
    const next = change(present).filter(
      (kept, n, list) =>
        kept.isOffered ||
        (kept.value !== kept.by &&
          list.slice(n + 1).filter((one) => one.key === kept.key && !one.isOffered).length <
            maxOfKey),
    );
    if (JSON.stringify(next) !== JSON.stringify(all)) await cache.put(address, Response.json(next));
    if (waiting.length > 0)
      sessionStorage.setItem(waitingName, JSON.stringify(readWaiting().slice(waiting.length)));
  });

export function noteReplaced(kept: KeptEntries, changedAt: number): Promise<void> {
  try {
    sessionStorage.setItem(waitingName, JSON.stringify([...readWaiting(), [kept, changedAt]]));
    return changeKept((all) => all);
  } catch {
    // It has no room for so much.
    return changeKept((all) => addKept(all, kept, changedAt));
  }
}

/** Adds what the page has replaced, once for each change of the code. */
function addKept(all: KeptEntries[], kept: KeptEntries, changedAt: number): KeptEntries[] {
  const last = all.findLast((one) => one.key === kept.key && !one.undoneSince && !one.isOffered);
  if (!last || last.at < changedAt || (!last.value && kept.value)) return [...all, kept];
  const isAnswered = last.isSettled && last.by !== undefined && kept.by !== null;
  if (kept.by === undefined || (isAnswered && last.by !== kept.value)) return all;
  const { value, isUnclear } = takeBack([last], kept.value);
  if (isUnclear) return losesEntries(kept.value, kept.by ?? "") ? [...all, kept] : all;
  return all.map((one) => (one === last ? { ...last, value, by: kept.by } : one));
}

/** Whether the user may miss them. */
export const isMissing = (kept: KeptEntries, current: string | null): boolean =>
  !kept.isSettled &&
  !kept.isOffered &&
  losesEntries(kept.value, kept.by ?? "") &&
  losesEntries(kept.value, current ?? "");

/**
 * What stood there before the page has replaced it, once or several times, with what the user has done since. That is
 * left out where the code that knows the former entries may not understand it.
 */
export const takeBack = (kept: KeptEntries[], current: string) =>
  kept.reduceRight(
    (now, { value, by }) => {
      if (by !== undefined && now.value === (by ?? "")) return { ...now, value };
      if (by !== undefined && !value) return now;
      const merged = followChanges(value, by ?? null, now.value);
      const isUnclear = by === undefined || merged.isUnclear;
      return isUnclear ? { value, isUnclear } : { ...now, value: merged.value };
    },
    { value: current, isUnclear: false },
  );
