import { changeInFrameName, frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { findReturn, followCode, judgeCode, type Returned } from "./code-return.ts";
import { isInCode, moduleLoads } from "./hot-updates.ts";
import {
  changeKept,
  type Copies,
  type Former,
  type Kept,
  note,
  noteChange,
  type Period,
  periodOf,
  readStorage,
} from "./kept-entries.ts";
import { bringCopyOfStoreBack, copyAllStores, isOfStores, listKeptStores } from "./kept-stores.ts";
import { beginLook } from "./look.ts";
import { isModuleRun, isSecondRun } from "./running-code.ts";
import { countLost, describe, hasEntries, isKnown, lacks } from "./stored-entries.ts";
import {
  hasDraft,
  isEmptied,
  keepFieldsOfUpdate,
  loadAndGoOn,
  noteSaving,
} from "./typed-fields.ts";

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
/** It saves again once the user goes on with it. Until then, the server may only be slow. */
let mayStay = false;

function loadAnew(): void {
  isLeaving = true;
  // The browser may never answer where the former page has ended as it kept something. The next page takes over the notes.
  const patience = new Promise((end) => setTimeout(end, beginMs));
  void Promise.race([changeKept(() => {}), patience]).finally(() => {
    loadAndGoOn();
    // The app may ask the user first, who stays.
    setTimeout(() => (mayStay = true), beginMs);
  });
}

function loadAnewAfterDraft(): void {
  if (hasDraft()) setTimeout(loadAnewAfterDraft, beginMs);
  else loadAnew();
}

/**
 * A published app may do with the browser's storage what it wants, and so may this one. Only where its code was changed,
 * what the user has entered may be gone by that. So all that stands there is copied whenever a page begins, and before
 * changed code first changes something. The user can have each copy back. Where new code begins by taking something away,
 * the panel tells him. Returns what is to be called when code takes something from a database.
 */
export function keepStoredLists(): () => void {
  let usedAt = -1;
  // A chosen file, which may be a list of customers, comes long after the click. Other fields also tell of a change when
  // an update takes them out of the page.
  for (const type of ["pointerdown", "keydown", "drop", "change"])
    window.addEventListener(
      type,
      ({ isTrusted, target }) => {
        const isUse = type !== "change" || (target as HTMLInputElement).type === "file";
        if (!isTrusted || !isUse) return;
        usedAt = performance.now();
        if (mayStay) isLeaving = mayStay = false;
      },
      true,
    );

  let failedAt = -1;
  window.addEventListener("error", () => (failedAt = performance.now()));

  let begunAt = -1;
  /** Under these names, the user has saved something with this code. */
  const saved = new Set<string>();
  const begin = (at: number) => {
    begunAt = at;
    saved.clear();
    note({ at, entries: readStorage() });
    timer ??= setTimeout(judge, beginMs);
  };

  const keepBefore = (key: string, value: string | null) => {
    const former = read(key);
    if (former === value) return;
    noteSaving(value ?? undefined);
    noteChange();
    const at = changedAt();
    if (at !== begunAt) begin(at);
    if (usedAt > updatedAt()) {
      if (timer) judge();
      const entries = at > 0 && !saved.has(key) && readStorage();
      saved.add(key);
      // In one step, he changes one entry, or moves some. The others may have been there for the former code only.
      queueMicrotask(() => {
        if (!entries || countLost(former, value, readStorage()) < 2) return;
        note({ at, entries, lost: key });
        timer ??= setTimeout(judge, beginMs);
      });
    }
    // The open page would save over it what it still shows. Some code does it at each start.
    if (usedAt > updatedAt() || !isModuleRun()) return;
    if (getItem.call(sessionStorage, followedName) === `${begunAt}`) return;
    setItem.call(sessionStorage, followedName, `${begunAt}`);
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
      keepBefore(key, String(value));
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
      keepBefore(key, null);
    }
    removeItem.call(this, key);
  };
  Storage.prototype.clear = function (this: Storage) {
    if (this === localStorage) {
      if (isLeaving) return;
      for (const key of Object.keys(localStorage)) keepBefore(key, null);
      // Code may do it to make room for a photo, long after it has begun.
      note({ at: begunAt, entries: readStorage() });
    }
    clear.call(this);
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
    // The page that is loaded for it may hear of it, too.
    if (key === returnedName && Number(newValue) > performance.timeOrigin) loadAnewAfterDraft();
  });

  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Whether changed code has taken something away as it began. */
  const judge = () => {
    const at = changedAt();
    if (at !== begunAt) begin(at);
    clearTimeout(timer);
    timer = undefined;
    const present = readStorage();
    const hasFailed = failedAt > updatedAt() && isEmptied();
    const page = { hasFailed, isUsed: usedAt > updatedAt() };
    // The code has gone meanwhile, and what stands there is that of another version.
    void giveBack(async (kept, copies) =>
      isLeaving ? {} : judgeCode(kept, copies, present, page),
    );
  };

  /** The page would tell it anew each time. */
  let told = "";
  const tellOffers = async (kept: Kept, copies: Copies) => {
    const isOneOf = (all: Former[]) => (list: Former) =>
      all.some(({ copy, name }) => copy === list.copy && name === list.name);
    const wanted = [...kept.lost, ...kept.others];
    const all = wanted.map(({ copy }) => copy);
    const stores = all.some(isOfStores) ? await listKeptStores() : [];
    // A list that holds nothing more than the present one could only take something from the user, unless the page stays
    // empty with that.
    const always = [...kept.lost, kept.replaced ?? []].flat();
    const isOffered = (list: Former, isMissed = true) => isOneOf(isMissed ? wanted : always)(list);
    const offers = await describeLists(copies, all, stores, isOffered);
    // Some may be there again.
    kept.lost = kept.lost.filter(isOneOf(offers));
    kept.others = kept.others.filter((one) => one.isHidden || isOneOf(offers)(one));
    for (const one of kept.others.filter(({ isHidden }) => isHidden)) {
      const example = describe(one.name, read(one.name));
      if (example && !(await isInCode(one.name))) offers.unshift({ ...one, example });
    }
    const next = JSON.stringify(offers);
    // A window that the app has opened has no panel, and the next page tells it itself.
    if (told !== next && window.parent !== window)
      postToPanel({ type: "morvint-page-lacks-entries", copies: offers });
    told = next;
  };

  /** Puts back what the page has replaced, and shows it. */
  const giveBack = async (find: (kept: Kept, copies: Copies) => Promise<Returned>) => {
    let isReturned = false;
    await changeKept(async (kept, copies) => {
      const { entries, isNew = false } = await find(kept, copies);
      const present = readStorage();
      const next = entries ?? present;
      const changed = Object.keys({ ...present, ...next }).filter(
        (key) => next[key] !== present[key],
      );
      if (changed.length > 0) await copies.add(periodOf(kept, changedAt()));
      isReturned = isNew || changed.length > 0;
      isLeaving ||= isReturned;
      for (const key of changed)
        if (next[key] === undefined) removeItem.call(localStorage, key);
        else setItem.call(localStorage, key, next[key]);
      if (!isLeaving) await tellOffers(kept, copies);
    });
    if (!isReturned) return;
    setItem.call(localStorage, returnedName, `${Date.now()}`);
    removeItem.call(localStorage, returnedName);
    loadAnew();
  };

  onPanelMessages({
    "morvint-code-went-back": (codeReturn) =>
      void giveBack(async (kept, copies) => {
        timer ??= setTimeout(judge, beginMs);
        if (!codeReturn.isLook) return followCode(kept, copies, codeReturn);
        const { present, former } = await findReturn(structuredClone(kept), copies, codeReturn);
        const lists = Object.entries(former).map(([name, list]) => {
          const now = present[name] ?? "";
          return [name, now && isKnown(list, now) ? now : list] as const;
        });
        beginLook(Object.fromEntries(lists), codeReturn.at);
        // His own entries stay as they are, whatever this code has done before.
        return { entries: present, isNew: true };
      }),
    "morvint-user-knows-losses": () =>
      void changeKept((kept, copies) => {
        kept.lost = kept.others = [];
        return tellOffers(kept, copies);
      }),
    // A recording is about to clear them.
    "morvint-keep-entries"() {
      void copyAllStores();
      void changeKept(async (kept, copies) => {
        await copies.add(periodOf(kept, changedAt()));
      });
    },
    "morvint-list-copies": () => void tellCopies(),
    "morvint-bring-copy-back": ({ copy, name }) =>
      void giveBack(async (kept, copies) => {
        if (isOfStores(copy)) {
          const left = await bringCopyOfStoreBack(copy, name);
          if (left !== undefined) kept.others.push({ copy: left, name });
          return { isNew: left !== undefined };
        }
        const period = periodOf(kept, changedAt());
        // The files of an undo come a moment after it has begun.
        const isOfReturn = ({ back, at }: Period) => back && period.at - at < beginMs;
        kept.periods.findLast(isOfReturn)?.back?.push(name);
        const present = readStorage();
        const replaced = { copy: await copies.add(period, present), name };
        kept.others.push(replaced);
        const former = await copies.read(copy);
        if (!former) return {};
        // The code may move it into a database. Offered again, its entries would come there once more with each click.
        const isOther = (one: Former) => one.copy !== copy || one.name !== name;
        [kept.lost, kept.others] = [kept.lost.filter(isOther), kept.others.filter(isOther)];
        const entries = { ...present, [name]: former[name]! };
        // If the code can't go on with it, he is told.
        kept.replaced = replaced;
        kept.unjudged = await copies.add(period, entries);
        return { entries };
      }),
  });
  begin(changedAt());
  return () => {
    if (usedAt <= updatedAt()) timer ??= setTimeout(judge, beginMs);
  };
}

