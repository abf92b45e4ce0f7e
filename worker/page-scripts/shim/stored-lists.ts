import { changeInFrameName, frameNameOf } from "#bridge/shared/preview-page/frame-name.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { type Change, followCode, noteLosses } from "./code-return.ts";
import { moduleLoads } from "./hot-updates.ts";
import {
  changeKept,
  type Copies,
  type Kept,
  type Loss,
  type Note,
  note,
  periodOf,
  readStorage,
} from "./kept-entries.ts";
import {
  beginsAnew,
  countEntries,
  describeGone,
  hasEntries,
  hasSeveral,
  isShownIn,
  isIn,
  lacksOne,
  listTexts,
  losesEntries,
  standsIn,
} from "./list-loss.ts";
import {
  bringStoresBack,
  copyAllStores,
  isOfStores,
  listKeptStores,
  readStoredLists,
} from "./kept-stores.ts";
import { beginLook } from "./look.ts";
import { findMoved, noteRenamed } from "./renamed-lists.ts";
import { isComponentRun, isModuleRun, isSecondRun } from "./running-code.ts";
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

function loadAnew(): void {
  isLeaving = true;
  // The browser may never answer where the former page has ended as it kept something. The next page takes over the notes.
  const patience = new Promise((end) => setTimeout(end, beginMs));
  void Promise.race([changeKept(() => {}), patience]).finally(() => {
    loadAndGoOn();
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
 * code that does not know the form of his entries. So all that stands there is copied before changed code first changes
 * it, and whenever a page begins. The user can have each copy back. Where new code has lost entries, the panel tells him.
 */
export function keepStoredLists(): void {
  let usedAt = -1;
  /** What the page has read since the user last did something. */
  const newlyRead = new Set<string>();
  /** What it has read at all. */
  const everRead = new Set<string>();
  /** When the page has last read or saved something, and when the user did something after that. */
  const knownAt = new Map<string, number>();
  const shownAt = new Map<string, number>();
  /** What the page showed then, once its code was changed. */
  let shownText = "";
  // A chosen file, which may be a list of customers, comes long after the click. Other fields also tell of a change when
  // an update takes them out of the page.
  for (const type of ["pointerdown", "keydown", "drop", "change"])
    window.addEventListener(
      type,
      ({ isTrusted, target }) => {
        const isUse = type !== "change" || (target as HTMLInputElement).type === "file";
        if (!isTrusted || !isUse) return;
        usedAt = performance.now();
        const updated = updatedAt();
        for (const [key, at] of knownAt) if (at > updated) shownAt.set(key, usedAt);
        shownText = (updated > 0 && document.body.textContent) || "";
        newlyRead.clear();
      },
      true,
    );

  let begunAt = -1;
  /** Under these names, this code has saved something, if only what stood there. */
  const saved = new Set<string>();
  /** What this page has told of. */
  const noted = new Set<string>();
  const begin = (at: number) => {
    begunAt = at;
    saved.clear();
    noted.clear();
    note({ at, entries: readStorage() });
    judgeLater();
  };

  /** What stood there before a list was replaced of which the user may have seen none. */
  let replaced: Note | undefined;

  /** Whether the user has done something while this code knew what stands there. */
  const isShown = (key: string) => shownAt.get(key)! > updatedAt();
  /** New code may also empty a list without reading it. A page that an update has left as it was reads none, either. */
  const losesAllUnseen = (former: string, value: string) =>
    !hasEntries(value) && !isShownIn(former, shownText);

  /**
   * Nobody deletes what he has not seen: a page to which he has gone within the app may begin by losing it. Or new code
   * shows none of the entries, and saves that only with the first one that he adds. But an update of another part has a
   * page read nothing before he deletes one there.
   */
  const losesUnseen = (key: string, former: string, value: string) =>
    newlyRead.has(key) &&
    !isShown(key) &&
    (losesAllUnseen(former, value) || !lacksOne(former, value))
      ? losesEntries(former, value)
      : beginsAnew(former, value);

  const noteChange = (key: string, value: string | null) => {
    const former = read(key);
    if (former !== value) noteSaving(value ?? undefined);
    const at = changedAt();
    if (at !== begunAt) begin(at);
    const isFirst = !saved.has(key);
    saved.add(key);
    knownAt.set(key, performance.now());
    if (former === value) return;
    const isUsed = usedAt > updatedAt();
    if (isUsed && timer) judge();
    // A page to which he has gone within the app may begin by changing entries, such as all prices. What it adds may be
    // his: a link may add what it stands beside. That is one entry, and not all with which a list begins.
    const isOfPage =
      isUsed &&
      !isShown(key) &&
      (newlyRead.has(key) || losesAllUnseen(former ?? "", value ?? "")) &&
      isComponentRun();
    const isAdded =
      countEntries(value ?? "") > countEntries(former ?? "") &&
      !(former === null && hasSeveral(value ?? ""));
    const isOfCode = !isUsed || (isOfPage && !isAdded);
    const noteOnce = (name: string, one: () => Note) => {
      if (!noted.has(name)) note(one());
      noted.add(name);
    };
    if (!isOfCode)
      noteOnce("made", () => ({
        at,
        entries: readStorage(),
        isMade: true,
      }));
    const isDeleted = isOfCode && value === null;
    const isBack = () => read(key) === former;
    const moved = former === null && value ? findMoved(readStorage(), value) : undefined;
    noteOnce(`${isOfCode} ${isDeleted} ${key}`, () => ({
      at,
      key,
      isOfCode,
      isDeleted,
      moved,
      isBack,
    }));
    const isIdle = !isBeginning() && performance.now() - usedAt > beginMs;
    if (isIdle && !isFirst && former && value && !losesEntries(former, value))
      noteOnce(`ongoing ${key}`, () => ({ at, key, isOfCode, isOngoing: true }));
    // Later, an app that nobody uses does its own work, such as to take away old orders.
    if (isOfCode && isBeginning()) judgeLater();
    if (isUsed && former && value && (isOfPage || (isFirst && losesUnseen(key, former, value)))) {
      replaced = note({ at, entries: readStorage(), key, isOfCode: true, isBack });
      judgeLater();
    }
    // The open page would save over it what it still shows. Some code does it at each start.
    if (!isOfCode || !isModuleRun() || getItem.call(sessionStorage, followedName) === `${at}`)
      return;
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
    newlyRead.add(key);
    everRead.add(key);
    knownAt.set(key, performance.now());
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
  const judgeLater = () => (timer ??= setTimeout(judge, beginMs));

  /** Whether the code has lost entries since it has begun. */
  const judge = () => {
    clearTimeout(timer);
    timer = undefined;
    const at = begunAt;
    const former = replaced;
    replaced = undefined;
    const present = readStorage();
    void changeKept(async (kept, copies) => {
      const copy = former?.copy ?? kept.unjudged;
      kept.unjudged = replaced?.copy;
      const entries = (at > 0 && (await copies.read(copy))) || {};
      const { notMissed, wanted } = periodOf(kept, at);
      const all = Object.values(present);
      const made = Object.keys(present).filter((key) => entries[key] !== present[key]);
      const lost = Object.keys(entries).filter(
        (key) =>
          !notMissed.includes(key) &&
          entries[key] !== present[key] &&
          losesEntries(entries[key]!, present[key] ?? "", all) &&
          !standsIn(
            entries[key]!,
            made.map((other) => present[other]!),
          ),
      );
      const again = lost.find((key) => wanted.includes(key));
      if (again !== undefined) reportError(describeLoss(again));
      for (const key of lost) {
        const lists = Object.values(entries);
        const example = describeGone(entries[key]!, { lists, now: all, before: [] });
        if (example !== undefined) kept.losses.push({ copy: copy!, key, example, isOfCode: true });
      }
      // Some code begins a list anew each day.
      notMissed.push(...lost);
      const page = { path: location.pathname, names: [...everRead], present };
      // As the page began, it had none of its modules yet.
      await noteRenamed(kept, copies, { period: periodOf(kept, changedAt()), ...page });
      await tellOfLosses(kept, copies);
    });
  };

  /** The page would tell it anew each time. */
  let told = "";
  const tellOfLosses = async (kept: Kept, copies: Copies) => {
    const present = readStorage();
    const copiesOfLost = await Promise.all(kept.losses.map(({ copy }) => copies.read(copy)));
    const isInDatabase = (loss: Loss) => loss.isInDatabase && present[loss.key] === undefined;
    const stored = kept.losses.some(isInDatabase) ? await readStoredLists().catch(() => []) : [];
    // Some may be there again, as by a redo.
    kept.losses = kept.losses.filter((loss, n) => {
      // Of a list that has another name now, copies may stand under several former ones.
      const names = loss.from === undefined ? Object.keys(present) : [...everRead];
      const lists = names.map((name) => present[name] ?? "");
      return !isIn(
        copiesOfLost[n]?.[loss.key] ?? "",
        isInDatabase(loss) ? [...lists, ...stored] : lists,
      );
    });
    // Nobody can read a photo.
    const examples = [...new Set(kept.losses.map(({ example, key }) => example || key))];
    const next = JSON.stringify(examples);
    // A window that the app has opened has no panel, and the next page tells it itself.
    if (told !== next && window.parent !== window && !isLeaving)
      postToPanel({ type: "morvint-page-lacks-entries", examples });
    told = next;
  };

  /** Puts back what the page has replaced, and shows it. */
  const giveBack = async (findChange: (kept: Kept, copies: Copies) => Promise<Change>) => {
    await changeKept(async (kept, copies) => {
      for (const [key, value] of Object.entries(await findChange(kept, copies))) {
        if (value === read(key)) continue;
        isLeaving = true;
        if (value === null) removeItem.call(localStorage, key);
        else setItem.call(localStorage, key, value);
      }
      // The next page begins with it.
      if (isLeaving) kept.unjudged = undefined;
      else await tellOfLosses(kept, copies);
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
        // His own entries stay as they are.
        const change = await followCode(structuredClone(kept), copies, codeReturn);
        const entries = Object.entries({ ...readStorage(), ...change });
        const shown = entries.filter((one): one is [string, string] => one[1] !== null);
        beginLook(Object.fromEntries(shown), codeReturn.at);
        isLeaving = true;
        return {};
      }),
    "morvint-user-knows-losses": () =>
      void changeKept((kept, copies) => {
        kept.losses = [];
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
      if (isOfStores(copy)) {
        void bringStoresBack(copy).then((isBack) => isBack && showReturned());
        return;
      }
      void giveBack(async (kept, copies) => {
        const entries = await copies.read(copy);
        if (!entries) return {};
        const present = readStorage();
        const period = periodOf(kept, changedAt());
        const left = await copies.add(period, present);
        // Beside the lists that he misses, he may have entered something since. What he had before he tried other
        // copies comes back whole.
        const missed = kept.losses
          .filter((one) => one.copy === copy && !one.isByChoice)
          .map(({ key }) => key);
        const keys = missed.length > 0 ? missed : Object.keys({ ...present, ...entries });
        const change = Object.fromEntries(keys.map((key) => [key, entries[key] ?? null]));
        kept.losses = kept.losses.filter((one) => one.copy !== copy);
        // If the code loses them again, he is told why.
        period.notMissed = [];
        period.wanted = keys.filter((key) => entries[key] !== present[key]);
        const since = kept.periods.slice(
          kept.periods.findIndex((one) => one.copies.includes(copy)),
        );
        const made = since.find((one) => one.made)?.made;
        const ofUser = since.flatMap(({ byUser }) => byUser);
        const lost = { copy: left, keys: ofUser, change, made, isByChoice: true };
        if (made) await noteLosses(kept, copies, lost);
        return change;
      });
    },
  });
  begin(changedAt());
}

async function tellCopies(): Promise<void> {
  const stores = await listKeptStores().catch(() => []);
  await changeKept(async (kept, copies) => {
    const all = [...stores, ...(await listCopies(kept, copies))];
    const newestFirst = all.toSorted((one, other) => other.copy - one.copy);
    postToPanel({ type: "morvint-page-has-copies", copies: newestFirst });
  });
}

/** The newest first, without those that hold nothing else than the page. */
async function listCopies({ periods }: Kept, copies: Copies) {
  const list = [];
  const present = JSON.stringify(Object.values(readStorage()));
  for (const copy of new Set(periods.flatMap((period) => period.copies).toReversed())) {
    const entries = Object.entries((await copies.read(copy)) ?? {});
    const example = entries
      .filter(([key, value]) => value !== read(key) && /[\p{L}\p{N}]/u.test(value))
      .map(([key, value]) => {
        const short = value.length > 50 ? key : `${key}: ${value}`;
        return listTexts(value, present) || short;
      })
      .join(", ");
    if (example) list.push({ copy, example: example.slice(0, 150) });
  }
  return list;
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

/** Begins with what the user understands, and goes on for the model. */
function describeLoss(key: string): Error {
  const error = new Error(
    `Your entries can't come back yet: the app replaces them whenever it opens. The page begins by saving another list over what the user has entered in "${key}" of the browser's storage. Let it read the list for its first state, in the form in which it is stored: useState(() => ...).`,
  );
  Error.captureStackTrace(error, Storage.prototype.setItem);
  return error;
}
