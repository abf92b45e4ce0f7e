/*
 * Plans the statements that bring columns, their defaults and the owners of sequences from their
 * state in production to that in development. The rules return lists in the order in which the
 * statements have to run, and a null from alter asks for dropping and creating instead. What a
 * column needs also depends on the shared Changes: whether it is inlined in CREATE TABLE,
 * converted, or changed through its partitioned table. Row checks and effects come from
 * changes.production and travel with the statement they belong to.
 */
import { convert } from "../conversions.ts";
import { NotImplementedMigrationError } from "../errors.ts";
import type { Column, Default, DefinedObject, Identity, SequenceOwner } from "../model.ts";
import { columnId, describeObject, idOf, quoteIdentifier, quoteLiteral } from "../names.ts";
import { rowsInProduction } from "../production-rows.ts";
import { type MigrationStatement, refuseRows, type RowCheck, risky, safe } from "../statement.ts";
import { type Changes, isKept, type KindRules } from "./context.ts";

/** With its default, if that can be there at the same time. */
export function columnDefinition(column: Column, { next, inlined }: Changes): string {
  const id = idOf({ kind: "default", target: column.target });
  const added = inlined.has(id) ? next.get(id) : undefined;
  const expression = added?.kind === "default" ? added.expression : undefined;
  // ADD COLUMN writes its DEFAULT into the rows that exist, so valueBefore takes precedence there.
  // A column inlined in CREATE TABLE has no rows to fill and takes just its own default.
  const value = inlined.has(idOf(column)) ? expression : (column.valueBefore ?? expression);
  // Parts that are null or false drop out. A required integer column with default 0 and nothing
  // else becomes its name, then integer DEFAULT 0 NOT NULL.
  return [
    `${quoteIdentifier(column.name)} ${column.type}`,
    column.collation && `COLLATE ${column.collation}`,
    column.generated !== null &&
      `GENERATED ALWAYS AS (${column.generated}) ${column.isVirtual ? "VIRTUAL" : "STORED"}`,
    value !== undefined && `DEFAULT ${value}`,
    column.isRequired && "NOT NULL",
    column.identity && identityClause(column, column.identity),
  ]
    .filter(Boolean)
    .join(" ");
}

export const columnRules: KindRules<Column> = {
  create(column, changes) {
    const settings = changeSettings(null, column);
    // CREATE TABLE makes an inlined column, and the server adds an inherited one to a kept
    // partition. The definition has no place for the settings compared here, so those statements
    // are still returned.
    if (changes.inlined.has(idOf(column)) || followsParent(column, changes)) return settings;
    const value = changes.production.calculationOf(column);
    // Existing rows are empty until calculateRows has run, so NOT NULL is left out here and set
    // afterwards. Otherwise ADD COLUMN would fail on a table with rows.
    const definition = columnDefinition(
      { ...column, isRequired: column.isRequired && !value },
      changes,
    );
    const sql = `ALTER TABLE ${column.table} ADD COLUMN ${definition}`;
    const hasDefault = changes.next.has(idOf({ kind: "default", target: column.target }));
    const isFilled =
      [column.generated, column.identity, column.valueBefore].some(Boolean) || hasDefault;
    // Only a required column that nothing fills needs an empty table.
    const check =
      column.isRequired && !isFilled && !value ? requireNoRows(column, changes) : undefined;
    // The temporary default goes once the rows have it. Calculated values must be in place before
    // SET NOT NULL.
    return [
      {
        sql,
        isRisky: column.generated !== null && !column.isVirtual,
        check,
        effect: value ? undefined : changes.production.givingOf(column),
      },
      ...(column.valueBefore && !hasDefault ? [safe(`${prefixOf(column)} DROP DEFAULT`)] : []),
      ...(value ? calculateRows(column, value, changes) : []),
      ...(value && column.isRequired ? [requireColumn(column, changes)] : []),
      ...settings,
    ];
  },

  drop(column, { production, next }) {
    const sql = `ALTER TABLE ${column.table} DROP COLUMN ${quoteIdentifier(column.name)}`;
    // Values of a generated column can be computed again, so no loss is reported for them, only a
    // recalculation if a column with the same id follows.
    if (column.generated === null) return [risky(sql, undefined, production.lossOf(column))];
    const successor = next.get(idOf(column));
    const effect =
      successor?.kind === "column" ? production.recalculationOf(column, successor) : undefined;
    return [risky(sql, undefined, effect)];
  },

  alter(old, next, changes) {
    // Returning null leads to drop and create, with the recalculation that drop reports.
    if (old.generated !== next.generated || old.isVirtual !== next.isVirtual) return null;
    const prefix = prefixOf(next);
    const follows = followsParent(next, changes);
    const isConverted = changes.converted.has(idOf(next)) && !follows;
    // The order matters to the server: an identity column cannot lose NOT NULL, and a column must
    // be NOT NULL before it can become an identity. Empty rows are filled after the conversion,
    // when the column has its new type, and before SET NOT NULL.
    return [
      ...(old.identity && !next.identity ? [risky(`${prefix} DROP IDENTITY`)] : []),
      ...(old.isRequired && !next.isRequired ? [safe(`${prefix} DROP NOT NULL`)] : []),
      ...(isConverted ? convertColumn(prefix, old, next, changes) : []),
      ...(!old.isRequired && next.isRequired
        ? [...(follows ? [] : fillColumn(old, next, changes)), requireColumn(next, changes)]
        : []),
      ...(next.identity ? changeIdentity(prefix, old, next, next.identity) : []),
      ...changeSettings(old, next, isConverted),
    ];
  },
};

