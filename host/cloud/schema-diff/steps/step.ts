import { NotImplementedMigrationError } from "../errors.ts";
import type { Kind, SchemaObject } from "../model.ts";
import { describeObject } from "../names.ts";
import type { MigrationStatement } from "../statement.ts";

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

/** All that happens to one object, and to those that it takes along, at one time. */
export interface Step {
  object: SchemaObject;
  statements: MigrationStatement[];
  after: Set<Step>;
  rank: number;
}

/** Dropping goes first, and the other way round. */
export function newStep(
  object: SchemaObject,
  statements: MigrationStatement[],
  isDrop = false,
): Step {
  const rank = creationOrder.indexOf(object.kind);
  return { object, statements, after: new Set(), rank: isDrop ? -rank : rank + 1 };
}

export function follow(step: Step | undefined, earlier: Step | undefined): void {
  if (step && earlier && step !== earlier) step.after.add(earlier);
}

/** Throws if some need each other. */
export function sortSteps(steps: Step[]): Step[] {
  const positionOf = ({ object }: Step) => (object.kind === "column" ? object.position : 0);
  const compare = (a: Step, b: Step) =>
    a.rank - b.rank ||
    positionOf(a) - positionOf(b) ||
    (a.object.target < b.object.target ? -1 : 1);

  const sorted = new Set<Step>();
  const path = new Set<Step>();
  const visit = (step: Step) => {
    if (sorted.has(step)) return;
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
