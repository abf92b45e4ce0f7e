import { moduleLoads } from "./hot-updates.ts";

/** An app draws what it has loaded a moment later, and fails then. Some pretend to load for a second. */
const drawMs = 3000;

/** Lists without entries, also several in one object. */
const empty = /^[[{](?:[[\]{},]|"\w+":)*$/;

const isRecord = (value: unknown): value is object => typeof value === "object" && value !== null;

function parse(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

/** What stands in the lists of a stored value: its texts, or its numbers if it has only these. */
function entriesOf(json: string): Set<unknown> {
  const texts = new Set();
  const numbers = new Set();
  const collect = (value: unknown, isInList: boolean): void => {
    if (isRecord(value))
      for (const one of Object.values(value)) collect(one, isInList || Array.isArray(value));
    else if (isInList && value) (typeof value === "string" ? texts : numbers).add(value);
  };
  collect(parse(json), false);
  return texts.size > 0 ? texts : numbers;
}

const empties = (former: string, value: string) =>
  empty.test(value) && former.length > value.length;

/** Whether most entries are gone, and not only changed or brought into another form. */
function loses(former: string, value: string): boolean {
  const entries = [...entriesOf(former)];
  const others = entriesOf(value);
  return (
    entries.length > 0 && entries.filter((one) => others.has(one)).length <= entries.length / 2
  );
}

/** Its lists stand under these names. A page that has read them may empty them, such as those of yesterday. */
function formOf(json: string): string {
  const value = parse(json);
  return Array.isArray(value) || !isRecord(value) ? typeof value : Object.keys(value).join();
}

/** What a page has saved in place of the entries, or null. It stands in the storage unless it is `waiting`. */
interface Loss {
  former: string;
  waiting?: { value: string | null; error: Error; isMeant: boolean };
}

/**
 * Many apps save what stands in their code, such as an empty list or examples, before they have loaded what the
 * user has entered, or take that for another form than it has. React's strict mode runs all effects of a page
 * twice, so that a second load finds what the first one has saved. And some fail to show the entries. They would
 * be gone for good. So what a page saves by itself, as soon as it begins, does not replace them at once.
 */
export function keepStoredLists(): void {
  const { getItem, setItem, removeItem } = Storage.prototype;
  const readAt = new Map<string, number>();
  const losses = new Map<string, Loss>();
  /** What the page does not know, and would replace later on. */
  const kept = new Set<string>();
  const isFromLink = URL.parse(document.referrer)?.origin === location.origin;
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  /** When and where the user has last done something. He may have followed a link that ends his order. */
  let usedAt = isFromLink && load?.type === "navigate" ? drawMs : -1;
  let usedPath = location.pathname;

  const loadedAt = () => load?.loadEventEnd || performance.now();
  /** When the page, once loaded, has last got a changed module. */
  const updatedAt = () =>
    lastOf(moduleLoads().filter((module) => module.startTime > loadedAt() && isChanged(module)));
  const hasJustBegun = () => {
    const begunAt = usedAt < 0 ? Math.max(loadedAt(), lastOf(moduleLoads())) : updatedAt();
    return begunAt > usedAt && performance.now() - begunAt < drawMs;
  };

  const keep = (key: string, error: Error) => {
    kept.add(key);
    readAt.delete(key);
    reportError(error);
  };

  const settle = (key: string, loss: Loss) => {
    if (losses.get(key) !== loss) return;
    losses.delete(key);
    if (!loss.waiting) return;
    const { value, error, isMeant } = loss.waiting;
    if (!isMeant) keep(key, error);
    else if (value === null) removeItem.call(localStorage, key);
    else setItem.call(localStorage, key, value);
  };

  /** Returns false if the value must not be saved, or the list not removed, or not yet. */
  const mayReplace = (key: string, value: string | null): boolean => {
    const former = getItem.call(localStorage, key);
    losses.delete(key);
    if (former === null || former === value) return true;
    const time = readAt.get(key);
    const isUnread = time === undefined;
    const isBeginning = (isUnread && location.pathname !== usedPath) || hasJustBegun();
    // To compare all entries takes long, and an app may save with each letter that the user types.
    const isCompared = isBeginning || kept.has(key);
    const isLoss =
      value === null
        ? isCompared && !hasMoved(key, former)
        : empties(former, value) || (isCompared && loses(former, value));
    if (!isLoss) {
      kept.delete(key);
      return true;
    }
    if (kept.has(key) && isUnread) return false;
    const loss: Loss = { former };
    if (isBeginning) {
      const error = describeLoss(key);
      if (isUnread || time < updatedAt()) {
        keep(key, error);
        return false;
      }
      // It may empty what it has read, such as the list of yesterday, but not since its code has changed.
      const isNew = moduleLoads().some((module) => isChanged(module, new Date().setHours(0, 0)));
      const isMeant = !kept.has(key) && !isNew && formOf(former) === formOf(value ?? former);
      loss.waiting = { value, error, isMeant };
    }
    losses.set(key, loss);
    setTimeout(settle, drawMs, key, loss);
    return !loss.waiting;
  };

  for (const type of ["pointerdown", "keydown", "drop"])
    window.addEventListener(
      type,
      ({ isTrusted }) => {
        if (!isTrusted) return;
        usedAt = performance.now();
        usedPath = location.pathname;
        for (const [key, loss] of losses) if (loss.waiting) settle(key, loss);
      },
      true,
    );
  window.addEventListener("error", ({ error }) => {
    if (!(error instanceof Error)) return;
    for (const [key, { former }] of losses) setItem.call(localStorage, key, former);
    losses.clear();
  });

  Storage.prototype.getItem = function (this: Storage, key: string) {
    if (this === localStorage) readAt.set(key, performance.now());
    return getItem.call(this, key);
  };
  Storage.prototype.setItem = function (this: Storage, key: string, value: string) {
    if (this === localStorage && !mayReplace(key, value)) return;
    try {
      setItem.call(this, key, value);
    } catch (error) {
      // The storage is full: the error tells the app's place, and not this one.
      Error.captureStackTrace(error as Error, Storage.prototype.setItem);
      throw error;
    }
  };
  Storage.prototype.removeItem = function (this: Storage, key: string) {
    if (this !== localStorage || mayReplace(key, null)) removeItem.call(this, key);
  };
  Storage.prototype.clear = function (this: Storage) {
    for (const key of Object.keys(this)) this.removeItem(key);
  };
}

/** Whether it holds no entries, or they stand under another name by now. */
const hasMoved = (key: string, former: string) =>
  !loses(former, "") ||
  Object.entries(localStorage).some(
    ([other, value]) => other !== key && !loses(former, value as string),
  );

const lastOf = (loads: PerformanceResourceTiming[]) =>
  Math.max(0, ...loads.map(({ responseEnd }) => responseEnd));

/** Since its server began, or since a time. */
const isChanged = ({ name }: PerformanceResourceTiming, since = 0) =>
  name.includes(".hot-update.") || Number(/\?t=(\d+)$/.exec(name)?.[1]) > since;

function describeLoss(key: string): Error {
  const error = new Error(
    `The page begins by replacing or deleting what the user has entered in "${key}" of the browser's storage. It has been kept, and nothing new is saved there until the page reads it for its first state, in the form in which it is stored: useState(() => ...).`,
  );
  Error.captureStackTrace(error, Storage.prototype.setItem);
  return error;
}
