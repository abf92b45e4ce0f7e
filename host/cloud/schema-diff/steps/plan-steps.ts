import { dependentsOf } from "../changes.ts";
import type { AttachedChanges } from "../attached.ts";
import type { Catalog } from "../catalog/read-catalog.ts";
import { type Changes, isKept } from "../kinds/context.ts";
import { alterObject, createObject } from "../kinds/index.ts";
import type { Column, SchemaObject } from "../model.ts";
import { idOf } from "../names.ts";
import type { MigrationStatement } from "../statement.ts";
import { planDrops, planRetirements } from "./dropping.ts";
import { follow, newStep, sortSteps, type Step } from "./step.ts";

/** The steps for each object, by its id. */
interface Steps {
  drops: Map<string, Step>;
  /** Steps that make way for a new type of the same name. */
  retirements: Map<string, Step>;
  /** Steps that create or alter. */
  makes: Map<string, Step>;
}

/** Orders what the changes need by the dependencies on both sides. */
export function planSteps(changes: Changes, attached: AttachedChanges): MigrationStatement[] {
  const drops = planDrops(changes);
  const retirements = planRetirements(changes, drops);
  const steps = { drops, retirements, makes: planMakes(changes, attached) };
  orderDrops(changes, steps);
  orderMakes(changes, steps);
  orderNames(changes, steps);
  const all = new Set(Object.values(steps).flatMap((some) => [...some.values()]));
  const statements = sortSteps([...all]).flatMap((step) => step.statements);
  return [...statements, ...attached.planDefaults(changes.old, changes.next)];
}

function planMakes(changes: Changes, attached: AttachedChanges): Map<string, Step> {
  const { old, next, dropped, inlined } = changes;
  const makes = new Map<string, Step>();
  for (const [id, object] of next) {
    const before = dropped.has(id) ? undefined : old.get(id);
    const statements = [
      ...(before ? (alterObject(before, object, changes) ?? []) : createObject(object, changes)),
      ...attached.plan(before, object),
    ];
    if (!before || statements.length > 0) makes.set(id, newStep(object, statements));
  }
  // A table is created with its columns, and a column with its default.
  for (const id of inlined) {
    const object = next.get(id);
    if (!object || !("table" in object)) continue;
    const kind = object.kind === "column" ? "table" : "column";
    const target = object.kind === "column" ? object.table : object.target;
    const [step, container] = [makes.get(id), makes.get(idOf({ kind, target }))];
    if (!step || !container) continue;
    container.statements.push(...step.statements);
    makes.set(id, container);
  }
  return makes;
}

/** What uses an object goes, or changes, before that. */
function orderDrops({ old, dropped }: Changes, { drops, retirements, makes }: Steps): void {
  for (const [id, object] of old) {
    const step = drops.get(id);
    for (const [used, goesWith] of object.uses) {
      if (!step) {
        if (dropped.has(used)) follow(drops.get(used), makes.get(id));
        continue;
      }
      follow(retirements.get(used), step);
      // What disappears by itself can do so with either.
      if (!goesWith || step.object === object) follow(drops.get(used) ?? makes.get(used), step);
    }
    for (const part of partsOfPartition(object)) follow(drops.get(part), step);
    // Before that its columns are those of the table.
    const table = object.kind === "partition" && old.get(idOf({ ...object, kind: "table" }));
    for (const column of (table && table.kind === "table" && table.columns) || [])
      for (const gone of [column, ...(old.get(column)?.uses.keys() ?? [])])
        follow(drops.get(gone), step);
  }
}

/** What an object uses is there before it. */
function orderMakes(changes: Changes, { drops, makes }: Steps): void {
  const { old, next } = changes;
  const positions = new Map([...old.keys()].map((id, position) => [id, position]));
  const dependents = dependentsOf(next);
  for (const [id, object] of next) {
    const step = makes.get(id);
    if (!step) continue;
    for (const used of object.uses.keys()) follow(step, makes.get(used));
    // With the new columns before it, which keep their order.
    const sources = object.kind === "column" ? changes.production.sourcesOf(object) : [];
    const added = sources.length > 0 ? newColumnsUntil(object as Column, changes) : [];
    for (const source of sources)
      for (const column of added) {
        follow(drops.get(source), makes.get(column));
        // What is converted or filled. But a generated one may itself need the source as it will be.
        const { generated } = next.get(column) as Column;
        if (generated === null) follow(makes.get(source), makes.get(column));
      }
    // A new partition needs the checks of its table, and an index for each that the table has. What
    // the table gets itself comes later: the server can confuse similar indexes, so each is
    // attached by its name.
    const expected: [position: number, partId: string][] = [];
    for (const partId of partsOfPartition(object)) {
      const part = next.get(partId);
      const indexes = indexesOfTable(part, next);
      const isCheck = part?.kind === "constraint" && part.check !== null;
      const kept = indexes.find((index) => isKept(changes, index));
      if (kept) expected.push([positions.get(kept) ?? 0, partId]);
      if (isCheck || kept)
        // The index of a partition that is divided itself counts only with those of its own partitions.
        for (const needed of [partId, ...attachedTo(partId, dependents)])
          follow(step, makes.get(needed));
      else for (const later of [...indexes, partId]) follow(makes.get(later), step);
    }
    // Each index of the table gets the first that looks like it, so they come in the same order.
    expected.sort(([a], [b]) => a - b);
    for (const [index, [, partId]] of expected.entries())
      follow(makes.get(partId), makes.get(expected[index - 1]?.[1] ?? ""));
  }
}

/** A name is free before something else gets it. */
function orderNames({ old, next, dropped }: Changes, { drops, retirements, makes }: Steps): void {
  const holders = new Map<string, Step | undefined>();
  for (const [id, object] of old) {
    const step = retirements.get(id) ?? drops.get(id) ?? makes.get(id);
    if (dropped.has(id)) follow(makes.get(id), step);
    const namesAfter = dropped.has(id) ? [] : (next.get(id)?.names ?? []);
    for (const name of object.names ?? []) if (!namesAfter.includes(name)) holders.set(name, step);
  }
  for (const [id, { names = [] }] of next)
    for (const name of names) follow(makes.get(id), holders.get(name));
}

function newColumnsUntil({ table, position }: Column, { old, next }: Changes): string[] {
  const isEarlier = ([id, one]: [string, SchemaObject]) =>
    one.kind === "column" && one.table === table && one.position <= position && !old.has(id);
  return [...next].filter(isEarlier).map(([id]) => id);
}

const partsOfPartition = (object: SchemaObject) =>
  object.kind === "partition" ? object.parts : [];

/** The attachments of other indexes to this one, and to those. */
function attachedTo(index: string, dependents: Map<string, SchemaObject[]>): string[] {
  return (dependents.get(index) ?? []).flatMap((object) => {
    const [attached = ""] = object.uses.keys();
    const isToIndex = object.kind === "indexPartition" && attached !== index;
    return isToIndex ? [idOf(object), ...attachedTo(attached, dependents)] : [];
  });
}

/** The indexes and constraints that the index of a partition belongs to. */
function indexesOfTable(part: SchemaObject | undefined, next: Catalog): string[] {
  return [...(part?.uses.keys() ?? [])].filter((id) => {
    const kind = next.get(id)?.kind;
    return kind === "index" || kind === "constraint";
  });
}
