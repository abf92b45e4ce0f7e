import { areOthers, losesMost } from "./list-loss.ts";

/** What stood in the browser's storage before it was first replaced after a change of the code. */
export interface KeptEntries {
  /** Its name there. */
  key: string;
  /** When the code was changed. */
  at: number;
  /** Null if there was nothing. */
  value: string | null;
  /** What changed code has put there by itself. None if the user has changed it. */
  made?: string | null;
  /** Changed code has left out some of it. False once the user has said that he does not miss it. */
  isLost?: boolean;
  /** The change of the code for which he has told to bring it back. */
  wantedAt?: number;
  /** An undo of the code since then has replaced it: a redo returns it. */
  undoneSince?: number;
  /** The same as the redo calls it, if that has another name for it. */
  redoSince?: number;
  /** The value has what the user has entered since it and what replaced it had the same entries. */
  hasOwn?: boolean;
  /** So has what replaced it. */
  hasMadeOwn?: boolean;
  /** It holds what the user has done in other code. He may have it in place of what is there. */
  isOffered?: boolean;
  /** A list of one entry that he has added there. The question names it, and not what code has made of the others. */
  added?: string;
}

/** Those of each name. An undo of more than these is rare. */
const maxOfKey = 10;

const name = "morvint-kept";
const address = "/entries";

/** In the storage of the session: what the page has just replaced, since code may load it anew at once. */
const waitingName = "morvint-replaced";

const readWaiting = () => JSON.parse(sessionStorage.getItem(waitingName) ?? "[]") as KeptEntries[];

/** What it had no room for, such as lists with photos, and all that was replaced after that. */
let waitingHere: KeptEntries[] = [];

export function noteReplaced(kept: KeptEntries): void {
  try {
    if (waitingHere.length === 0) {
      sessionStorage.setItem(waitingName, JSON.stringify([...readWaiting(), kept]));
      return;
    }
  } catch {
    // Only the page holds it until it is kept.
  }
  waitingHere.push(kept);
  void keepWaiting();
}

/** The page may be loaded anew after that. */
export async function keepWaiting(): Promise<void> {
  if (waitingHere.length > 0) await changeKept((all) => all);
}

/** Several windows may show the app, and the next day's code may be new: so the browser has them, and no page. */
export const changeKept = (change: (all: KeptEntries[]) => KeptEntries[]): Promise<void> =>
  navigator.locks.request(name, async () => {
    const cache = await caches.open(name);
    const all = ((await (await cache.match(address))?.json()) ?? []) as KeptEntries[];
    const waiting = readWaiting();
    const here = waitingHere.length;
    const next = change([...waiting, ...waitingHere].reduce(addKept, all)).filter(
      ({ key }, n, list) => list.slice(n + 1).filter((one) => one.key === key).length < maxOfKey,
    );
    if (JSON.stringify(next) !== JSON.stringify(all)) await cache.put(address, Response.json(next));
    if (waiting.length > 0)
      sessionStorage.setItem(waitingName, JSON.stringify(readWaiting().slice(waiting.length)));
    waitingHere = waitingHere.slice(here);
  });

function addKept(all: KeptEntries[], kept: KeptEntries): KeptEntries[] {
  const { key, at, value, made, isLost } = kept;
  const last = all.findLast((one) => one.key === key && one.at === at);
  if (!last) {
    const source = all.findLast((one) => one.key === key && one.made === value);
    // What code has put in the place of something that he does not miss is not his, such as the news of today.
    const isOfApp = source?.isLost === false && areOthers(source.value ?? "", value ?? "");
    // What he has just got back may be gone again by a later file of the same change.
    return [...all, { ...kept, isLost: !isOfApp && isLost, wantedAt: source?.wantedAt }];
  }
  if (made !== undefined && value === (last.made === undefined ? last.value : last.made)) {
    // What code deletes is deleted, until an undo.
    const judged = made === null ? undefined : (last.isLost ?? isLost);
    return all.map((one) => (one === last ? { ...last, made, isLost: judged } : one));
  }
  // What else code changes after the user has is its own work, such as to take away old orders. So is what he does not
  // miss for the second time: a plan may begin anew each day.
  const notMissed = all.filter((one) => one.key === key && one.at === at && one.isLost === false);
  const isAsked = isLost && notMissed.length < 2 && losesMost(value ?? "", made ?? "");
  return isAsked ? [...all, kept] : all;
}
