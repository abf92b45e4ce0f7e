import { atomWithStorage, createJSONStorage } from "jotai/utils";

/** What the user has begun, by chat. It outlasts a reload of the window, and ends with the window. */
export const reloadAtom = <Value>(name: string) =>
  atomWithStorage<ReadonlyMap<number, Value>>(
    name,
    new Map(),
    createJSONStorage(() => sessionStorage, {
      replacer: (_key, value) => (value instanceof Map ? [...value] : value),
      reviver: (key, value) => (key === "" ? new Map(value as [number, Value][]) : value),
    }),
    { getOnInit: true },
  );
