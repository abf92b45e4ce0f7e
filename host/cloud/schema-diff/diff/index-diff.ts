/*
 * Sorts indexes into added, deleted and altered ones, where the choice between altering and
 * rebuilding is made per matched pair. A pair is rebuilt if its table is new, if its parent index
 * is rebuilt, or if the steps possible in place do not lead to the new index.
 */
import type { Index } from "../model.ts";
import { byIdentifier, objectIdentifier, qualifiedName } from "../names.ts";
import { canonicallyEqual, diffByIdentifier, type ObjectListDiff, type Pair } from "./list-diff.ts";

export function diffIndexes(
  oldIndexes: Index[],
  nextIndexes: Index[],
  addedTables: Set<string>,
): ObjectListDiff<Index> {
  const oldByName = byIdentifier(oldIndexes);
  const nextByName = byIdentifier(nextIndexes);

  function parentsOf({ old, next }: Pair<Index>): Pair<Index> | null {
    // A parent counts only if it is the same on both sides; a newly attached one cannot force a
    // rebuild.
    if (!next.parentIdx || !canonicallyEqual(old.parentIdx, next.parentIdx)) return null;
    const name = qualifiedName(next.parentIdx);
    const [oldParent, nextParent] = [oldByName.get(name), nextByName.get(name)];
    if (!oldParent || !nextParent) throw new Error(`could not find parent index ${name}`);
    return { old: oldParent, next: nextParent };
  }

  function mustRecreate(pair: Pair<Index>, visited: string[] = []): boolean {
    const identifier = objectIdentifier(pair.next);
    // `visited` holds the path from the first index up through its parents, so a circle of parents
    // throws instead of recursing forever.
    if (visited.includes(identifier))
      throw new Error(`loop detected between indexes that starts with ${identifier}`);
    if (addedTables.has(qualifiedName(pair.next.owningRelName))) return true;
    const parents = parentsOf(pair);
    if (parents && mustRecreate(parents, [...visited, identifier])) return true;
    return !canonicallyEqual(withInPlaceChanges(pair), pair.next);
  }

  return diffByIdentifier(oldIndexes, nextIndexes, mustRecreate);
}

/** The old index, after every step towards the new one that needs no rebuild. */
function withInPlaceChanges({ old, next }: Pair<Index>): Index {
  // A copy, so that the old index in the resulting pair stays as it was read.
  const index = { ...old };
  const isPartitioned = next.owningRelKind === "p";
  // Only a missing constraint is filled in. One that was removed or differs from the new one
  // stays, so the comparison fails and the index is rebuilt.
  if (!isPartitioned) index.constraint ??= next.constraint;
  // Likewise, only an index without a parent can be attached; a change from one parent to another
  // remains a difference.
  if (!old.parentIdx && next.parentIdx) {
    index.parentIdx = next.parentIdx;
    // Once its index is attached, the constraint is inherited.
    if (index.constraint && next.constraint)
      index.constraint = { ...index.constraint, isLocal: next.constraint.isLocal };
  }
  // A partitioned index becomes valid by itself when its last partition is attached.
  if (isPartitioned && !next.isInvalid) index.isInvalid = false;
  return index;
}
