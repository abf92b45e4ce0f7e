import { useSyncExternalStore } from "react";

function createStore<T>(key: string, initial: T) {
  const listeners = new Set<() => void>();
  let text: string | null = null;
  let value = initial;

  /** Returns the same value until somebody has saved another one, be it in another window. */
  function get(): T {
    const stored = localStorage.getItem(key);
    if (stored !== text) {
      text = stored;
      value = stored === null ? initial : parse(stored);
    }
    return value;
  }

  function set(next: T | ((former: T) => T)) {
    const changed = next instanceof Function ? next(get()) : next;
    if (changed === undefined) localStorage.removeItem(key);
    else localStorage.setItem(key, JSON.stringify(changed));
    for (const listener of listeners) listener();
  }

  function subscribe(listener: () => void) {
    listeners.add(listener);
    window.addEventListener("storage", listener);
    return () => {
      listeners.delete(listener);
      window.removeEventListener("storage", listener);
    };
  }

  return { get, set, subscribe };
}

/** Other code may have saved a text as it is. */
function parse(text: string) {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

const stores = new Map<string, unknown>();

/**
 * Like `useState`, for what the user enters: it stays in the browser under the key, and all components
 * with the same key share it. Nothing is saved before the user changes it.
 */
export function useLocalStorage<T>(key: string, initial: T) {
  const store = (stores.get(key) ?? createStore(key, initial)) as ReturnType<typeof createStore<T>>;
  stores.set(key, store);
  return [useSyncExternalStore(store.subscribe, store.get), store.set] as const;
}
