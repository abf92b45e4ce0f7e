import { changeInFrameName, frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import { onPanelMessages } from "../panel.ts";
import { moduleLoads } from "./hot-updates.ts";
import {
  isMissing,
  isMistake,
  keepEntries,
  keptEntries,
  recall,
  replaceKept,
  whenSaved,
} from "./kept-entries.ts";
import { addBroughtAlong, beginsAnew, hasEntries, losesEntries } from "./list-loss.ts";
import { findModule, isModuleRun, isSecondRun } from "./running-code.ts";

/** An app draws what it has loaded a moment later, and fails then. Some pretend to load for a second. */
const drawMs = 3000;

/** The scripts of one change come one after another. */
const updateMs = 300;

/** In the storage of the session, before a list's name: when the user has last changed it. */
const enteredPrefix = "morvint-entered:";

/** In the storage of the session: the change of the code for which the page was loaded anew. */
const followedName = "morvint-followed";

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
 * user has entered, or take that for another form than it has. Nobody can always tell this from a page that empties a
 * list with good reason. So the page may save what it wants, and what the user had entered is kept beside it. Once the
 * code has changed again, lost entries are there again, with those that he has added since. After an undo or a redo,
 * the entries have the form in which that code has left them.
 */
export function keepStoredLists(): void {
  const { getItem, setItem, removeItem, clear } = Storage.prototype;
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  /** What the page has replaced as it began. */
  const replaced = new Map<string, string>();
  const readAt = new Map<string, number>();
  /** What the page saves on and on while nobody uses it, such as a game, from a state that outlasts an update. */
  const savesItself = new Set<string>();
  /** The module that has last saved a list. */
  const savedBy = new Map<string, string | undefined>();
  /** The user has come here by a link. */
  const isFollowed =
    load?.type === "navigate" && document.referrer.startsWith(`${location.origin}/`);
  const losses = new Map<string, ReturnType<typeof setTimeout>>();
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
  const keepReplaced = (
    key: string,
    former: string,
    value: string | null,
    { isKnown = false, isOnce = false } = {},
  ): boolean => {
    if (!former && keptEntries(key).length === 0) return false;
    const isDeletedAtEachStart = value === null && isBeginning() && enteredAt(key) !== null;
    if (!isOfFormerCode(key) && !isDeletedAtEachStart) return false;
    const isRead = (readAt.get(key) ?? -1) >= updatedAt();
    // Later, a page still has what it read before an update, and the user may have deleted some of that.
    const isUnread = isBeginning() && !isRead && !savesItself.has(key) && hasEntries(former);
    const isLost = isUnread || losesEntries(former, value ?? "");
    // The user may also have opened another part of the app, which begins then.
    const isOwn = isBeginning() || (isLost && location.pathname !== usedPath);
    // Code that has saved the entries knows them, so it is the user who begins a new list there.
    if (!isOwn && (!isLost || isKnown || !beginsAnew(former, value ?? ""))) return false;
    const isMeant =
      value === null ||
      // It has changed each entry, such as into another language.
      (isOnce && isRead && hasEntries(value)) ||
      // Some apps begin a new list each day.
      changedAt() < new Date().setHours(0, 0) ||
      // As the page that thanks for an order empties the cart.
      (isFollowed && !isRead) ||
      (location.pathname !== usedPath && isKnown);
    const by = isOwn ? value : "";
    keepEntries({ key, value: former, by, isMeant, isUnread, at: Date.now() }, changedAt());
    if (isLost && !isMeant) tellLoss(key, describeLoss(key));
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
    if (sinceUse > drawMs) {
      savesItself.add(key);
      return;
    }
    if (enteredAt(key) !== null || !losesEntries(former, value))
      setEntered(key, Date.now() - sinceUse);
  };

  // A page that has read the list often saves it a moment later, unless it fails: then that is what to mend.
  const reportLoss = (key: string, loss: Error, at: number) => {
    const current = getItem.call(localStorage, key) ?? "";
    const isLost = keptEntries(key).some((kept) => isMistake(kept) && isMissing(kept, current));
    if (isLost && failedAt + performance.timeOrigin < at) reportError(loss);
  };

  const tellLoss = (key: string, loss: Error) => {
    clearTimeout(losses.get(key));
    losses.set(key, setTimeout(reportLoss, drawMs, key, loss, Date.now()));
  };
  /** After an answer the page is often loaded anew, before it could tell, and saves the same again. */
  const noteSameAgain = (key: string, value: string) => {
    const loss = describeLoss(key);
    void whenSaved().then(() => {
      if (keptEntries(key).some((kept) => isMistake(kept) && kept.by === value))
        tellLoss(key, loss);
    });
  };

  const give = (key: string, value: string) => {
    if (value === getItem.call(localStorage, key)) return;
    isLeaving = true;
    setItem.call(localStorage, key, value);
    setEntered(key, -1);
  };
  const keys = () => new Set(keptEntries().map(({ key }) => key));
  const show = () => {
    if (isLeaving) void whenSaved().finally(() => location.reload());
  };

  /** Gives changed code what the former one has lost, in the form that the page has now. */
  const giveBackLost = () => {
    for (const key of keys()) {
      const current = getItem.call(localStorage, key);
      const mistakes = keptEntries(key).filter((kept) => kept.at < changedAt() && isMistake(kept));
      const lost = mistakes.filter((kept) => isMissing(kept, current));
      // What is there again may be deleted later, by the user himself.
      const found = mistakes.filter((kept) => !lost.includes(kept));
      if (found.length > 0) replaceKept(found);
      if (!lost[0]) continue;
      const returned = recall(lost, current, "present")!;
      const value = recall(lost, current, "former")!;
      replaceKept(lost, { key, value, by: returned, isMeant: true, at: lost[0].at });
      give(key, returned);
    }
    show();
  };

  /** Gives code that is there again the entries as it has left them, with what the user has done since. */
  const followCode = ({ since, isRedo, isLook, at: returnedAt }: CodeReturn) => {
    for (const key of keys()) {
      const current = getItem.call(localStorage, key);
      const kept = keptEntries(key);
      // Until now, the code had what the other one has left, and may have replaced that.
      const own = kept.filter(({ at }) => at >= returnedAt);
      const [undone = Infinity] = kept.flatMap((one, n) => (one.undoneSince === since ? n : []));
      const former = kept.filter(
        (one, n) =>
          one.at < returnedAt && (isRedo ? n >= undone : !one.undoneSince && one.at >= since),
      );
      // What it loses by itself is a mistake as any other: the next change of the code brings that back.
      if (former.length === 0 && own.every(isMistake)) continue;
      const left = own[0]?.value ?? current;
      const returned = former[0]
        ? addBroughtAlong(recall(former, left, "former")!, current, kept)
        : current;
      const value = former.find((one) => isMistake(one) && one.by === left)?.value ?? left ?? "";
      const record = {
        key,
        value,
        by: returned,
        isMeant: true,
        at: returnedAt - 1,
        ...(isRedo ? {} : { undoneSince: since }),
      };
      replaceKept([...former, ...own], isLook ? undefined : record);
      if (returned !== null) give(key, returned);
    }
    show();
  };
  let check: ReturnType<typeof setTimeout>;
  const noteUpdate = () => {
    clearTimeout(check);
    check = setTimeout(giveBackLost, updateMs);
  };
  void whenSaved().then(noteUpdate);
  new PerformanceObserver(noteUpdate).observe({ type: "resource" });
  onPanelMessages({
    // A page that has just begun may not have read what it keeps.
    "morvint-code-went-back": (codeReturn) => void whenSaved().then(() => followCode(codeReturn)),
  });

  // React draws an update after the code that reloads the page, and would save over what that has put there.
  window.navigation.addEventListener("navigate", ({ navigationType }) => {
    if (navigationType !== "reload" || !isBeginning()) return;
    isLeaving = true;
    setTimeout(() => (isLeaving = false), drawMs);
  });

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

  /**
   * A module that comes into the running page may change the list once, as the user has asked. The page would then save
   * over it what it still shows.
   */
  const followModule = (key: string) => {
    if (isLeaving || enteredAt(key) === null || !isBeginning() || !isModuleRun()) return;
    // Some do it at each start.
    const change = `${changedAt()}`;
    if (getItem.call(sessionStorage, followedName) === change) return;
    setItem.call(sessionStorage, followedName, change);
    queueMicrotask(() => {
      isLeaving = true;
      location.reload();
    });
  };

  let isRecalled = false;
  const recalled = recallEntered()
    .catch(() => {})
    .finally(() => (isRecalled = true));

  Storage.prototype.setItem = function (this: Storage, key: string, given: unknown) {
    const value = String(given);
    if (this === localStorage) {
      if (isLeaving) return;
      const former = getItem.call(this, key) ?? "";
      if (former !== value) followModule(key);
      const module = findModule();
      const saver = {
        isKnown: module !== undefined && savedBy.get(key) === module,
        isOnce: isModuleRun(),
      };
      savedBy.set(key, module);
      const note = () => keepReplaced(key, former, value, saver) || noteEntered(key, former, value);
      // What the page does at once in a new session.
      if (former !== value) void (isRecalled ? note() : recalled.then(note));
      else if (isBeginning()) noteSameAgain(key, value);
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
    followModule(key);
    // The user's own deletion.
    if (!keepReplaced(key, getItem.call(localStorage, key) ?? "", null))
      replaceKept(keptEntries(key).filter(isMistake));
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
    readAt.set(key, performance.now());
    const first = read.get(key);
    if (first && first !== value && isSecondRun()) return first;
    if (read.size === 0) queueMicrotask(() => read.clear());
    read.set(key, value);
    return value;
  };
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
