import { dependentsOf, needs } from "../changes.ts";
import type { Changes } from "../kinds/context.ts";
import { dropObject } from "../kinds/index.ts";
import type { SchemaObject } from "../model.ts";
import { idOf, keywords, quoteIdentifier } from "../names.ts";
import { safe } from "../statement.ts";
import { follow, newStep, type Step } from "./step.ts";

/** Returns the step that drops each object: its own, or that of what takes it along. */
export function planDrops(changes: Changes): Map<string, Step> {
  const { old, dropped } = changes;
  const drops = new Map<string, Step>();
  const containerOf = findContainers(changes);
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
  return drops;
}

/** Returns what finds the object that takes another along, if there is one. */
function findContainers({ old, dropped }: Changes) {
  const gone = new Map([...old].filter(([id]) => dropped.has(id)));
  const dependents = dependentsOf(gone);
  const partsOf = (object: SchemaObject) => {
    const id = idOf(object);
    return (dependents.get(id) ?? []).filter(({ uses }) => uses.get(id)).map(idOf);
  };
  /** What a partition has from its table does not go with that when the partition leaves. */
  const isDetached = (object: SchemaObject, container: SchemaObject) =>
    isPartOfTable(object) &&
    isPartOfTable(container) &&
    object.table !== container.table &&
    dropped.has(idOf({ kind: "partition", target: object.table }));

  return (object: SchemaObject): SchemaObject | undefined => {
    const uses = [...object.uses].filter(([id]) => dropped.has(id));
    const needed = uses.filter(([, goesWith]) => !goesWith).map(([id]) => id);
    // Not if the container can go only after something that still needs the object.
    const canTake = (container: SchemaObject) => {
      const id = idOf(container);
      const staysBehind = (other: string) => old.get(other)?.uses.get(id) !== true;
      return !needed.some((other) => staysBehind(other) && needs(gone, other, id, partsOf));
    };
    return uses
      .flatMap(([id, goesWith]) => (goesWith ? (old.get(id) ?? []) : []))
      .toSorted((a, b) => Number(b.kind === "table") - Number(a.kind === "table"))
      .find((container) => !isDetached(object, container) && canTake(container));
  };
}

function isPartOfTable(object: SchemaObject) {
  return object.kind === "index" || object.kind === "constraint" || object.kind === "column";
}

/**
 * A type whose columns are converted to the new one of the same name stays until then, under
 * another name. Returns the steps that rename them.
 */
export function planRetirements(changes: Changes, drops: Map<string, Step>): Map<string, Step> {
  const { old, next, dropped, converted } = changes;
  const types = new Set(
    [...converted].flatMap((column) => [...(old.get(column)?.uses.keys() ?? [])]),
  );
  const retirements = new Map<string, Step>();
  for (const id of types) {
    const object = old.get(id);
    const drop = drops.get(id);
    if (!object || !drop || !dropped.has(id) || !next.has(id)) continue;
    if (!["enum", "composite", "domain"].includes(object.kind)) continue;
    const position = object.target.indexOf('"."') + 1;
    const name = object.target.slice(position + 2, -1).replaceAll('""', '"');
    // Short enough for the server in any script.
    const oldName = quoteIdentifier(`morvint_old_${name.slice(0, 12)}`);
    const keyword = keywords[object.kind];
    const rename = safe(`ALTER ${keyword} ${object.target} RENAME TO ${oldName}`);
    const retirement = newStep(object, [rename], true);
    retirements.set(id, retirement);
    drop.statements = [safe(`DROP ${keyword} ${object.target.slice(0, position)}.${oldName}`)];
    follow(drop, retirement);
  }
  return retirements;
}
