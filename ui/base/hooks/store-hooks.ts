import { useCallback, useEffect, useRef, useSyncExternalStore } from "react";

interface Store<Snapshot> {
  subscribe(listener: () => void): () => void;
  getSnapshot(): Snapshot;
}

interface KeyedStore<Key, Snapshot> {
  subscribeKey(key: Key, listener: () => void): () => void;
  getSnapshot(key: Key): Snapshot;
}

type Equality<Value> = (one: Value, other: Value) => boolean;

export function useStoreSnapshot<Snapshot>(store: Store<Snapshot>): Snapshot {
  return useStoreSelector(store, identity);
}

/** Renders again only when the selected value is no longer equal. */
export function useStoreSelector<Snapshot, Value>(
  store: Store<Snapshot>,
  select: (snapshot: Snapshot) => Value,
  isEqual: Equality<Value> = Object.is,
): Value {
  const subscribe = useCallback((listener: () => void) => store.subscribe(listener), [store]);
  return useSelected(subscribe, () => select(store.getSnapshot()), isEqual);
}

export function useKeyedSnapshot<Key, Snapshot>(store: KeyedStore<Key, Snapshot>, key: Key) {
  return useKeyedStoreSelector(store, key, identity<Snapshot>);
}

/** Renders again only when the selected value of that key is no longer equal. */
export function useKeyedStoreSelector<Key, Snapshot, Value>(
  store: KeyedStore<Key, Snapshot>,
  key: Key,
  select: (snapshot: Snapshot) => Value,
  isEqual: Equality<Value> = Object.is,
): Value {
  const subscribe = useCallback(
    (listener: () => void) => store.subscribeKey(key, listener),
    [store, key],
  );
  return useSelected(subscribe, () => select(store.getSnapshot(key)), isEqual);
}

/** Disposes of the service when the page goes for good, which no effect is notified of. */
export function useDisposeOnPageHide(service: { dispose(): void }): void {
  useEffect(() => {
    const onPageHide = ({ persisted }: PageTransitionEvent) => {
      if (!persisted) service.dispose();
    };
    addEventListener("pagehide", onPageHide);
    return () => removeEventListener("pagehide", onPageHide);
  }, [service]);
}

const identity = <Value>(value: Value): Value => value;

function useSelected<Value>(
  subscribe: (listener: () => void) => () => void,
  getValue: () => Value,
  isEqual: Equality<Value>,
): Value {
  const last = useRef<{ value: Value } | null>(null);
  return useSyncExternalStore(subscribe, () => {
    const value = getValue();
    if (!last.current || !isEqual(last.current.value, value)) last.current = { value };
    return last.current.value;
  });
}
