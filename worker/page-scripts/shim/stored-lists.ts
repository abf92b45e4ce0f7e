import { changeInFrameName, frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { moduleLoads } from "./hot-updates.ts";
import { changeKept, isMissing, type KeptEntries, noteReplaced, takeBack } from "./kept-entries.ts";
import { beginsAnew, describeLost, followChanges, hasFormOf, losesEntries } from "./list-loss.ts";
import { noteRead, withThoseElsewhere } from "./other-windows.ts";
import { isModuleRun, isSecondRun } from "./running-code.ts";
import { noteSaving } from "./typed-fields.ts";

/** An app draws what it has loaded a moment later, and fails then. Some pretend to load for a second. */
const drawMs = 3000;

/** Code that changes the entries later than this after its own change does so by the day, and not by that change. */
const hourMs = 3_600_000;

/** In the storage of the session: the change of the code for which the page was loaded anew. */
const followedName = "morvint-followed";

/** In the storage of the session, before the name of what the user has told to bring back. */
const wantedPrefix = "morvint-wanted:";

/** Stands in the browser's storage for a moment, to tell the app's other windows. */
const returnedName = "morvint-returned";

/**
 * A model's new code may save what stands in it, such as an empty list or examples, before it has loaded what the
 * user has entered, or take that for another form than it has. Nobody can tell this from what the user wants. So the
 * page saves what it wants, and what stood there is kept beside it: an undo brings that back, and where the user may
 * miss entries, the panel asks him.
 */
export function keepStoredLists(): void {
  const { getItem, setItem, removeItem, clear } = Storage.prototype;
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  /** What the page has replaced as it began. */
  const replaced = new Map<string, string>();
  /** What the page has saved as it was, or the user has changed there: from then on, he sees what he replaces. */
  const knownAt = new Map<string, number>();
  /** What the user has told to bring back, and the page has replaced again. */
  const lostAgain = new Map<string, Error>();
  let usedAt = 0;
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

  const leave = () => {
    isLeaving = true;
    location.reload();
    // The app may ask the user first, who stays.
    setTimeout(() => (isLeaving = false), drawMs);
  };
  // Another window has brought entries back: this one would save over them what it still shows.
  window.addEventListener("storage", ({ key, newValue }) => {
    if (key === returnedName && newValue !== null) leave();
    else askLater();
  });

  /** Puts back what the page has replaced, and shows it. */
  const giveBack = async (find: (all: KeptEntries[], give: Give) => KeptEntries[]) => {
    await changeKept((all) =>
      find(all, (key, value) => {
        if (value === (getItem.call(localStorage, key) ?? "")) return;
        isLeaving = true;
        // An undone answer may have noted that it has done something once. The next one may do it again.
        if (value) setItem.call(localStorage, key, value);
        else removeItem.call(localStorage, key);
      }),
    );
    if (isLeaving) {
      setItem.call(localStorage, returnedName, "");
      removeItem.call(localStorage, returnedName);
      leave();
    } else askLater();
  };

  const findMissing = (all: KeptEntries[]) =>
    all.filter((kept) => isMissing(kept, getItem.call(localStorage, kept.key)));

  let question: ReturnType<typeof setTimeout>;
  /** Once the page has had the time to load what it begins with. */
  const askLater = () => {
    clearTimeout(question);
    question = setTimeout(() => {
      void changeKept((all) => {
        const missing = findMissing(all);
        // Code that has just replaced again what came back would do so after each "Yes".
        const returnable = missing.filter(({ key }) => !lostAgain.has(key));
        const [asked] = [...returnable, ...all.filter(({ isOffered }) => isOffered)];
        postToPanel({
          type: "morvint-page-lacks-entries",
          isLacking: asked !== undefined,
          isOtherForm: asked?.isOffered ?? false,
          example: asked
            ? describeLost(asked.value, getItem.call(localStorage, asked.key) ?? "")
            : "",
        });
        for (const [key, error] of lostAgain)
          if (missing.some((kept) => kept.key === key)) reportError(error);
        lostAgain.clear();
        // What is there again the user may delete later.
        return all.filter((kept) => missing.includes(kept) || !isMissing(kept, null));
      });
    }, drawMs);
  };
  askLater();

  const answer = (isWanted: boolean) =>
    giveBack((all, give) => {
      const missing = findMissing(all);
      const answered = Map.groupBy(missing, ({ key }) => key);
      const settled = Array.from(answered, ([key, lost]): KeptEntries => {
        const current = getItem.call(localStorage, key) ?? "";
        const last = lost.at(-1)!;
        if (!isWanted) return { ...last, isSettled: true };
        const returned = lost.reduceRight(
          (now, { value, by = null }) => followChanges(value, by, now).value,
          current,
        );
        give(key, returned);
        setItem.call(sessionStorage, wantedPrefix + key, "");
        return { key, value: lost[0]!.value, at: last.at, isSettled: true };
      });
      return [...all.filter((kept) => !missing.includes(kept)), ...settled];
    });

  /** Those that the app had until then are offered from now on. */
  const exchange = (isWanted: boolean) =>
    giveBack((all, give) => {
      const first = all.find(({ isOffered }) => isOffered);
      const isAnswered = ({ isOffered, at }: KeptEntries) => isOffered && at === first?.at;
      const rest = all.filter((kept) => !isAnswered(kept));
      if (!isWanted) return rest;
      const at = Date.now();
      const former = all.filter(isAnswered).map(({ key, value }): KeptEntries => {
        const current = getItem.call(localStorage, key) ?? "";
        give(key, value);
        return { key, value: current, at, isOffered: true };
      });
      return [...rest, ...former];
    });

  /**
   * Gives code that is there again the entries as it has left them, with what the user has done since. If it may not
   * understand that, he chooses between the two.
   */
  const followCode = ({ since, isRedo, isLook, at: returnedAt }: CodeReturn) =>
    giveBack((all, give) => {
      let rest = [...all];
      for (const key of new Set(all.map((kept) => kept.key))) {
        const current = getItem.call(localStorage, key) ?? "";
        const kept = all.filter((one) => one.key === key && !one.isOffered);
        // Until now, the code had what the other one has left, and may have replaced that.
        const own = kept.filter(({ at }) => at >= returnedAt);
        const present = own[0]?.value ?? current;
        const undoneAt = kept.find((one) => one.undoneSince === since)?.at ?? Infinity;
        const former = kept.filter(
          (one) =>
            one.at < returnedAt &&
            (isRedo ? one.at >= undoneAt : !one.undoneSince && one.at >= since) &&
            // What the user has done since, both can read.
            (one.by !== undefined || !hasFormOf(one.value, present)),
        );
        if (!former[0]) continue;
        const last = former.at(-1)!;
        // What the undone code has lost a redo would lose again.
        const isLost = !own[0] && last.by === current && isMissing(last, current);
        const left = isLost ? last.value : present;
        const { value, isUnclear } = takeBack(former, left);
        // What returns need not be offered.
        const isBack = (one: KeptEntries) =>
          one.isOffered && former.some((had) => had.key === one.key && had.value === one.value);
        rest = rest.filter((one) => !former.includes(one) && !own.includes(one) && !isBack(one));
        const wasUnclear = former.some((one) => one.isUnclear);
        const notes = { isSettled: true, isUnclear: isUnclear || wasUnclear };
        const record = { key, value: left, by: value, ...notes };
        if (isRedo) rest.push({ ...record, at: since });
        else if (!isLook) rest.push({ ...record, at: returnedAt - 1, undoneSince: since });
        // What a redo has returned is left out again by the next undo.
        if ((isUnclear || (wasUnclear && !isRedo)) && left !== value)
          rest.push({ key, value: left, at: returnedAt, isOffered: true });
        give(key, value);
      }
      return rest;
    });

  onPanelMessages({
    "morvint-code-went-back": (codeReturn) => void followCode(codeReturn),
    "morvint-bring-entries-back": ({ isWanted, isOtherForm }) =>
      void (isOtherForm ? exchange : answer)(isWanted),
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
        if (isTrusted) usedAt = performance.now();
      },
      true,
    );

  /**
   * A module that comes into the running page may change the list once, as the user has asked. The page would then save
   * over it what it still shows.
   */
  const followModule = () => {
    if (isLeaving || !isBeginning() || !isModuleRun()) return;
    // Some do it at each start.
    const change = `${changedAt()}`;
    if (getItem.call(sessionStorage, followedName) === change) return;
    setItem.call(sessionStorage, followedName, change);
    queueMicrotask(leave);
  };

  const noteChange = (key: string, value: string | null) => {
    const former = getItem.call(localStorage, key) ?? "";
    const isOfUse = !isBeginning();
    const isKnown = (knownAt.get(key) ?? -1) >= updatedAt();
    if (isOfUse || former === value) knownAt.set(key, performance.now());
    if (former === value || isLeaving) return;
    noteSaving(value ?? undefined);
    const change = changedAt();
    if (isOfUse && isKnown) return;
    const next = value ?? "";
    // New code may read the former entries, and save them in its own form only with what the user does next.
    const isNewForm = isOfUse && change > 0 && !hasFormOf(former, next);
    // Either the user begins a new list, or the page has shown him none of the entries that there are.
    const isLost = (!isOfUse || beginsAnew(former, next)) && losesEntries(former, next);
    if (isOfUse && !isLost && !isNewForm) return;
    const isLostAgain =
      isLost && value !== null && getItem.call(sessionStorage, wantedPrefix + key) !== null;
    // Loaded anew, the page would no longer know that it has to tell why the entries stay away.
    if (former && !isLostAgain) followModule();
    if (isLost && value !== null) {
      askLater();
      replaced.set(key, former);
      if (isLostAgain) lostAgain.set(key, describeLoss(key));
    }
    const kept: KeptEntries = { key, value: former, at: Date.now() };
    if (!isOfUse && (isLost || Date.now() - change < hourMs)) kept.by = value;
    if (value === null || (kept.by === undefined && !isLost)) kept.isSettled = true;
    if (change > 0) void noteReplaced(kept, change);
  };

  Storage.prototype.setItem = function (this: Storage, key: string, given: unknown) {
    let value = String(given);
    if (this === localStorage) {
      if (isLeaving) return;
      const stored = getItem.call(this, key);
      const isOfNewCode = isBeginning();
      value = withThoseElsewhere({ key, value, stored, isOfNewCode, showAll: leave });
      noteChange(key, value);
    }
    try {
      setItem.call(this, key, value);
    } catch (error) {
      // The storage is full: the error tells the app's place, and not this one.
      Error.captureStackTrace(error as Error, Storage.prototype.setItem);
      throw error;
    }
  };
  Storage.prototype.removeItem = function (this: Storage, key: string) {
    if (this === localStorage) noteChange(key, null);
    removeItem.call(this, key);
  };
  Storage.prototype.clear = function (this: Storage) {
    if (this === localStorage) for (const key of Object.keys(localStorage)) noteChange(key, null);
    clear.call(this);
  };
  // If the app fails to show the entries, such as by a date that is a text now, they would be gone for good.
  window.addEventListener("error", ({ error }) => {
    if (!(error instanceof Error) || !isBeginning()) return;
    for (const [key, list] of replaced)
      if (losesEntries(list, getItem.call(localStorage, key) ?? ""))
        setItem.call(localStorage, key, list);
  });

  /** What the page has read in its present task. */
  const read = new Map<string, string | null>();
  Storage.prototype.getItem = function (this: Storage, key: string) {
    const value = getItem.call(this, key);
    if (this !== localStorage) return value;
    noteRead(key, value);
    const first = read.get(key);
    if (first && first !== value && isSecondRun()) return first;
    if (read.size === 0) queueMicrotask(() => read.clear());
    read.set(key, value);
    return value;
  };
}

type Give = (key: string, value: string) => void;

const changedModules = () => moduleLoads().filter(changeOf);

/** When the module was changed, or 0 if it is as the server has found it. */
const changeOf = ({ name, startTime }: PerformanceResourceTiming): number =>
  name.includes(".hot-update.")
    ? performance.timeOrigin + startTime
    : Number(/\?t=(\d+)$/.exec(name)?.[1] ?? 0);

/** Begins with what the user understands, and goes on for the model. */
function describeLoss(key: string): Error {
  const error = new Error(
    `Your entries can't come back yet: the app replaces them whenever it opens. The page begins by saving another list over what the user has entered in "${key}" of the browser's storage. Let it read the list for its first state, in the form in which it is stored: useState(() => ...).`,
  );
  Error.captureStackTrace(error, Storage.prototype.setItem);
  return error;
}