/**
 * As a conversion of the new column, which takes a sixth of the time of an UPDATE: all customers wait for it.
 * It fires no triggers either. Without the word COLUMN, it is not taken for one that changes a type.
 */
function calculateRows(
  column: Column,
  value: string,
  { production }: Changes,
): MigrationStatement[] {
  const name = quoteIdentifier(column.name);
  // Without COLLATE, SET DATA TYPE would put the column back to the default collation of its type.
  const collation = column.collation ? ` COLLATE ${column.collation}` : "";
  const sql = `ALTER TABLE ${column.table} ALTER ${name} SET DATA TYPE ${column.type}${collation} USING ${value}`;
  return [
    { ...safe(sql), check: production.tooLong(column), effect: production.calculatingOf(column) },
  ];
}

function fillColumn(old: Column, next: Column, changes: Changes): MigrationStatement[] {
  const filler = changes.production.fillerOf(old, next);
  // Without a filler, the check of requireColumn still counts the empty rows.
  if (!filler) return [];
  const column = quoteIdentifier(next.name);
  const sql = `UPDATE ${next.table} SET ${column} = ${filler} WHERE ${column} IS NULL`;
  const fill = { ...safe(sql), effect: changes.production.fillingOf(old, next) };
  // Without the triggers, which would set each row's time of change, for example, or send messages.
  const triggers = [...changes.old.values(), ...changes.next.values()].filter(
    (one): one is DefinedObject =>
      one.kind === "trigger" && one.target.endsWith(` ON ${next.table}`),
  );
  if (triggers.length === 0) return [fill];
  // USER leaves out the internal triggers behind foreign keys, so the filled values are still
  // checked against those.
  const turn = (verb: string) => safe(`ALTER TABLE ${next.table} ${verb} TRIGGER USER`);
  // Those that were off, or always on, are so again.
  const states = triggers.flatMap((one) =>
    isKept(changes, idOf(one)) ? one.definition.slice(1).map((state) => safe(state)) : [],
  );
  // ENABLE puts the triggers into the ordinary state, so the statements after the first in a kept
  // trigger's definition run again. Triggers that are not kept get their state when they are
  // created.
  return [turn("DISABLE"), fill, turn("ENABLE"), ...states];
}

/** The server passes on to partitions what happens to the column of their table. */
function followsParent(column: Column, changes: Changes): boolean {
  // Being inherited is not enough. A table that is attached only now must have its columns before
  // ATTACH PARTITION, so it gets statements of its own.
  return column.isInherited && isKept(changes, idOf({ kind: "partition", target: column.table }));
}

