/*
 * Compares two catalogs and collects the ids of objects to drop, columns to convert, and columns
 * and defaults to create inline. The `uses` of the old objects are reversed first, so that `drop`
 * and `convert` can walk from an object to its dependents and call each other on the way. Both
 * write to the sets of one shared `Changes`, which also end the recursion. The inline step reads
 * the finished set of drops and therefore comes last.
 */
import type { Catalog } from "./catalog/read-catalog.ts";
import type { Changes } from "./kinds/context.ts";
import { alterObject } from "./kinds/index.ts";
import type { Column, SchemaObject } from "./model.ts";
import { idOf } from "./names.ts";
import type { ProductionRows } from "./production-rows.ts";

type Dependents = Map<string, SchemaObject[]>;

/**
 * When one of these goes, a plain column that uses it can be kept by converting it. Extensions
 * count because they can bring types.
 */
const typeKinds = new Set(["enum", "composite", "domain", "extension"]);

/**
 * Decides which objects are dropped, and which columns converted. The server neither drops nor
 * converts what others use, so those are dropped too, and created again if they are still wanted.
 */
export function decideChanges(old: Catalog, next: Catalog, production: ProductionRows): Changes {
  const changes: Changes = {
    old,
    next,
    production,
    dropped: new Set(),
    converted: new Set(),
    inlined: new Set(),
  };
  const { dropped, converted } = changes;
  // A sequence goes with its column, but is created before it.
  for (const object of old.values()) {
    if (object.kind !== "sequenceOwner") continue;
    const sequence = old.get(idOf({ kind: "sequence", target: object.target }));
    // The sequence takes over what its owner entry uses, so dropping the column reaches it too. It
    // is left out itself, or it would depend on itself.
    for (const id of object.uses.keys()) if (sequence !== old.get(id)) sequence?.uses.set(id, true);
  }
  // Has to follow the loop above, whose added uses would otherwise be missing here.
  const dependents = dependentsOf(old);

  const drop = (object: SchemaObject) => {
    const id = idOf(object);
    if (dropped.has(id)) return;
    // Marked before its dependents are visited, so a cycle ends at the check above.
    dropped.add(id);
    for (const dependent of dependents.get(id) ?? []) {
      if (
        object.kind === "column" &&
        dependent.kind === "column" &&
        keepsColumns(dependent, object)
      )
        continue;
      // If an enum is dropped, a plain column of that type which is still wanted is converted. A
      // generated column, a view or a column missing from `next` is dropped.
      const isConverted = typeKinds.has(object.kind) && isPlainColumn(dependent);
      if (isConverted && next.has(idOf(dependent))) convert(dependent);
      else drop(dependent);
    }
  };
  /** A partition keeps its columns when its table is gone, and when it leaves it. */
  const keepsColumns = ({ table }: Column, parent: Column) =>
    table !== parent.table &&
    (dropped.has(tableOf(parent)) || dropped.has(idOf({ kind: "partition", target: table })));
  const convert = (column: Column) => {
    const id = idOf(column);
    // A drop outweighs a conversion. In the other order the id stays in both sets, since `drop`
    // removes nothing from `converted`.
    if (converted.has(id) || dropped.has(id)) return;
    converted.add(id);
    for (const dependent of dependents.get(id) ?? []) {
      if (isPlainColumn(dependent)) convert(dependent);
      else if (!survivesConversion(dependent, changes)) drop(dependent);
    }
  };

  const isPartition = ([, { kind }]: [string, SchemaObject]) => Number(kind === "partition");
  // Partitions come first, because `keepsColumns` asks whether a partition was already dropped
  // when the columns of its parent are handled. The sort is stable, so the rest keep their order.
  for (const [id, object] of [...old].toSorted((a, b) => isPartition(b) - isPartition(a))) {
    const after = next.get(id);
    // A null from `alterObject` means that the object cannot be altered into the new one. Further
    // down, a table that switches between logged and unlogged loses the foreign keys that depend
    // on it, as PostgreSQL lets no permanent table reference an unlogged one.
    if (!after || alterObject(object, after, changes) === null) drop(object);
    else if (object.kind === "column" && after.kind === "column" && changesType(object, after))
      convert(object);
    else if (
      object.kind === "table" &&
      after.kind === "table" &&
      object.isUnlogged !== after.isUnlogged
    )
      for (const dependent of dependents.get(id) ?? [])
        if (dependent.kind === "constraint" && dependent.foreignKey) drop(dependent);
  }
  inlineColumns(changes);
  return changes;
}

