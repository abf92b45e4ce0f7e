import { changeInFrameName, frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
import { onPanelMessages } from "../panel.ts";
import { moduleLoads } from "./hot-updates.ts";
import {
  forgetEntries,
  hasGoneOn,
  keepEntries,
  type KeptEntries,
  keptEntries,
  whenSaved,
} from "./kept-entries.ts";
import { beginsAnew, haveOneForm, joinEntries, losesEntries } from "./list-loss.ts";

/** An app draws what it has loaded a moment later, and fails then. Some pretend to load for a second. */
const drawMs = 3000;

/** The scripts of one change come one after another. */
const updateMs = 300;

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
 * user has entered, or take that for another form than it has. Nobody can tell this from a page that empties a list
 * with good reason, as the thanks for an order does. So the page may save what it wants, and what the user had entered
 * is kept beside it. Once the code has changed again, lost entries are there again, and after an undo all is as the
 * former code has left it.
 */
export function keepStoredLists(): void {
  const { getItem, setItem, removeItem, clear } = Storage.prototype;
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  /** What the page has replaced as it began. */
  const replaced = new Map<string, string>();
  let usedAt = 0;
  let usedPath = location.pathname;
  let failedAt = 0;
  let isLeaving = false;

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
      noteUpdate();
    };
  });

  /** When the code was last changed; 0 if it was not. */
  const changedAt = () =>
    Math.max(changeInFrameName(window.name), ...changedModules().map(changeOf), 0);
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

  /** Keeps what new code replaces by itself, and returns whether it does. */
  const keepReplaced = (key: string, former: string, value: string | null): boolean => {
    if (!(former || keptEntries(key).length > 0) || !isOfFormerCode(key)) return false;
    const isLost = losesEntries(former, value ?? "");
    // The user may also have opened another part of the app, which begins then.
    const isOwn = isBeginning() || (isLost && location.pathname !== usedPath);
    if (!isOwn && !(isLost && beginsAnew(former, value ?? ""))) return false;
    // Some apps begin a new list each day.
    const isMeant = value === null || changedAt() < new Date().setHours(0, 0);
    const by = isOwn ? value : undefined;
    keepEntries({ key, value: former, by, isMeant }, Number(enteredAt(key)));
    if (isLost && !isMeant) setTimeout(reportLoss, drawMs, key, describeLoss(key), Date.now());
    return true;
  };

  const noteEntered = (key: string, former: string, value: string) => {
    forgetEntries(...keptEntries(key).filter((kept) => !losesEntries(kept.value, former)));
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

  /** Of a page that the user has opened by a link, nobody knows: it may be the thanks for an order. */
  const isFollowed =
    load?.type === "navigate" && document.referrer.startsWith(`${location.origin}/`);
  // A page that has read the list often saves it a moment later, unless it fails: then that is what to mend.
  const reportLoss = (key: string, loss: Error, at: number) => {
    const current = getItem.call(localStorage, key) ?? "";
    const isLost = keptEntries(key).some(({ value }) => losesEntries(value, current));
    if (isLost && !isFollowed && failedAt + performance.timeOrigin < at) reportError(loss);
  };

  /** Gives the page what it had before the code that replaced it; after an undo, in its former form, too. */
  const returnEntries = (isUndone: boolean) => {
    for (const key of new Set(keptEntries().map((kept) => kept.key))) {
      const current = getItem.call(localStorage, key);
      /** The user has added some where these were missing. */
      const isMore = (kept: KeptEntries) =>
        current !== null && current !== kept.by && hasGoneOn(kept, Number(enteredAt(key)));
      /** The page has saved the list in the form in which it can read one. */
      const isKnown = ({ value }: KeptEntries) => haveOneForm(value, current ?? value);
      const isDue = ({ value, by, isMeant, at }: KeptEntries) =>
        (isUndone && current === by) ||
        (!isMeant && at < changedAt() && losesEntries(value, current ?? ""));
      const due = keptEntries(key).filter(isDue);
      const returned = due.find(isKnown) ?? due.find(({ by }) => by === current);
      if (!returned) continue;
      const { value } = returned;
      isLeaving = true;
      setItem.call(localStorage, key, isMore(returned) ? joinEntries(value, current!) : value);
      setEntered(key, -1);
      forgetEntries(returned);
    }
    if (isLeaving) void whenSaved().finally(() => location.reload());
  };
  let check: ReturnType<typeof setTimeout>;
  const noteUpdate = () => {
    clearTimeout(check);
    check = setTimeout(returnEntries, updateMs, false);
  };
  void whenSaved().then(noteUpdate);
  new PerformanceObserver(noteUpdate).observe({ type: "resource" });
  onPanelMessages({ "morvint-code-went-back": () => returnEntries(true) });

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

  let isRecalled = false;
  const recalled = recallEntered()
    .catch(() => {})
    .finally(() => (isRecalled = true));

  Storage.prototype.setItem = function (this: Storage, key: string, given: unknown) {
    const value = String(given);
    if (this === localStorage) {
      if (isLeaving) return;
      const former = getItem.call(this, key) ?? "";
      const note = () => keepReplaced(key, former, value) || noteEntered(key, former, value);
      // What the page does at once in a new session.
      if (former !== value) void (isRecalled ? note() : recalled.then(note));
    }
    try {
      setItem.call(this, key, value);
    } catch (error) {
      // The storage is full: the error tells the app's place, and not this one.
      Error.captureStackTrace(error as Error, Storage.prototype.setItem);
      throw error;
    }
  };
  // What code deletes is deleted, and only an undo brings it back.
  const noteDeleted = (key: string) => {
    if (!keepReplaced(key, getItem.call(localStorage, key) ?? "", null))
      forgetEntries(...keptEntries(key));
  };
  Storage.prototype.removeItem = function (this: Storage, key: string) {
    if (this === localStorage) noteDeleted(key);
    removeItem.call(this, key);
  };
  Storage.prototype.clear = function (this: Storage) {
    if (this === localStorage) Object.keys(localStorage).forEach(noteDeleted);
    clear.call(this);
  };
  // If the app fails to show the entries, such as by a date that is a text now, they would be gone for good.
  window.addEventListener("error", ({ error }) => {
    if (!(error instanceof Error)) return;
    failedAt = performance.now();
    if (!isBeginning()) return;
    // By then, what the page has saved at once is known, too.
    void recalled.then(() => {
      for (const [key, list] of replaced)
        if (losesEntries(list, getItem.call(localStorage, key) ?? ""))
          setItem.call(localStorage, key, list);
    });
  });

  /** What the page has read in its present task. */
  const read = new Map<string, string | null>();
  Storage.prototype.getItem = function (this: Storage, key: string) {
    const value = getItem.call(this, key);
    if (this !== localStorage) return value;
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
    `The page begins by saving another list over what the user has entered in "${key}" of the browser's storage. The old entries are kept, and are there again once the code has changed: let the page read the list for its first state, in the form in which it is stored: useState(() => ...). If the user wants them gone, let the code call localStorage.removeItem first, once.`,
  );
  Error.captureStackTrace(error, Storage.prototype.setItem);
  return error;
}
