import { changeInFrameName, frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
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

const valuesIn = (value: unknown, isInList = false): unknown[] =>
  isRecord(value)
    ? Object.values(value).flatMap((one) => valuesIn(one, isInList || Array.isArray(value)))
    : isInList && value
      ? [value]
      : [];

/** Whether most of what stands in the lists is gone, above all the texts, and not only brought into another form. */
function loses(former: string, value: string): boolean {
  const all = valuesIn(parse(former));
  const texts = all.filter((one) => typeof one === "string");
  const entries = new Set((texts.length > 0 ? texts : all).map(String));
  const others = new Set(valuesIn(parse(value)).map(String));
  return [...entries].filter((one) => others.has(one)).length < entries.size / 2;
}

/** A list has become an object that may hold several, or the other way round. */
function hasOtherForm(former: string, value: string): boolean {
  const [one, other] = [parse(former), parse(value)];
  return isRecord(one) && isRecord(other) && Array.isArray(one) !== Array.isArray(other);
}

/** In the storage of the session, before a list's name: when the user has last changed it. */
const enteredPrefix = "morvint-entered:";

/** Has the names of these lists, too: the session ends with the window, and the next day's code may be new. */
const openEntered = () => caches.open("morvint-entered");

async function rememberEntered(key: string): Promise<void> {
  await (await openEntered()).put(`/${encodeURIComponent(key)}`, new Response());
}

async function recallEntered(mark: string): Promise<void> {
  for (const { url } of await (await openEntered()).keys()) {
    const name = enteredPrefix + decodeURIComponent(new URL(url).pathname.slice(1));
    if (sessionStorage.getItem(name) === null) sessionStorage.setItem(name, mark);
  }
}

const isOfToday = (time: number) => time > new Date().setHours(0, 0);

/**
 * A model's new code may save what stands in it, such as an empty list or examples, before it has loaded what the
 * user has entered, or take that for another form than it has. No undo would bring it back. So what the user has
 * entered stays until he uses code that knows it. An app whose code has not changed since, or not today, may do what
 * it wants, such as begin a new list each day.
 */
export function keepStoredLists(): void {
  const { getItem, setItem, removeItem } = Storage.prototype;
  /** New with each start of the app's server, which then forgets what has been changed. */
  const serverRun = document.currentScript?.nonce ?? "";
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  const readAt = new Map<string, number>();
  const kept = new Set<string>();
  const faulty = new Set<string>();
  /** What changed code has deleted by itself. It may have moved a list elsewhere, but then begins no other one here. */
  const deleted = new Map<string, string>();
  let usedAt = 0;
  let usedPath = location.pathname;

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
  const changedAt = () => {
    const at = changeInFrameName(window.name);
    return isFollowed && at < performance.timeOrigin ? 0 : at;
  };
  const updatedAt = () =>
    Math.max(
      0,
      changedAt() - performance.timeOrigin,
      ...changedModules().map(({ responseEnd }) => responseEnd),
    );
  const hasJustBegun = () =>
    performance.now() - Math.max(load?.loadEventEnd || performance.now(), updatedAt()) < drawMs;
  /** Nobody has asked for it: the page has just been loaded or updated, or shows another part. */
  const isByItself = (key: string) =>
    (usedAt <= updatedAt() && hasJustBegun()) ||
    (!readAt.has(key) && location.pathname !== usedPath);

  const isOfFormerCode = (key: string) => {
    const [time, run] = (getItem.call(sessionStorage, enteredPrefix + key) ?? "").split(" ");
    const enteredAt = Number(time);
    if (!enteredAt) return false;
    const isChange = (at: number) => at > enteredAt && isOfToday(at);
    return (
      (run !== serverRun && isOfToday(enteredAt)) ||
      [changedAt(), ...changedModules().map(changeOf)].some(isChange)
    );
  };

  const report = (key: string, error: Error) => {
    if (!kept.has(key) || faulty.has(key)) return;
    faulty.add(key);
    // Wherever the user goes from here, he may come back to this code.
    setItem.call(sessionStorage, enteredPrefix + key, `${Date.now()} `);
    reportError(error);
  };
  let failedAt = 0;

  const mayReplace = (key: string, former: string, value: string): boolean => {
    const isOwn = isByItself(key);
    // Where new code has moved the user's list from, an older version would begin an empty one. Back in the new code,
    // that would be moved over the user's.
    if (!former && isOwn && isOfFormerCode(key) && Array.isArray(parse(value))) return false;
    const isUnaware = () => isOwn || hasOtherForm(former, value);
    if ((kept.has(key) || (isOfFormerCode(key) && isUnaware())) && loses(former, value)) {
      kept.add(key);
      const triedAt = performance.now();
      const loss = describeLoss(key);
      // A page that has read them often saves them a moment later, unless it fails: then that is what to mend.
      if ((readAt.get(key) ?? 0) > updatedAt())
        setTimeout(() => triedAt > failedAt && report(key, loss), drawMs);
      else report(key, loss);
      return false;
    }
    kept.delete(key);
    deleted.delete(key);
    const sinceUse = performance.now() - usedAt;
    if (!isOwn && !faulty.has(key) && sinceUse < drawMs) {
      if (getItem.call(sessionStorage, enteredPrefix + key) === null)
        rememberEntered(key).catch(() => {});
      setItem.call(sessionStorage, enteredPrefix + key, `${Date.now() - sinceUse} ${serverRun}`);
    }
    return true;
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

  recallEntered(`${Date.now()} ${serverRun}`).catch(() => {});

  const emptied = new Map<string, string>();
  Storage.prototype.setItem = function (this: Storage, key: string, value: string) {
    const former = this === localStorage ? (getItem.call(this, key) ?? deleted.get(key) ?? "") : "";
    if (this === localStorage && !mayReplace(key, former, value)) {
      if (deleted.has(key)) setItem.call(this, key, former);
      return;
    }
    try {
      setItem.call(this, key, value);
    } catch (error) {
      // The storage is full: the error tells the app's place, and not this one.
      Error.captureStackTrace(error as Error, Storage.prototype.setItem);
      throw error;
    }
    if (!empty.test(value) || former.length <= value.length) return;
    emptied.set(key, former);
    setTimeout(() => emptied.delete(key), drawMs);
  };
  Storage.prototype.removeItem = function (this: Storage, key: string) {
    const former = this === localStorage && getItem.call(this, key);
    if (former && isOfFormerCode(key) && isByItself(key)) {
      kept.add(key);
      deleted.set(key, former);
    }
    removeItem.call(this, key);
  };
  Storage.prototype.clear = function (this: Storage) {
    for (const key of Object.keys(this)) this.removeItem(key);
  };
  // If the app fails to show the entries, such as by a missing import, they would be gone for good.
  window.addEventListener("error", ({ error }) => {
    if (!(error instanceof Error)) return;
    failedAt = performance.now();
    for (const [key, list] of emptied)
      if (empty.test(getItem.call(localStorage, key) ?? "")) setItem.call(localStorage, key, list);
  });

  /** What the page has read in its present task. */
  const read = new Map<string, string | null>();
  Storage.prototype.getItem = function (this: Storage, key: string) {
    const value = getItem.call(this, key);
    if (this !== localStorage) return value;
    readAt.set(key, performance.now());
    const first = read.get(key);
    if (first && first !== value && loses(first, value ?? "") && isSecondRun()) return first;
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
    `The page begins by saving another list over what the user has entered in "${key}" of the browser's storage. That has been kept, and nothing new is saved there until the page reads it for its first state, in the form in which it is stored: useState(() => ...). If the user wants a new list, save it under another name.`,
  );
  Error.captureStackTrace(error, Storage.prototype.setItem);
  return error;
}
