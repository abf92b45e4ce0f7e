/*
 * Turns the differences between two catalogs into one ordered list of statements. Each object that
 * is dropped, renamed out of the way, created or altered gets a step, or shares the step of the
 * object that contains it. Dependencies from the old catalog then decide what must go before what,
 * those from the new catalog what must be made first, and names that change hands link the two
 * sides. A depth-first sort puts the steps in order and fails on a circle. The steps have to be
 * complete before the links are added, since links are made between the step objects themselves.
 */
import type { AttachedChanges } from "./attached.ts";
import type { Catalog } from "./catalog/read-catalog.ts";
import { dependentsOf, needs } from "./changes.ts";
import { NotImplementedMigrationError } from "./errors.ts";
import { type Changes, isKept } from "./kinds/context.ts";
import { alterObject, createObject, dropObject } from "./kinds/index.ts";
import type { DefaultPrivileges, Kind, SchemaObject } from "./model.ts";
import { describeObject, idOf, keywords, quoteIdentifier } from "./names.ts";
import { type MigrationStatement, safe } from "./statement.ts";

/**
 * What comes first where no dependency decides. The text of a function may name what is created
 * later, so functions come early, and what runs them comes late.
 */
const creationOrder: Kind[] = [
  "schema",
  "extension",
  "enum",
  "composite",
  "domain",
  "sequence",
  "function",
  "procedure",
  "table",
  "column",
  "identitySequence",
  "sequenceOwner",
  "default",
  "index",
  "constraint",
  "partition",
  "indexPartition",
  "view",
  "materializedView",
  "statistics",
  "rule",
  "trigger",
  "policy",
  "other",
  "defaultPrivileges",
];

/**
 * A node of the dependency graph. `after` holds the steps that must run earlier, while `rank` only
 * settles the order where no dependency does. The statements can still be replaced or extended
 * after the step is made.
 */
interface Step {
  object: SchemaObject;
  statements: MigrationStatement[];
  after: Set<Step>;
  rank: number;
}

