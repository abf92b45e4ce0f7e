import { changeInFrameName, frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { moduleLoads } from "./hot-updates.ts";
import { changeKept, keepWaiting, type KeptEntries, noteReplaced } from "./kept-entries.ts";
import {
  beginsAnew,
  describeLost,
  findAdded,
  hasEntries,
  hasOtherForm,
  lacksEntries,
  losesEntries,
} from "./list-loss.ts";
import { isModuleRun, isSecondRun } from "./running-code.ts";
import { hasDraft, keepFieldsOfUpdate, noteSaving } from "./typed-fields.ts";

/** An app saves what it begins with, and then what it has loaded. Some pretend to load for a second. */
const beginMs = 3_000;

/** In the storage of the session: the change of the code for which the page was loaded anew. */
const followedName = "morvint-followed";

/** Stands in the browser's storage for a moment, to tell the app's other pages. */
const returnedName = "morvint-returned";

const { getItem, setItem, removeItem, clear } = Storage.prototype;
const read = (key: string) => getItem.call(localStorage, key);

/** The page saves nothing any more: it would replace what it does not know yet. */
let isLeaving = false;

function loadAnew(): void {
  isLeaving = true;
  void keepWaiting().finally(() => {
    location.reload();
    // The app may ask the user first, who stays.
    setTimeout(() => (isLeaving = false), beginMs);
  });
}

function loadAnewAfterDraft(): void {
  if (hasDraft()) setTimeout(loadAnewAfterDraft, beginMs);
  else loadAnew();
}

/**
 * A published app may do with the browser's storage what it wants, and so may this one. Only where its code was changed,
 * what the user has entered may be gone by that: the new code may begin with an empty list, or an undo may bring back
 * code that does not know the form of his entries. So what changed code replaces is kept, and goes with an undo or a
 * redo. Where that would leave out what the user has done, and where new code has lost entries, the panel asks him.
 */
export function keepStoredLists(): void {
  let usedAt = -1;
  // A chosen file, which may be a list of customers, comes long after the click.
  for (const type of ["pointerdown", "keydown", "drop", "change"])
    window.addEventListener(
      type,
      ({ isTrusted }) => {
        if (isTrusted) usedAt = performance.now();
      },
      true,
    );

  /** The last change of the code for which the page has saved something, by its name. */
  const noted = new Map<string, number>();

  const noteChange = (key: string, value: string | null) => {
    const former = read(key);
    if (former !== value) noteSaving(value ?? undefined);
    const at = changedAt();
    const isFirst = noted.get(key) !== at;
    noted.set(key, at);
    if (at === 0 || former === value) return;
    const isOfCode = usedAt <= updatedAt();
    if (!isFirst && !isOfCode) return;
    // New code that shows none of the entries saves that only with the first one that the user adds.
    const isLosing = isOfCode ? isBeginning() && losesEntries : beginsAnew;
    const isLost = (former && value !== null && isLosing && isLosing(former, value)) || undefined;
    noteReplaced({ key, at, value: former, ...(isOfCode && { made: value }), isLost });
    askLater();
    // The open page would save over it what it still shows. Some code does it at each start.
    if (!isModuleRun() || getItem.call(sessionStorage, followedName) === `${at}`) return;
    setItem.call(sessionStorage, followedName, `${at}`);
    queueMicrotask(loadAnew);
  };

  /** When another page has saved something that this one may not show. */
  const savedElsewhere = new Map<string | null, number>();
  /**
   * An update runs the effects of a page again, also of one that the user has left for another window. That would save
   * over what he has entered there.
   */
  const isOutdated = (key: string, value: string) => {
    const isOfUpdate = Math.max(savedElsewhere.get(key) ?? Infinity, usedAt) < updatedAt();
    if (!isOfUpdate) savedElsewhere.delete(key);
    return isOfUpdate && value !== read(key);
  };

  Storage.prototype.setItem = function (this: Storage, key: string, value: unknown) {
    if (this === localStorage) {
      if (isLeaving) return;
      if (isOutdated(key, String(value))) {
        loadAnewAfterDraft();
        return;
      }
      noteChange(key, String(value));
    }
    try {
      setItem.call(this, key, String(value));
    } catch (error) {
      // The storage is full: the error tells the app's place, and not this one.
      Error.captureStackTrace(error as Error, Storage.prototype.setItem);
      throw error;
    }
  };
  Storage.prototype.removeItem = function (this: Storage, key: string) {
    if (this === localStorage) {
      if (isLeaving) return;
      noteChange(key, null);
    }
    removeItem.call(this, key);
  };
  Storage.prototype.clear = function (this: Storage) {
    if (this === localStorage) for (const key of Object.keys(localStorage)) this.removeItem(key);
    else clear.call(this);
  };

  /** What the page has read in its present task. */
  const known = new Map<string, string | null>();
  Storage.prototype.getItem = function (this: Storage, key: string) {
    const value = getItem.call(this, key);
    if (this !== localStorage) return value;
    const first = known.get(key);
    if (first && first !== value && isSecondRun()) return first;
    if (known.size === 0) queueMicrotask(() => known.clear());
    known.set(key, value);
    return value;
  };

  // Next brings changed code into the page without an address that tells so.
  window.addEventListener("load", () => {
    const { $RefreshHelpers$: helpers } = window as {
      $RefreshHelpers$?: { scheduleUpdate(): void };
    };
    if (!helpers) return;
    const { scheduleUpdate } = helpers;
    helpers.scheduleUpdate = () => {
      window.name = frameNameOf(Date.now());
      keepFieldsOfUpdate();
      scheduleUpdate();
      // What the page has loaded before, the new code may know only in the form that it makes of it.
      if (Object.values(localStorage).some(hasEntries)) loadAnewAfterDraft();
    };
  });

  window.addEventListener("storage", ({ key, newValue }) => {
    savedElsewhere.set(key, performance.now());
    if (key === returnedName && newValue !== null) loadAnewAfterDraft();
    else askLater();
  });

  let timer: ReturnType<typeof setTimeout> | undefined;
  const askLater = () => (timer ??= setTimeout(() => void ask(), beginMs));
  askLater();

  /** First what the code has lost: it may do the same with what is offered. */
  const findMissing = (all: KeptEntries[]) =>
    all
      .filter((kept) => isMissing(kept, read(kept.key)))
      .toSorted((one, other) => Number(one.isOffered ?? false) - Number(other.isOffered ?? false));
  let isLossTold = false;
  /** An app may save something each second, and the question would come anew. */
  let told = "";

  const ask = () =>
    changeKept((all) => {
      timer = undefined;
      const at = changedAt();
      const missing = findMissing(all);
      const asked = missing.find(({ wantedAt }) => wantedAt !== at);
      const question = {
        isLacking: asked !== undefined,
        isOtherForm: asked?.isOffered ?? false,
        example: asked ? describeLost(asked.added ?? asked.value ?? "", read(asked.key) ?? "") : "",
      };
      // A window that the app has opened has no panel.
      if (told !== JSON.stringify(question) && window.parent !== window)
        postToPanel({ type: "morvint-page-lacks-entries", ...question });
      told = JSON.stringify(question);
      // Another "Yes" would be in vain.
      const lostAgain = missing.find(({ wantedAt }) => wantedAt === at);
      if (lostAgain && !isLossTold) reportError(describeLoss(lostAgain.key));
      isLossTold ||= lostAgain !== undefined;
      // What is there again may go when the user deletes it.
      return all.map((kept) =>
        kept.isLost && !kept.undoneSince && !missing.includes(kept)
          ? { ...kept, isLost: undefined }
          : kept,
      );
    });

  /** Puts back what the page has replaced, and shows it. */
  const giveBack = async (change: (all: KeptEntries[], give: Give) => KeptEntries[]) => {
    told = "";
    await changeKept((all) =>
      change(all, (key, value) => {
        if (value === read(key)) return;
        isLeaving = true;
        if (value === null) removeItem.call(localStorage, key);
        else setItem.call(localStorage, key, value);
      }),
    );
    if (isLeaving) {
      setItem.call(localStorage, returnedName, "");
      removeItem.call(localStorage, returnedName);
      loadAnew();
    } else askLater();
  };

  onPanelMessages({
    "morvint-code-went-back": (codeReturn) =>
      void giveBack((all, give) => followCode(all, codeReturn, give)),
    "morvint-bring-entries-back": ({ isWanted, isOtherForm }) =>
      void giveBack((all, give) => {
        const now = Date.now();
        const change = changedAt();
        const missing = findMissing(all).filter(
          (kept) => kept.wantedAt !== change && Boolean(kept.isOffered) === isOtherForm,
        );
        return all.flatMap((kept) => {
          if (!missing.includes(kept) || kept.at !== missing[0]?.at) return kept;
          if (!isWanted) return isOtherForm ? [] : { ...kept, isLost: false };
          return exchange(kept, all, now, give);
        });
      }),
  });
}

type Give = (key: string, value: string | null) => void;

/** Whether the user may miss them. */
const isMissing = (
  { value, made, isLost, undoneSince, isOffered }: KeptEntries,
  current: string | null,
) => isOffered || (isLost && !undoneSince && lacksEntries(value ?? "", made, current ?? ""));

/** The user wants the kept entries. What he has entered meanwhile is offered from now on. */
function exchange(kept: KeptEntries, all: KeptEntries[], now: number, give: Give): KeptEntries[] {
  const { key, value, at, isOffered } = kept;
  const current = read(key);
  give(key, value);
  const changes = all.filter((one) => one.key === key && !one.isOffered && !one.undoneSince);
  // He wants back what he has entered, and not what the code has made of it, such as clients without names.
  const source = changes.findLast((one) => one.isLost && one.made === current);
  const entered = isOffered
    ? (source ?? { value: current }).value
    : findEntered(
        changes.filter((one) => one.at >= at),
        current,
      )?.value;
  const rest = isOffered ? [] : [{ ...kept, made: value, wantedAt: changedAt() }];
  if (entered === undefined || findAdded(value, entered) === undefined) return rest;
  return [...rest, { key, at: now, value: entered, isOffered: true }];
}

/** What was there when the user had last entered something between these changes of the code, and one such entry. */
const findEntered = (changes: KeptEntries[], last: string | null) =>
  [...changes.slice(1).map(({ value }) => value), last]
    .map((value, n) => {
      const { value: former, made = former } = changes[n] ?? { value };
      const added = findAdded(made, value);
      return { value, added: added && `[${added}]` };
    })
    .findLast(({ added }) => added);

/** Gives code that is there again the entries as it has left them, unless it knows those that are there. */
function followCode(all: KeptEntries[], codeReturn: CodeReturn, give: Give): KeptEntries[] {
  const { isRedo, isLook, redoSince, at } = codeReturn;
  const undone = all.find((one) => [one.undoneSince, one.redoSince].includes(codeReturn.since));
  const undoneAt = undone?.at ?? Infinity;
  const since = (isRedo && undone?.undoneSince) || codeReturn.since;
  const isOfReturn = (one: KeptEntries) =>
    !one.isOffered && (isRedo ? one.at >= undoneAt : !one.undoneSince && one.at >= since);
  let rest = all;
  for (const [key, kept] of Map.groupBy(all.filter(isOfReturn), (one) => one.key)) {
    const changes = kept.filter((one) => one.at < at);
    const [first] = changes;
    if (!first) continue;
    // The code that is there again may have begun with what the other one has left, and replaced that.
    const own = kept.filter((one) => one.at >= at);
    const left = own[0] ? own[0].value : read(key);
    const entered = findEntered(changes, left);
    const hasOwn = changes.some((one) => one.hasMadeOwn) || entered !== undefined;
    const isOfUser = changes.every(({ value, made = value, isLost }) => made === value && !isLost);
    // What he has added to the examples of another list is in nobody's way.
    const isOfOtherList = first.value === null && hasOwn && !isRedo;
    const isKnown =
      isOfOtherList || (isOfUser && (left === null || !hasOtherForm(first.value, left)));
    // He has looked at the version which he restores, and entered something there.
    const seen = findEntered(own, read(key));
    const present = seen ? seen.value : left;
    const value = isKnown ? present : first.value;
    give(key, value);
    rest = rest.filter(
      (one) => !kept.includes(one) && !(one.isOffered && one.key === key && one.value === value),
    );
    if (value === present) continue;
    const record: KeptEntries = {
      key,
      at: isRedo ? since : at - 1,
      value: left,
      made: value,
      isLost: (!hasOwn && first.isLost) || undefined,
      hasOwn,
      hasMadeOwn: first.hasOwn === true,
    };
    if (!isLook) rest.push(isRedo ? record : { ...record, undoneSince: since, redoSince });
    if (hasOwn) rest.push({ key, at, value: left, isOffered: true, added: entered?.added });
    if (seen) rest.push({ key, at: at + 1, ...seen, isOffered: true });
  }
  return rest;
}

const changedModules = () => moduleLoads().filter(changeOf);

/** When the module was changed, or 0 if it is as the server has found it. */
const changeOf = ({ name, startTime }: PerformanceResourceTiming): number =>
  name.includes(".hot-update.")
    ? performance.timeOrigin + startTime
    : Number(/\?t=(\d+)$/.exec(name)?.[1] ?? 0);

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

/** Later, an app that nobody uses does its own work, such as to take away old orders. */
function isBeginning(): boolean {
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  const loadedAt = load?.loadEventEnd || performance.now();
  return performance.now() - Math.max(loadedAt, updatedAt()) < beginMs;
}

/** Begins with what the user understands, and goes on for the model. */
function describeLoss(key: string): Error {
  const error = new Error(
    `Your entries can't come back yet: the app replaces them whenever it opens. The page begins by saving another list over what the user has entered in "${key}" of the browser's storage. Let it read the list for its first state, in the form in which it is stored: useState(() => ...).`,
  );
  Error.captureStackTrace(error, Storage.prototype.setItem);
  return error;
}
