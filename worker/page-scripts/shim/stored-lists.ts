/** An app draws what it has loaded a moment later, and fails then. Some pretend to load for a second. */
const drawMs = 3000;

/** Lists without entries, also several in one object. */
const empty = /^[[{](?:[[\]{},]|"\w+":)*$/;

/**
 * Many apps save an empty list before they have loaded that of the user. If they then fail to show its
 * entries, such as by a missing import, these would be gone for good.
 */
export function keepStoredLists(): void {
  const emptied = new Map<string, string>();
  const { setItem } = Storage.prototype;
  Storage.prototype.setItem = function (this: Storage, key: string, value: string) {
    const former = empty.test(value) && this === localStorage && this.getItem(key);
    try {
      setItem.call(this, key, value);
    } catch (error) {
      // The storage is full: the error tells the app's place, and not this one.
      Error.captureStackTrace(error as Error, Storage.prototype.setItem);
      throw error;
    }
    if (!former || former.length <= value.length) return;
    emptied.set(key, former);
    setTimeout(() => emptied.delete(key), drawMs);
  };
  window.addEventListener("error", ({ error }) => {
    if (!(error instanceof Error)) return;
    for (const [key, list] of emptied)
      if (empty.test(localStorage.getItem(key) ?? "")) setItem.call(localStorage, key, list);
  });
}
