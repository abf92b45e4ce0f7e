import { atom, type SetStateAction } from "jotai";
import { withEntry, withoutEntry } from "./collections.ts";

/** By chat; null stands for what belongs to none. */
type Entries = ReadonlyMap<number | null, unknown>;

const none: Entries = new Map();

/**
 * What the user has begun outside of the composers and neither sent nor saved, by the name of its field.
 * The host keeps it with the drafts of prompts, so it outlasts a reload, a quit and a crash.
 */
export const begunAtom = atom<ReadonlyMap<string, Entries>>(new Map());

/** What is begun in a field of which each chat has its own. */
export const begunByChatAtom = <Value>(field: string) =>
  atom(
    (get) => (get(begunAtom).get(field) ?? none) as ReadonlyMap<number, Value>,
    (get, set, change: SetStateAction<ReadonlyMap<number, Value>>) => {
      const earlier = (get(begunAtom).get(field) ?? none) as ReadonlyMap<number, Value>;
      const next = typeof change === "function" ? change(earlier) : change;
      if (next !== earlier) set(begunAtom, (all) => withEntry(all, field, next));
    },
  );

/** What is begun in a field that belongs to no chat. Undefined takes it out. */
export const begunFieldAtom = <Value>(field: string) =>
  atom(
    (get) => get(begunAtom).get(field)?.get(null) as Value | undefined,
    (get, set, value: Value | undefined) => {
      const entries = get(begunAtom).get(field) ?? none;
      const next =
        value === undefined ? withoutEntry(entries, null) : withEntry(entries, null, value);
      set(begunAtom, (all) => withEntry(all, field, next));
    },
  );
