/*
 * Picks the rules for an object by its kind and runs them to create, drop or alter it. Kinds with
 * little to decide have their rules here, and the others come from the neighbouring modules. The
 * three exported functions also settle what a missing rule means: a plain DROP, or creation anew
 * for any difference.
 */
import { isDeepStrictEqual } from "node:util";
import type { DefinedObject, Kind, ObjectOfKind, SchemaObject, Sequence } from "../model.ts";
import { keywords } from "../names.ts";
import { type MigrationStatement, risky, safe } from "../statement.ts";
import { columnRules, defaultRules, sequenceOwnerRules } from "./columns.ts";
import type { Changes, KindRules } from "./context.ts";
import {
  constraintRules,
  indexPartitionRules,
  indexRules,
  partitionRules,
  tableRules,
} from "./tables.ts";
import {
  compositeRules,
  domainRules,
  enumRules,
  extensionRules,
  otherRules,
  routineRules,
} from "./types.ts";

/**
 * With neither drop nor alter, these kinds fall back to DROP and to being created again when they
 * differ. The definition is a list, as further statements may follow the one that creates.
 */
const defined: KindRules<DefinedObject> = {
  create: ({ definition, kind }) => definition.map(kind === "policy" ? (sql) => risky(sql) : safe),
};

/**
 * The mapped type demands an entry for each Kind, so a new kind does not compile until it has
 * rules.
 */
const rules: { [K in Kind]: KindRules<ObjectOfKind<K>> } = {
  schema: { create: ({ target }) => [safe(`CREATE SCHEMA ${target}`)], alter: () => [] },
  extension: extensionRules,
  enum: enumRules,
  composite: compositeRules,
  domain: domainRules,
  function: routineRules,
  procedure: routineRules,
  sequence: {
    create: (sequence) => [
      safe(`CREATE ${sequence.isUnlogged ? "UNLOGGED " : ""}SEQUENCE ${describe(sequence)}`),
    ],
    alter(old, next) {
      const logged = next.isUnlogged ? "UNLOGGED" : "LOGGED";
      // A sequence's owner is an object of its own.
      return [
        ...(old.isUnlogged === next.isUnlogged
          ? []
          : [safe(`ALTER SEQUENCE ${next.target} SET ${logged}`)]),
        ...(describe(old) === describe(next) ? [] : [safe(`ALTER SEQUENCE ${describe(next)}`)]),
      ];
    },
  },
  identitySequence: { create: () => [], drop: () => [], alter: () => [] },
  sequenceOwner: sequenceOwnerRules,
  table: tableRules,
  column: columnRules,
  default: defaultRules,
  partition: partitionRules,
  index: indexRules,
  indexPartition: indexPartitionRules,
  constraint: constraintRules,
  trigger: defined,
  rule: defined,
  policy: defined,
  statistics: defined,
  materializedView: defined,
  view: {
    create: ({ definition }) => [safe(`CREATE ${definition}`)],
    /** The server lets a view gain columns at its end, and nothing else. */
    alter(old, next) {
      if (old.definition === next.definition && !old.isOutdated) return [];
      // From (id, name) to (id, name, age) is an extension. A reordered, retyped or shorter list
      // fails at some position and gives null, so the view is created again.
      const isExtended = old.columns.every(
        ({ name, type }, position) =>
          next.columns[position]?.name === name && next.columns[position].type === type,
      );
      return isExtended ? [safe(`CREATE OR REPLACE ${next.definition}`)] : null;
    },
  },
  defaultPrivileges: { create: () => [], drop: () => [], alter: () => [] },
  other: otherRules,
};

/**
 * One text serves for CREATE, ALTER and the comparison, so a single changed option repeats them
 * all.
 */
const describe = ({ target, options }: Sequence) => [target, ...options].join("\n\t");

// The kind of an object chooses the rules that are written for it.
const rulesOf = (object: SchemaObject) => rules[object.kind] as unknown as KindRules<SchemaObject>;

export function createObject(object: SchemaObject, changes: Changes): MigrationStatement[] {
  return rulesOf(object).create(object, changes);
}

export function dropObject(object: SchemaObject, changes: Changes): MigrationStatement[] {
  const { drop } = rulesOf(object);
  // Only a missing rule leads to DROP. An empty list from a rule stands and means that there is
  // nothing to do.
  return drop?.(object, changes) ?? [risky(`DROP ${keywords[object.kind]} ${object.target}`)];
}

/** Returns null if it has to be created again. */
export function alterObject(
  old: SchemaObject,
  next: SchemaObject,
  changes: Changes,
): MigrationStatement[] | null {
  if (old.kind !== next.kind) return null;
  const { alter } = rulesOf(next);
  // Equal objects may still need statements, for example a column in changes.converted whose
  // description is the same. Here null means no change, while below it means creation anew.
  if (isSame(old, next)) return alter?.(old, next, changes) ?? [];
  return alter?.(old, next, changes) ?? null;
}

function isSame(old: SchemaObject, next: SchemaObject): boolean {
  // What every object has is compared elsewhere.
  const common = {
    uses: null,
    owner: null,
    grants: null,
    comments: null,
    parts: null,
    labelAges: null,
    changedLabels: null,
    isOutdated: false,
  };
  // The common fields are overwritten on both sides, so they cannot make a difference. An outdated
  // old object is not the same even if all else is equal.
  return !old.isOutdated && isDeepStrictEqual({ ...old, ...common }, { ...next, ...common });
}