function convertColumn(
  prefix: string,
  old: Column,
  next: Column,
  changes: Changes,
): MigrationStatement[] {
  // The server refuses to change the type of a partition key, and creating the column again would
  // not help, as the key depends on it.
  if (next.isPartitionKey) {
    throw new NotImplementedMigrationError(
      `${describeObject(next)} is ${next.type} in development and ${old.type} in production, which cannot be migrated because it divides the table into partitions. Keep its type, or create a new table.`,
    );
  }
  // For an array, the enum or domain is the type of the elements and not of the column, so its
  // labels and rules are not applied to the whole value.
  const type = next.type.endsWith("[]")
    ? undefined
    : [...next.uses.keys()]
        .map((id) => changes.next.get(id))
        .find((object) => object?.kind === "enum" || object?.kind === "domain");
  const labels = type?.kind === "enum" ? type.labels : undefined;
  const column = quoteIdentifier(next.name);
  const effect = changes.production.conversionOf(old, next, labels);
  const collation = next.collation ? ` COLLATE ${next.collation}` : "";
  // Changing the type discards the column's planner statistics, so they are gathered again.
  const analyze = safe(`ANALYZE ${next.table} (${column})`);
  const setType = `${prefix} SET DATA TYPE ${next.type}${collation} USING`;
  const known = changes.production.knownConversion(next);
  // A known conversion replaces the one that convert would derive, and it gets no guard.
  if (known)
    return [risky(`${setType} ${known}`, changes.production.tooLong(next), effect), analyze];

  const source = changes.production.relabelled(next, labels);
  const { value, isChanged } = convert(source, old.type, next.type, labels);
  const conversion = risky(
    `${setType} ${value}`,
    type?.kind === "domain" ? changes.production.misfits(type, [old]) : undefined,
    effect,
  );
  // Without a condition from convert, there are no rows to refuse.
  if (!isChanged) return [conversion, analyze];

  const check = changes.production.conversion(old, next, labels);
  const guard = refuseRows(
    next.table,
    isChanged,
    `${next.target}: a value does not fit the new type`,
  );
  // The guard has to run before the conversion, which overwrites the values that it looks at.
  return [{ ...safe(guard), check }, conversion, analyze];
}

const requireColumn = (column: Column, changes: Changes): MigrationStatement => ({
  ...safe(`${prefixOf(column)} SET NOT NULL`),
  check: requireValues(column, changes),
});

function requireValues(next: Column, { production }: Changes): RowCheck {
  // This reads rowsAfter and not tableNow, unlike requireNoRows, because the column may be
  // converted or filled earlier in the plan.
  return production.find(
    `${production.rowsAfter(next.table)} AS row`,
    `${quoteIdentifier(next.name)} IS NULL`,
    "''",
    (count) =>
      `${describeObject(next)} is required in development, but empty in ${rowsInProduction(count)}. Fill those rows, or make the column optional in development.${production.describeStatements(next.table, next)}`,
  );
}

function requireNoRows(column: Column, { production }: Changes): RowCheck {
  // The condition holds for every row, so a single row is enough to be counted, and an empty table
  // gives none.
  return production.find(
    production.tableNow(column.table),
    "true",
    "''",
    (count) =>
      `${describeObject(column)} is new and required, but there is no value for ${rowsInProduction(count)}. Give it a default in development. Or make it optional there, migrate, fill it in production, and then make it required and migrate again.${production.describeStatements(column.table, column)}`,
  );
}

function identityClause({ table, name }: Column, identity: Identity): string {
  // The server's own choice of name: column id of "public"."users" gives "public"."users_id_seq".
  // A sequence with another name, also one that was shortened for its length, is named explicitly.
  const usualName = `${table.slice(0, -1)}_${name.replaceAll('"', '""')}_seq"`;
  const sequence =
    identity.sequenceName === usualName ? "" : `SEQUENCE NAME ${identity.sequenceName} `;
  return `GENERATED ${identity.generation} AS IDENTITY (${sequence}${identity.options.join(" ")})`;
}

function changeIdentity(
  prefix: string,
  { identity: before }: Column,
  column: Column,
  identity: Identity,
): MigrationStatement[] {
  if (!before) {
    return [
      safe(`${prefix} ADD ${identityClause(column, identity)}`),
      ...countOn(identity.sequenceName, column, identity.increment),
    ];
  }
  // Only options that are new or different are set: from INCREMENT BY 1 and CACHE 1 to INCREMENT
  // BY 2 and CACHE 1, just SET INCREMENT BY 2 remains.
  const changed = identity.options.filter((option) => !before.options.includes(option));
  if (before.generation !== identity.generation)
    changed.unshift(`GENERATED ${identity.generation}`);
  // RENAME TO takes a name without a schema. Skipping two characters from the middle quotes and
  // dot lands on the opening quote of the second part.
  const renamed = identity.sequenceName.slice(identity.sequenceName.indexOf('"."') + 2);
  return [
    ...(before.sequenceName === identity.sequenceName
      ? []
      : [safe(`ALTER SEQUENCE ${before.sequenceName} RENAME TO ${renamed}`)]),
    ...(changed.length > 0
      ? [safe(`${prefix} ${changed.map((option) => `SET ${option}`).join(" ")}`)]
      : []),
  ];
}

