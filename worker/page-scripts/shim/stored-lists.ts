import { changeInFrameName, frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { followCode, judgeCode, returnMissing, type Returned } from "./code-return.ts";
import { moduleLoads } from "./hot-updates.ts";
import {
  changeKept,
  type Copies,
  findLacking,
  type Kept,
  note,
  noteChange,
  periodOf,
  readStorage,
  withoutNumbers,
} from "./kept-entries.ts";
import {
  bringCopyOfStoresBack,
  copyAllStores,
  findMissingInStores,
  isOfStores,
  listKeptStores,
} from "./kept-stores.ts";
import { beginLook } from "./look.ts";
import { isModuleRun, isSecondRun } from "./running-code.ts";
import {
  describe,
  findMissing,
  hasChangedEntries,
  hasEntries,
  isMissed,
  replacesAll,
} from "./stored-form.ts";
import { hasDraft, keepFieldsOfUpdate, loadAndGoOn, noteSaving } from "./typed-fields.ts";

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

/** To be called when the user may have entered something. */
let noteUse = () => {};
export const noteSavingInDatabase = (): void => noteUse();

/**
 * A published app may do with the browser's storage what it wants, and so may this one. Only where its code was changed,
 * what the user has entered may be gone by that. So all that stands there is copied whenever a page begins, and before
 * changed code first changes something. The user can have each copy back. Where new code begins by taking something away,
 * the panel tells him.
 */
export function keepStoredLists(): void {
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

  let begunAt = -1;
  /** Under these names, this code has saved something. */
  const saved = new Set<string>();
  /** Those that the page has used. */
  const names = new Set<string>();
  const noteName = (key: string) => {
    if (names.size === names.add(withoutNumbers(key)).size) return;
    timer ??= setTimeout(judge, beginMs);
  };
  const begin = (at: number) => {
    begunAt = at;
    saved.clear();
    note({ at, entries: readStorage() });
    timer ??= setTimeout(judge, beginMs);
  };
  /** Returns whether the user may have entered it. */
  const noteCode = (key: string): boolean => {
    const at = changedAt();
    if (at !== begunAt) begin(at);
    const isUsed = usedAt > updatedAt();
    if (isUsed && timer) judge();
    return isUsed && !saved.has(key);
  };
  noteUse = () => {
    if (!noteCode("")) return;
    saved.add("");
    note({ at: begunAt, key: "" });
  };

  const keepBefore = (key: string, value: string | null) => {
    const former = read(key);
    noteName(key);
    if (former === value) return;
    noteSaving(value ?? undefined);
    noteChange();
    if (noteCode(key)) {
      saved.add(key);
      const isLoss = begunAt > 0 && former !== null && replacesAll(former, value ?? "");
      // He may have deleted them, but not put others in their place.
      const isOfCode = isLoss && hasEntries(value);
      note({ at: begunAt, key, ...(isLoss && { isLoss, isOfCode, entries: readStorage() }) });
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
    noteName(key);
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
    // Code that has only read there counts, too: the code before it does not know what that has read.
    if (at !== begunAt) begin(at);
    clearTimeout(timer);
    timer = undefined;
    const present = readStorage();
    void changeKept(async (kept, copies) => {
      // The code has gone meanwhile, and what stands there is that of another version.
      if (isLeaving) return;
      kept.names = [...new Set([...kept.names, ...names])];
      await judgeCode(kept, copies, present, performance.timeOrigin);
      await tellOfLosses(kept, copies);
    });
  };

  /** The page would tell it anew each time. */
  let told = "";
  const tellOfLosses = async (kept: Kept, copies: Copies) => {
    const all = new Set<string>();
    for (const copy of new Set(kept.lacking)) {
      const { changed, now, missing } = isOfStores(copy)
        ? await findMissingInStores(copy)
        : findLacking((await copies.read(copy)) ?? {});
      // Also a tick, or an amount that stands in another entry, too.
      const isReplaced = kept.periods.some((one) => one.isReplaced && one.copies[0] === copy);
      if (isMissed(changed, now, missing) || (isReplaced && hasChangedEntries(changed, now)))
        all.add(describe(missing.length > 0 ? [] : changed, missing) || Object.keys(changed)[0]!);
      // Some may be there again, as by a redo.
      else kept.lacking = kept.lacking.filter((one) => one !== copy);
    }
    const examples = [...all];
    const next = JSON.stringify(examples);
    // A window that the app has opened has no panel, and the next page tells it itself.
    if (told !== next && window.parent !== window && !isLeaving)
      postToPanel({ type: "morvint-page-lacks-entries", examples });
    told = next;
  };

  /** Puts back what the page has replaced, and shows it. */
  const giveBack = async (find: (kept: Kept, copies: Copies) => Promise<Returned>) => {
    await changeKept(async (kept, copies) => {
      const { entries, isNew } = await find(kept, copies);
      isLeaving ||= isNew === true;
      const present = readStorage();
      for (const key of Object.keys({ ...present, ...entries })) {
        const value = entries ? entries[key] : present[key];
        if (value === present[key]) continue;
        isLeaving = true;
        if (value === undefined) removeItem.call(localStorage, key);
        else setItem.call(localStorage, key, value);
      }
      if (!isLeaving) await tellOfLosses(kept, copies);
    });
    if (isLeaving) showReturned();
  };
  const showReturned = () => {
    setItem.call(localStorage, returnedName, `${Date.now()}`);
    removeItem.call(localStorage, returnedName);
    loadAnew();
  };

  onPanelMessages({
    "morvint-code-went-back": (codeReturn) =>
      void giveBack(async (kept, copies) => {
        if (!codeReturn.isLook) return followCode(kept, copies, codeReturn);
        const { entries, left } = await followCode(structuredClone(kept), copies, codeReturn);
        beginLook(entries ?? readStorage(), codeReturn.at);
        // His own entries stay as they are, whatever this code has done before.
        return { entries: left, isNew: true };
      }),
    "morvint-user-knows-losses": () =>
      void changeKept((kept, copies) => {
        kept.lacking = [];
        return tellOfLosses(kept, copies);
      }),
    // A recording is about to clear them.
    "morvint-keep-entries"() {
      void copyAllStores();
      void changeKept(async (kept, copies) => {
        await copies.add(periodOf(kept, changedAt()));
      });
    },
    "morvint-list-copies": () => void tellCopies(),
    "morvint-bring-copy-back"({ copy }) {
      void giveBack(async (kept, copies) => {
        if (isOfStores(copy)) return { isNew: (await bringCopyOfStoresBack(copy)) !== undefined };
        const present = readStorage();
        const former = (await copies.read(copy)) ?? {};
        const period = periodOf(kept, changedAt());
        const left = await copies.add(period, present);
        // Also a count of visits.
        const isMissing = (one?: string, other?: string) => findMissing([one], [other]).length > 0;
        const back = returnMissing(former, present, isMissing);
        const isSame = JSON.stringify(back) === JSON.stringify(present);
        // He may want to take back what he has entered.
        const entries = isSame ? former : back;
        const found = kept.periods.find(({ copies: [first] }) => first === copy);
        kept.generation = found?.generation ?? kept.generation;
        kept.lacking = [...kept.lacking.filter((one) => one !== copy), left];
        period.isUsed = true;
        // If the code takes them away again, he is told why.
        kept.isWanted = true;
        kept.unjudged = await copies.add(period, entries);
        return { entries };
      });
    },
  });
  begin(changedAt());
}

async function tellCopies(): Promise<void> {
  const stores = await listKeptStores().catch(() => []);
  await changeKept(async ({ periods }, copies) => {
    const all = new Map<string, { copy: number; example: string }>();
    for (const copy of periods.flatMap((period) => period.copies)) {
      const { changed, missing } = findLacking((await copies.read(copy)) ?? {});
      const settings = Object.entries(changed)
        .map((one) => one.join(": "))
        .filter((one) => one.length < 50 && !/[[{]/.test(one));
      // Nobody can read a photo.
      const texts = [describe(changed, missing), ...settings].filter(Boolean).join(", ");
      const example = texts.slice(0, 150) || Object.keys(changed)[0];
      // Of several that are the same, the last one.
      if (example) all.set(JSON.stringify(changed), { copy, example });
    }
    const newestFirst = [...stores, ...all.values()].toSorted(
      (one, other) => other.copy - one.copy,
    );
    postToPanel({ type: "morvint-page-has-copies", copies: newestFirst });
  });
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
