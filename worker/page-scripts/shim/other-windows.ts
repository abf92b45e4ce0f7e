import { describeLost, followChanges } from "./list-loss.ts";
import { hasDraft } from "./typed-fields.ts";

/** What the page has last read or wanted to save. More may be stored, from other windows of the app. */
const known = new Map<string, string | null>();

/** Much code reads its list each time that it draws, and goes on with the first one all the same. */
export function noteRead(key: string, value: string | null): void {
  const former = known.get(key);
  if (former === undefined || !shared.has(key)) known.set(key, value);
  else if (value !== former) {
    const example = describeLost(value ?? "", former ?? "");
    setTimeout(() => {
      const isShown = document.body.textContent.includes(example);
      if (isShown && known.get(key) === former) known.set(key, value);
    }, 100);
  }
}

/** Tells the other windows that the user has entered something here. What a timer saves they need not show. */
const entered = new BroadcastChannel("morvint-entered");
let isOutdated = false;
entered.addEventListener("message", () => (isOutdated = true));

/** What the user enters is saved by then. A timer goes on saving after he has left for the other window. */
const enterMs = 2_000;
let usedAt = -Infinity;
for (const type of ["pointerdown", "keydown"])
  window.addEventListener(type, () => (usedAt = performance.now()), true);

/** What other windows have saved. An app that is in one alone may change its storage in ways that we don't follow. */
const shared = new Set<string | null>();
window.addEventListener("storage", ({ key }) => shared.add(key));

/** Whoever has just clicked in a field begins to type by then. */
const pauseMs = 1_000;

interface Saving {
  key: string;
  value: string;
  stored: string | null;
  /** New code has just begun, which may give all entries another form. */
  isOfNewCode: boolean;
  /** Loads the page anew. */
  showAll(): void;
}

/** Two windows may show an app at once. What one saves is what has changed there, and not what the other lacks. */
export function withThoseElsewhere({ key, value, stored, isOfNewCode, showAll }: Saving): string {
  const former = known.get(key);
  known.set(key, value);
  const isInUse = performance.now() - usedAt < enterMs;
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- A channel has none.
  if (isInUse && stored !== value) entered.postMessage(key);
  if (!shared.has(key) || former === undefined || !stored) return value;
  if (stored === former || stored === value) return value;
  if (isOfNewCode && value !== former) return value;
  const all = value === former ? stored : followChanges(stored, former, value).value;
  if (all !== value && isOutdated && (isOfNewCode || isInUse))
    setTimeout(() => hasDraft() || showAll(), pauseMs);
  return all;
}

/** For a window that the app has opened. Nothing would fill its fields again, so it is not loaded anew. */
export function keepThoseElsewhere(): void {
  const { getItem, setItem } = Storage.prototype;
  Storage.prototype.getItem = function (this: Storage, key: string) {
    const value = getItem.call(this, key);
    if (this === localStorage) noteRead(key, value);
    return value;
  };
  Storage.prototype.setItem = function (this: Storage, key: string, given: unknown) {
    let value = String(given);
    if (this === localStorage) {
      const stored = getItem.call(this, key);
      value = withThoseElsewhere({ key, value, stored, isOfNewCode: false, showAll() {} });
    }
    setItem.call(this, key, value);
  };
}
