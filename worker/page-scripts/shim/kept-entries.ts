import { followChanges, losesEntries } from "./list-loss.ts";

/** What stood in the browser's storage before changed code has replaced it. */
export interface KeptEntries {
  /** Its name there. */
  key: string;
  /** Empty if there was nothing. */
  value: string;
  /** What the page has put there; null if it has deleted it. */
  by: string | null;
  at: number;
  /** The user is not asked whether he misses them: code has deleted them, or he has answered. */
  isSettled?: boolean;
  /** The page has replaced them as the user did something there, so that no undo of the code takes it back. */
  isOfUse?: boolean;
  /** An undo of the code since then has replaced them: the same again is a redo. */
  undoneSince?: number;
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
      ({ key, value, by }, n, list) =>
        value !== by && list.slice(n + 1).filter((one) => one.key === key).length < maxOfKey,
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
  const last = all.findLast(({ key, undoneSince }) => key === kept.key && !undoneSince);
  if (!last || last.at < changedAt || (!last.value && kept.value)) return [...all, kept];
  const isAnswered = last.isSettled && kept.by !== null && last.by !== kept.value;
  if (kept.isOfUse || isAnswered) return all;
  const value = recall([last], kept.value, "former")!;
  return all.map((one) => (one === last ? { ...last, value, by: kept.by } : one));
}

/** Whether the user may miss them. */
export const isMissing = ({ value, by, isSettled }: KeptEntries, current: string | null): boolean =>
  !isSettled && losesEntries(value, by ?? "") && losesEntries(value, current ?? "");

/** What stood there before the page has replaced it, once or several times, with all that the user has done since. */
export const recall = (kept: KeptEntries[], current: string | null, form: "former" | "present") =>
  kept.reduceRight((now, { value, by }) => {
    if ((now ?? "") === (by ?? "") && form === "former") return value;
    return value ? followChanges(value, by, now ?? "", form) : now;
  }, current);