/** Orders what the changes need by the dependencies on both sides. */
export function planSteps(changes: Changes, attached: AttachedChanges): MigrationStatement[] {
  const { old, next, dropped, converted, inlined } = changes;
  // Each map leads from an object's id to its step. Several ids can share a step, when an object
  // goes with its container or is written into it.
  const drops = new Map<string, Step>();
  const retirements = new Map<string, Step>();
  const makes = new Map<string, Step>();
  const newStep = (
    object: SchemaObject,
    statements: MigrationStatement[],
    isDrop: boolean,
  ): Step => {
    const rank = creationOrder.indexOf(object.kind);
    // Drops rank at zero or below and so come before everything made, in the reverse of the
    // creation order. A table, at index 8, gets -8 when dropped and 9 when made; a schema, at
    // index 0, gets 0 and 1.
    return { object, statements, after: new Set(), rank: isDrop ? -rank : rank + 1 };
  };
  const follow = (step: Step | undefined, earlier: Step | undefined) => {
    // Objects that share a step may need each other; a step that waited for itself would look like
    // a circle.
    if (step && earlier && step !== earlier) step.after.add(earlier);
  };

  // Dropping.
  const dependents = dependentsOf(old);
  const partsOf = (object: SchemaObject) => {
    const id = idOf(object);
    return (dependents.get(id) ?? []).filter(({ uses }) => uses.get(id)).map(idOf);
  };
  /** What takes the object with it, unless that can go only after something that needs the object. */
  const containerOf = (object: SchemaObject): SchemaObject | undefined => {
    // `uses` maps the id of each thing the object needs to whether the object goes with it when it
    // is dropped.
    const uses = [...object.uses].filter(([id]) => dropped.has(id));
    const needed = uses.filter(([, goesWith]) => !goesWith).map(([id]) => id);
    // Tables are tried first, so an object that would go with a dropped table or with one of its
    // dropped columns is left to the table if that is possible.
    return uses
      .filter(([, goesWith]) => goesWith)
      .map(([id]) => old.get(id))
      .toSorted((a, b) => Number(b?.kind === "table") - Number(a?.kind === "table"))
      .find((container) => {
        if (!container || isDetached(object, container)) return false;
        const id = idOf(container);
        const staysBehind = (other: string) => old.get(other)?.uses.get(id) !== true;
        // The object must go before `other`, and `other` before a container that it needs. Leaving
        // the object to that container would close a circle, so it gets its own drop.
        return !needed.some((other) => staysBehind(other) && needs(old, other, id, partsOf));
      });
  };
  /** The index of a partition that leaves its table does not go with the table's index. */
  const isDetached = (object: SchemaObject, container: SchemaObject) =>
    (object.kind === "index" || object.kind === "constraint") &&
    (container.kind === "index" || container.kind === "constraint") &&
    dropped.has(idOf({ kind: "partition", target: object.table }));
  // Follows containers until it reaches an object that needs its own statement, and stores that
  // step under each id on the way. A column that goes with a dropped table thus maps to the
  // table's step. What is not being dropped yields undefined.
  const dropStep = (id: string): Step | undefined => {
    const known = drops.get(id);
    const object = old.get(id);
    if (known || !object || !dropped.has(id)) return known;
    const container = containerOf(object);
    const step = container
      ? dropStep(idOf(container))
      : newStep(object, dropObject(object, changes), true);
    if (step) drops.set(id, step);
    return step;
  };
  for (const id of dropped) dropStep(id);

  // A type whose columns are converted to the new one of the same name stays until then.
  for (const id of dropped) {
    const object = old.get(id);
    const isUsed = dependents.get(id)?.some((dependent) => converted.has(idOf(dependent)));
    if (!object || !next.has(id) || !isUsed || !"enum composite domain".includes(object.kind))
      continue;
    const [schema, name] = splitName(object.target);
    // Shortened to leave room for the suffix: `"app"."mood"` is renamed to `"mood_old"`.
    const oldName = quoteIdentifier(`${name.slice(0, 50)}_old`);
    const keyword = keywords[object.kind];
    retirements.set(
      id,
      newStep(object, [safe(`ALTER ${keyword} ${object.target} RENAME TO ${oldName}`)], true),
    );
    // The drop planned above stays where it is in the graph and only changes its text, since the
    // type has its temporary name by then.
    drops.get(id)!.statements = [safe(`DROP ${keyword} ${schema}.${oldName}`)];
  }

  // Creating and altering.
  for (const [id, object] of next) {
    const before = old.get(id);
    // An object can be in both catalogs and still be dropped. It is then recreated, and counts as
    // new from here on.
    const remains = before !== undefined && !dropped.has(id);
    const statements = remains
      ? (alterObject(before, object, changes) ?? [])
      : createObject(object, changes);
    if (object.kind === "defaultPrivileges")
      statements.push(...attached.planDefaults(before as DefaultPrivileges | undefined, object));
    else statements.push(...attached.plan(remains ? before : undefined, object));
    // A kept object without statements is unchanged and gets no step, so later lookups of its id
    // find nothing to wait for.
    if (remains && statements.length === 0) continue;
    makes.set(id, newStep(object, statements, false));
  }
  // Statements of an inlined object join those of its table or column, and its id then leads to
  // that step, so whatever needs the object waits for the container. A column that is inlined
  // itself has to come before the objects inlined into it; otherwise their ids would keep leading
  // to the column's former step.
  for (const id of inlined) {
    const object = next.get(id);
    const step = makes.get(id);
    if (!object || !step) continue;
    const container =
      object.kind === "column"
        ? idOf({ kind: "table", target: object.table })
        : idOf({ kind: "column", target: object.target });
    const into = makes.get(container);
    if (!into) continue;
    into.statements.push(...step.statements);
    makes.set(id, into);
  }

  // The order.
  const release = (id: string) => drops.get(id) ?? makes.get(id);
  for (const [id, object] of old) {
    const step = drops.get(id);
    for (const [used, goesWith] of object.uses) {
      // On the old side the user goes before what it uses: a view is dropped before the function
      // it calls. If the user stays but the used object is dropped, the user's alteration has to
      // come first.
      if (step) {
        follow(retirements.get(used), step);
        // What disappears by itself can do so with either.
        if (!goesWith || step.object === object) follow(release(used), step);
      } else if (dropped.has(used)) follow(drops.get(used), makes.get(id));
    }
    for (const part of partsOfPartition(object)) follow(drops.get(part), step);
  }
  /**
   * A new partition needs the checks of its table, and an index for each that the table has. What
   * the table gets itself comes later: the server can confuse similar indexes, so each is attached
   * by its name.
   */
  const isThere = (id: string) => isKept(changes, id);
  // Leads from a name to the step that frees it, because its old holder is dropped, renamed or no
  // longer uses it. A new object that takes the name waits for that step.
  const holders = new Map<string, Step | undefined>();
  for (const [id, object] of old) {
    const namesAfter = dropped.has(id) ? [] : (next.get(id)?.names ?? []);
    for (const name of object.names ?? [])
      if (!namesAfter.includes(name)) holders.set(name, retirements.get(id) ?? release(id));
  }
  for (const [id, object] of next) {
    const step = makes.get(id);
    if (!step) continue;
    // A recreated object waits until its predecessor is renamed or, where there is no rename,
    // dropped.
    if (dropped.has(id)) follow(step, retirements.get(id) ?? drops.get(id));
    for (const used of object.uses.keys()) follow(step, makes.get(used));
    for (const partId of partsOfPartition(object)) {
      const part = next.get(partId);
      // If the table's index is already there, the partition's index is made first and is ready
      // when the partition is attached. If the table's index is new, both indexes wait for the
      // partition step instead.
      const indexes = indexesOfTable(part, next);
      if ((part?.kind === "constraint" && part.check !== null) || indexes.some(isThere))
        follow(step, makes.get(partId));
      else for (const later of [...indexes, partId]) follow(makes.get(later), step);
    }
    for (const name of object.names ?? []) follow(step, holders.get(name));
  }

  // Default privileges that the new catalog lacks are undone after all ordered steps.
  const ended = [...old.values()]
    .filter((object) => object.kind === "defaultPrivileges")
    .filter((object) => !next.has(idOf(object)))
    .flatMap((object) => attached.planDefaults(object, undefined));
  // The set merges steps that are stored under several ids, so their statements are emitted once.
  const steps = new Set([...drops.values(), ...retirements.values(), ...makes.values()]);
  return [...sortSteps([...steps]).flatMap(({ statements }) => statements), ...ended];
}