const integerTypes = new Set(["smallint", "integer", "bigint"]);

/** Otherwise the next row would get a number that an existing row has. Other columns may use the sequence, too. */
function countOn(
  sequence: string,
  { table, name, type }: Column,
  increment: bigint,
): MigrationStatement[] {
  if (!integerTypes.has(type)) return [];
  // A sequence that counts down is passed by the smallest number, not the largest.
  const [furthest, hasReached] = increment > 0 ? ["max", ">="] : ["min", "<="];
  const last = `${furthest}(${quoteIdentifier(name)})`;
  // With rows up to 40 and last_value 1, setval stores 40 and the next number is 41. Equality
  // counts too: a fresh sequence at 1 has not given out its 1 yet, but a row may have it. In an
  // empty table the aggregate is null, HAVING keeps no row, and setval does not run.
  return [
    safe(
      `SELECT setval(${quoteLiteral(sequence)}, ${last}) FROM ${table} HAVING ${last} ${hasReached} (SELECT last_value FROM ${sequence})`,
    ),
  ];
}

function changeSettings(
  old: Column | null,
  next: Column,
  isConverted = false,
): MigrationStatement[] {
  const before = old?.settings;
  const { storage, usualStorage, compression, statistics, options } = next.settings;
  // Another type brings its own way to store values.
  const stored = isConverted ? undefined : before;
  const wasOptions = before?.options ?? [];
  // An option with a changed value counts as removed as well: n_distinct=5 to n_distinct=10 resets
  // n_distinct first and then sets it, so RESET must stay before SET.
  const removed = wasOptions.filter((option) => !options.includes(option));
  // Without an earlier state, the comparison is with the server's defaults, so a plain new column
  // needs no statements. Statistics and options are compared with the old ones even after a
  // conversion, which keeps them.
  const actions = [
    storage !== (stored?.storage ?? usualStorage) && `SET STORAGE ${storage}`,
    compression !== (stored?.compression ?? "DEFAULT") && `SET COMPRESSION ${compression}`,
    statistics !== (before?.statistics ?? -1) && `SET STATISTICS ${statistics}`,
    removed.length > 0 && `RESET (${removed.map((option) => option.split("=")[0]).join(", ")})`,
    options.some((option) => !wasOptions.includes(option)) && `SET (${options.join(", ")})`,
  ].filter(Boolean);
  return actions.map((action) => safe(`${prefixOf(next)} ${action}`));
}

export const defaultRules: KindRules<Default> = {
  create: (value, changes) => (changes.inlined.has(idOf(value)) ? [] : setDefault(value, changes)),
  drop: (value) => [safe(`${prefixOf(value)} DROP DEFAULT`)],
  alter: (old, next, changes) =>
    old.expression === next.expression ? [] : setDefault(next, changes),
};

/** A column may get its numbers from a sequence that it has not used before. */
function setDefault(value: Default, changes: Changes): MigrationStatement[] {
  const id = columnId(value.table, value.name);
  const column = changes.next.get(id);
  const before = changes.old.get(idOf(value));
  const counters = [...value.uses.keys()].flatMap((used) => {
    const sequence = changes.next.get(used);
    // A sequence is known only if it is kept and the old default used it already. One that was
    // created anew starts from the beginning, although its id is the same.
    const isNew =
      sequence?.kind === "sequence" && !(isKept(changes, used) && before?.uses.has(used));
    // Only a kept column can hold numbers from before that the sequence has to pass.
    return isNew && column?.kind === "column" && isKept(changes, id)
      ? countOn(sequence.target, column, sequence.increment)
      : [];
  });
  return [safe(`${prefixOf(value)} SET DEFAULT ${value.expression}`), ...counters];
}

function prefixOf({ table, name }: Default | Column): string {
  return `ALTER TABLE ${table} ALTER COLUMN ${quoteIdentifier(name)}`;
}

export const sequenceOwnerRules: KindRules<SequenceOwner> = {
  create: (owner) => [setOwner(owner)],
  // Without an owner, the sequence no longer disappears together with the column.
  drop: ({ target }) => [safe(`ALTER SEQUENCE ${target} OWNED BY NONE`)],
  alter: (old, next) =>
    old.table === next.table && old.column === next.column ? [] : [setOwner(next)],
};

function setOwner({ target, table, column }: SequenceOwner): MigrationStatement {
  return safe(`ALTER SEQUENCE ${target} OWNED BY ${table}.${quoteIdentifier(column)}`);
}
