import { isDeepStrictEqual } from "node:util";
import { DuplicateIdentifierError } from "../errors.ts";
import type { SchemaObject } from "../model.ts";
import { inLocaleOrder, objectIdentifier } from "../names.ts";

export interface Pair<T> {
  old: T;
  next: T;
}

/** A recreated object is in both `deletes` and `adds`. */
export interface ObjectListDiff<T, Alter = Pair<T>> {
  adds: T[];
  deletes: T[];
  alters: Alter[];
}

/** The order of fields never matters, that of lists always does. */
export const canonicallyEqual = (a: unknown, b: unknown): boolean => isDeepStrictEqual(a, b);

/** Every matched pair that is not recreated is in `alters`, changed or not. */
export function diffByIdentifier<T extends SchemaObject>(
  oldObjects: T[],
  nextObjects: T[],
  mustRecreate: (pair: Pair<T>) => boolean = () => false,
): ObjectListDiff<T> {
  const toDelete = indexUniquely(oldObjects);
  const adds: T[] = [];
  const alters: Pair<T>[] = [];
  for (const [identifier, next] of indexUniquely(nextObjects)) {
    const old = toDelete.get(identifier);
    if (!old || mustRecreate({ old, next })) {
      adds.push(next);
    } else {
      alters.push({ old, next });
      toDelete.delete(identifier);
    }
  }
  return { adds, deletes: inLocaleOrder([...toDelete.values()]), alters };
}

export function withoutUnchanged<T>(diff: ObjectListDiff<T>): ObjectListDiff<T> {
  return { ...diff, alters: diff.alters.filter(({ old, next }) => !canonicallyEqual(old, next)) };
}

function indexUniquely<T extends SchemaObject>(objects: T[]): Map<string, T> {
  const index = new Map<string, T>();
  for (const object of objects) {
    const identifier = objectIdentifier(object);
    if (index.has(identifier)) throw new DuplicateIdentifierError(identifier);
    index.set(identifier, object);
  }
  return index;
}
