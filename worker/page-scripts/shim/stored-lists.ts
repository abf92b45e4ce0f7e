import { changeInFrameName, frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
import { moduleLoads } from "./hot-updates.ts";
import { beginsAnew, losesEntries } from "./list-loss.ts";

/** An app draws what it has loaded a moment later, and fails then. Some pretend to load for a second. */
const drawMs = 3000;

/** In the storage of the session, before a list's name: when the user has last changed it. */
const enteredPrefix = "morvint-entered:";

/** Has this for later sessions: one ends with the window, and the next day's code may be new. */
const openEntered = () => caches.open("morvint-entered");

async function noteForLater(key: string, time?: number): Promise<void> {
  const all = await openEntered();
  const address = `/${encodeURIComponent(key)}`;
  await (time === undefined ? all.delete(address) : all.put(address, new Response(`${time}`)));
}

async function recallEntered(): Promise<void> {
  const all = await openEntered();
  for (const request of await all.keys()) {
    const name = enteredPrefix + decodeURIComponent(new URL(request.url).pathname.slice(1));
    const time = await (await all.match(request))?.text();
    if (time && sessionStorage.getItem(name) === null) sessionStorage.setItem(name, time);
  }
}

/**
 * A model's new code may save what stands in it, such as an empty list or examples, before it has loaded what the
 * user has entered, or take that for another form than it has. No undo would bring it back. So a list that the user has
 * entered stays until code that knows it saves it. What code deletes is deleted, and an app whose code has not changed
 * since, or not today, may do what it wants, such as begin a new list each day.
 */
export function keepStoredLists(): void {
  const { getItem, setItem } = Storage.prototype;
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  const readAt = new Map<string, number>();
  /** The page shows something else in place of these lists, and so may not save them later either. */
  const kept = new Set<string>();
  /** What the page has replaced as it began. */
  const replaced = new Map<string, string>();
  let usedAt = 0;
  let usedPath = location.pathname;
  let failedAt = 0;

  // Next brings changed code into the page without an address that tells so.
  window.addEventListener("load", () => {
    const { $RefreshHelpers$: helpers } = window as {
      $RefreshHelpers$?: { scheduleUpdate(): void };
    };
    if (!helpers) return;
    const { scheduleUpdate } = helpers;
    helpers.scheduleUpdate = () => {
      window.name = frameNameOf(Date.now());
      scheduleUpdate();
    };
  });

  /** A page that the user has opened by a link, such as the thanks for an order, may well empty his list. */
  const isFollowed =
    load?.type === "navigate" && document.referrer.startsWith(`${location.origin}/`);
  /** When the code was last changed today; 0 if it was not. */
  const changedAt = () => {
    const at = Math.max(changeInFrameName(window.name), ...changedModules().map(changeOf));
    return (isFollowed && at < performance.timeOrigin) || at < new Date().setHours(0, 0) ? 0 : at;
  };
  /** When the page has last got changed code. */
  const updatedAt = () =>
    Math.max(
      0,
      changeInFrameName(window.name) - performance.timeOrigin,
      ...changedModules().map(({ responseEnd }) => responseEnd),
    );
  /** The page has just been loaded or updated, and the user has done nothing in it since. */
  const isBeginning = () =>
    usedAt <= updatedAt() &&
    performance.now() - Math.max(load?.loadEventEnd || performance.now(), updatedAt()) < drawMs;

  const enteredAt = (key: string) => getItem.call(sessionStorage, enteredPrefix + key);
  const setEntered = (key: string, time: number) => {
    if (Math.min(time, Number(enteredAt(key) ?? -1)) < 0) noteForLater(key, time).catch(() => {});
    setItem.call(sessionStorage, enteredPrefix + key, `${time}`);
  };
  const isOfFormerCode = (key: string) => Number(enteredAt(key) ?? Infinity) < changedAt();

  const mayReplace = (key: string, former: string, value: string): boolean => {
    // The user may also have opened another part of the app, which begins then.
    const isOwn = isBeginning() || (!readAt.has(key) && location.pathname !== usedPath);
    // Where new code has moved the user's list from, an older version would begin an empty one. Back in the new code,
    // that would be moved over the user's.
    if (!former) return !(isOwn && value === "[]" && isOfFormerCode(key));
    const isUnaware = () => isOfFormerCode(key) && (isOwn || beginsAnew(former, value));
    if ((kept.has(key) || isUnaware()) && losesEntries(former, value)) {
      if (!kept.has(key)) reportLoss(key);
      return false;
    }
    kept.delete(key);
    return true;
  };

  const noteEntered = (key: string, former: string, value: string) => {
    if (isBeginning()) {
      if (!losesEntries(former, value)) return;
      replaced.set(key, former);
      // What the page replaces for good has not been entered: it is a plan, a game, or loaded from elsewhere.
      setTimeout(() => {
        if (getItem.call(localStorage, key) !== value) return;
        sessionStorage.removeItem(enteredPrefix + key);
        noteForLater(key).catch(() => {});
      }, drawMs);
      return;
    }
    const sinceUse = performance.now() - usedAt;
    if (sinceUse > drawMs) return;
    if (enteredAt(key) !== null || !losesEntries(former, value))
      setEntered(key, Date.now() - sinceUse);
  };

  const reportLoss = (key: string) => {
    kept.add(key);
    const triedAt = performance.now();
    const loss = describeLoss(key);
    const report = () => {
      if (!kept.has(key) || failedAt > triedAt) return;
      // Wherever the user goes from here, and tomorrow, he may come back to this code.
      setEntered(key, -1);
      reportError(loss);
    };
    // A page that has read the list often saves it a moment later, unless it fails: then that is what to mend.
    if ((readAt.get(key) ?? 0) > updatedAt()) setTimeout(report, drawMs);
    else report();
  };

  // A chosen file, which may be a list of customers, comes long after the click.
  for (const type of ["pointerdown", "keydown", "drop", "change"])
    window.addEventListener(
      type,
      ({ isTrusted }) => {
        if (!isTrusted) return;
        usedAt = performance.now();
        usedPath = location.pathname;
      },
      true,
    );

  recallEntered().catch(() => {});

  Storage.prototype.setItem = function (this: Storage, key: string, given: unknown) {
    const value = String(given);
    if (this === localStorage) {
      const former = getItem.call(this, key) ?? "";
      if (!mayReplace(key, former, value)) return;
      noteEntered(key, former, value);
    }
    try {
      setItem.call(this, key, value);
    } catch (error) {
      // The storage is full: the error tells the app's place, and not this one.
      Error.captureStackTrace(error as Error, Storage.prototype.setItem);
      throw error;
    }
  };
  // If the app fails to show the entries, such as by a date that is a text now, they would be gone for good.
  window.addEventListener("error", ({ error }) => {
    if (!(error instanceof Error)) return;
    failedAt = performance.now();
    if (!isBeginning()) return;
    for (const [key, list] of replaced)
      if (losesEntries(list, getItem.call(localStorage, key) ?? ""))
        setItem.call(localStorage, key, list);
  });

  /** What the page has read in its present task. */
  const read = new Map<string, string | null>();
  Storage.prototype.getItem = function (this: Storage, key: string) {
    const value = getItem.call(this, key);
    if (this !== localStorage) return value;
    readAt.set(key, performance.now());
    const first = read.get(key);
    if (first && first !== value && isSecondRun()) return first;
    if (read.size === 0) queueMicrotask(() => read.clear());
    read.set(key, value);
    return value;
  };
}

/**
 * In a development server, React's strict mode runs all effects of a page twice. The one that loads the entries would
 * then find what the one that saves has left, and not what it finds in the published app.
 */
function isSecondRun(): boolean {
  const { stackTraceLimit } = Error;
  Error.stackTraceLimit = Infinity;
  const { stack = "" } = new Error();
  Error.stackTraceLimit = stackTraceLimit;
  return stack.includes("DoubleInvokeEffects");
}

const changedModules = () => moduleLoads().filter(changeOf);

/** When the module was changed, or 0 if it is as the server has found it. */
const changeOf = ({ name, startTime }: PerformanceResourceTiming): number =>
  name.includes(".hot-update.")
    ? performance.timeOrigin + startTime
    : Number(/\?t=(\d+)$/.exec(name)?.[1] ?? 0);

function describeLoss(key: string): Error {
  const error = new Error(
    `The page begins by saving another list over what the user has entered in "${key}" of the browser's storage. That has been kept, and nothing new is saved there until the page reads it for its first state, in the form in which it is stored: useState(() => ...). If the user wants the old entries gone, let the code call localStorage.removeItem first, once.`,
  );
  Error.captureStackTrace(error, Storage.prototype.setItem);
  return error;
}
