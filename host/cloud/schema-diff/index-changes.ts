import type { Pair } from "./diff/list-diff.ts";
import { droppedWithTables, type SchemaDiff } from "./diff/schema-diff.ts";
import type { Index } from "./model.ts";
import {
  byIdentifier,
  identifiersOf,
  inLocaleOrder,
  objectIdentifier,
  qualifiedName,
} from "./names.ts";
import { withTemporaryName } from "./statements/indexes.ts";

interface IndexChanges {
  drops: Index[];
  /** Renamed out of the way, and dropped only once the index that replaces them is built. */
  replaced: Pair<Index>[];
  /** Parents before their partitions. */
  builds: Index[];
  alters: Pair<Index>[];
}

/** An index disappears with its relation, and returns only if the plan builds it again. */
export function selectIndexChanges(diff: SchemaDiff): IndexChanges {
  const { indexDiffs, tableDiffs, materializedViewDiffs } = diff;
  const droppedRelations = identifiersOf([
    ...tableDiffs.deletes,
    ...materializedViewDiffs.deletes,
    ...materializedViewDiffs.alters.map(({ old }) => old),
  ]);
  const losesRelation = (index: Index) => droppedRelations.has(qualifiedName(index.owningRelName));
  const isDropped = droppedWithTables(tableDiffs);

  const builds = byIdentifier([...indexDiffs.adds, ...diff.next.indexes.filter(losesRelation)]);
  const isReplaced = (old: Index) => {
    const next = builds.get(objectIdentifier(old));
    if (!next || next.constraint || old.constraint) return false;
    // An index that loses a column would be gone before the plan drops it.
    return !isDropped(old.owningRelName, old.columns);
  };

  const deletes = indexDiffs.deletes.filter((index) => !losesRelation(index));
  const sortedBuilds = inLocaleOrder([...builds.values()]);
  return {
    drops: deletes.filter((index) => !isReplaced(index)),
    replaced: deletes.filter(isReplaced).map((old) => ({ old, next: withTemporaryName(old) })),
    builds: [
      ...sortedBuilds.filter(({ parentIdx }) => !parentIdx),
      ...sortedBuilds.filter(({ parentIdx }) => parentIdx),
    ],
    alters: indexDiffs.alters.filter(({ old }) => !losesRelation(old)),
  };
}