export function dependentsOf(catalog: Catalog): Dependents {
  const dependents: Dependents = new Map();
  for (const object of catalog.values()) {
    for (const id of object.uses.keys()) {
      const list = dependents.get(id);
      if (list) list.push(object);
      else dependents.set(id, [object]);
    }
  }
  return dependents;
}

function isPlainColumn(object: SchemaObject): object is Column {
  return object.kind === "column" && object.generated === null;
}

const tableOf = ({ table }: { table: string }) => idOf({ kind: "table", target: table });

function changesType(old: Column, next: Column): boolean {
  return old.type !== next.type || old.collation !== next.collation;
}

/** The server rebuilds simple indexes by itself, but gives those of partitions other names. */
function survivesConversion(object: SchemaObject, { old, next }: Changes): boolean {
  // Sequences outlast any conversion of their column. An index or constraint does so only if it is
  // plain, still wanted, and its table is neither partitioned nor a partition; other kinds are
  // dropped.
  if (["sequence", "sequenceOwner", "identitySequence"].includes(object.kind)) return true;
  if (object.kind !== "index" && object.kind !== "constraint") return false;
  const table = old.get(tableOf(object));
  const isDivided =
    (table?.kind === "table" && table.partitionKey !== null) ||
    old.has(idOf({ kind: "partition", target: object.table }));
  return object.isPlain && !isDivided && next.has(idOf(object));
}

/** A default that needs its own table, such as a function over its rows, has to come later. */
function inlineColumns({ old, next, dropped, inlined }: Changes): void {
  // A dropped object that is still wanted counts as new, since it is created again.
  const isNew = (id: string) => next.has(id) && (!old.has(id) || dropped.has(id));
  for (const [id, object] of next) {
    if (object.kind === "column") {
      if (isNew(tableOf(object))) inlined.add(id);
    } else if (object.kind === "default") {
      const column = idOf({ kind: "column", target: object.target });
      const table = tableOf(object);
      // The default would be created with its table if that is new, otherwise with its column. If
      // it uses a function that in turn uses that table, `needs` finds the way back and the
      // default stays separate. So does one for a new column of an existing table whose
      // `valueBefore` is not null.
      const created = isNew(table) ? table : column;
      const others = [...object.uses.keys()].filter((used) => used !== column);
      const owner = next.get(column);
      const isLater = !isNew(table) && owner?.kind === "column" && owner.valueBefore !== null;
      if (!isLater && isNew(column) && !others.some((used) => needs(next, used, created)))
        inlined.add(id);
    }
  }
}

/** Whether an object needs another, itself or through what it needs or consists of. */
export function needs(
  catalog: Catalog,
  id: string,
  wanted: string,
  partsOf: (object: SchemaObject) => string[] = (object) =>
    object.kind === "table" ? object.columns : [],
): boolean {
  const seen = new Set<string>();
  const visit = (current: string): boolean => {
    if (current === wanted) return true;
    // An id met before adds nothing: its branch is already searched or still being searched. This
    // also ends cycles.
    if (seen.has(current)) return false;
    seen.add(current);
    const object = catalog.get(current);
    return object !== undefined && [...object.uses.keys(), ...partsOf(object)].some(visit);
  };
  return visit(id);
}