async function tellCopies(): Promise<void> {
  const stores = await listKeptStores().catch(() => []);
  await changeKept(async ({ periods }, copies) => {
    const all = periods.flatMap((period) => period.copies);
    const lists = await describeLists(copies, all, stores);
    postToPanel({ type: "morvint-page-has-copies", copies: lists });
  });
}

interface Description extends Former {
  example: string;
}

/** What differs from the present, the newest first. */
async function describeLists(
  copies: Copies,
  all: number[],
  stores: Description[],
  isShown: (list: Former, isMissed?: boolean) => boolean = () => true,
): Promise<Description[]> {
  const present = readStorage();
  const lists = new Map<string, Description>();
  for (const copy of new Set(all))
    for (const [name, list] of Object.entries((await copies.read(copy)) ?? {})) {
      const example = list !== present[name] && describe(name, list, present[name], present);
      // Of several that are the same, the last one.
      if (example && isShown({ copy, name }, lacks(present[name], list)))
        lists.set(JSON.stringify([name, list]), { copy, name, example });
    }
  return [...stores.filter((one) => isShown(one)), ...lists.values()].toSorted(
    (one, other) => other.copy - one.copy,
  );
}

const changedModules = () => moduleLoads().filter(changeOf);

/** When the module was changed, or 0 if it is as the server has found it. */
const changeOf = ({ name, startTime }: PerformanceResourceTiming): number =>
  name.includes(".hot-update.")
    ? performance.timeOrigin + startTime
    : Number(/\?t=(\d+)$/.exec(name)?.[1] ?? 0);

/** When the code was last changed; 0 if it was not. */
export const changedAt = () =>
  Math.max(changeInFrameName(window.name), ...changedModules().map(changeOf), 0);

/** When the page has last got changed code. */
const updatedAt = () =>
  Math.max(
    0,
    changeInFrameName(window.name) - performance.timeOrigin,
    ...changedModules().map(({ responseEnd }) => responseEnd),
  );

/** Later, an app that nobody uses does its own work, such as to take away old orders. */
export function isBeginning(): boolean {
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  const loadedAt = load?.loadEventEnd || performance.now();
  return performance.now() - Math.max(loadedAt, updatedAt()) < beginMs;
}
