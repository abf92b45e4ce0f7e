/** React draws what an effect has loaded a moment later, and fails then. */
const drawMs = 500;

/**
 * Many apps save an empty list before they have loaded that of the user. If they then fail to show its
 * entries, such as by a missing import, these would be gone for good.
 */
export function keepStoredLists(): void {
  const emptied = new Map<string, string>();
  const { setItem } = Storage.prototype;
  Storage.prototype.setItem = function (this: Storage, key: string, value: string) {
    const former = /^(?:\[\]|\{\})$/.test(value) && this === localStorage && this.getItem(key);
    setItem.call(this, key, value);
    if (!former || former.length <= value.length) return;
    emptied.set(key, former);
    setTimeout(() => emptied.delete(key), drawMs);
  };
  window.addEventListener("error", ({ error }) => {
    if (!(error instanceof Error)) return;
    for (const [key, list] of emptied)
      if (localStorage.getItem(key)?.length === 2) setItem.call(localStorage, key, list);
  });
}