const partsOfPartition = (object: SchemaObject) =>
  object.kind === "partition" ? object.parts : [];

/** Those that the index of a partition belongs to. */
function indexesOfTable(part: SchemaObject | undefined, next: Catalog): string[] {
  return [...(part?.uses.keys() ?? [])].filter((id) => {
    const kind = next.get(id)?.kind;
    return kind === "index" || kind === "constraint";
  });
}

/**
 * Splits `"app"."mood"` into `"app"`, still quoted, and `mood`, with quotes removed and doubled
 * ones undone. The caller can therefore use the schema as it is but must quote the name again.
 */
function splitName(target: string): [schema: string, name: string] {
  const position = target.indexOf('"."') + 1;
  return [target.slice(0, position), target.slice(position + 2, -1).replaceAll('""', '"')];
}

/**
 * A depth-first topological sort: a step is added only after everything in its `after` set.
 * Starting points and prerequisites are visited by rank, then column position, then target, which
 * keeps the result the same for the same steps.
 */
function sortSteps(steps: Step[]): Step[] {
  const positionOf = ({ object }: Step) => (object.kind === "column" ? object.position : 0);
  const compare = (a: Step, b: Step) =>
    a.rank - b.rank ||
    positionOf(a) - positionOf(b) ||
    (a.object.target < b.object.target ? -1 : 1);

  const sorted = new Set<Step>();
  const path = new Set<Step>();
  const visit = (step: Step) => {
    if (sorted.has(step)) return;
    // `path` holds the steps whose prerequisites are still being visited, so meeting one of them
    // again means a circle. The message names the whole path that led there.
    if (path.has(step)) {
      const names = new Set([...path].map(({ object }) => describeObject(object)));
      throw new NotImplementedMigrationError(
        `${[...names].join(", ")} need each other, so none of them can be created or dropped first. Remove what connects them in development, migrate, and add it again.`,
      );
    }
    path.add(step);
    for (const earlier of [...step.after].toSorted(compare)) visit(earlier);
    path.delete(step);
    sorted.add(step);
  };
  for (const step of steps.toSorted(compare)) visit(step);
  return [...sorted];
}
