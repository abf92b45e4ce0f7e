/*
 * Renders columns and their changes as SQL, for new columns as well as existing ones. alterColumn
 * compares the old and the wanted column and emits only the steps that differ, in an order where
 * each step leaves the column fit for the next. Identity options are rendered in two forms: one
 * clause for creating an identity, and separate settings for changing one.
 */
import { canonicallyEqual, type Pair } from "../diff/list-diff.ts";
import type { Column, ColumnIdentity } from "../model.ts";
import { qualifiedName, quoteIdentifier } from "../names.ts";
import { cycleKeyword } from "./sequences.ts";
import { inOrder, type MigrationStatement, randomSuffix, statement } from "./statement.ts";

// `table` is a qualified name throughout.

const generationKeywords = { a: "ALWAYS", d: "BY DEFAULT" };

export function renderColumnDefinition(column: Column): string {
  return [
    `${quoteIdentifier(column.name)} ${column.type}${collateClause(column)}`,
    column.isGenerated && `GENERATED ALWAYS AS (${column.generationExpression}) STORED`,
    column.default && `DEFAULT ${column.default}`,
    !column.isNullable && "NOT NULL",
    column.identity && identityClause(column.identity),
  ]
    .filter(Boolean)
    .join(" ");
}

export function addColumn(table: string, column: Column): MigrationStatement {
  // Adding a stored generated column makes the server compute it for all rows, which rewrites the
  // table under its lock.
  return statement(
    `ALTER TABLE ${table} ADD COLUMN ${renderColumnDefinition(column)}`,
    column.isGenerated && "ACQUIRES_ACCESS_EXCLUSIVE_LOCK",
  );
}

export function dropColumn(table: string, { name }: Column): MigrationStatement {
  return statement(`ALTER TABLE ${table} DROP COLUMN ${quoteIdentifier(name)}`, "DELETES_DATA");
}

/** Adding or dropping an identity is planned with the sequences. */
export function alterColumn(table: string, { old, next }: Pair<Column>): MigrationStatement[] {
  const prefix = alterColumnPrefix(table, next);
  const changesDefault = old.default !== next.default;
  // A changed collation counts as a type change because it is set through SET DATA TYPE too.
  const changesType =
    old.type.toLowerCase() !== next.type.toLowerCase() ||
    !canonicallyEqual(old.collation, next.collation);
  // The old default may not convert to the new type.
  const dropsDefault = old.default !== "" && changesDefault && (next.default === "" || changesType);

  // Going from integer with default 0 to text with default 'x' gives DROP DEFAULT, SET DATA TYPE,
  // SET DEFAULT. If only the default changes, SET DEFAULT replaces it without a drop.
  return inOrder(
    old.isNullable && !next.isNullable && setNotNullInSteps(table, next),
    dropsDefault && statement(`${prefix} DROP DEFAULT`),

    !old.isNullable && next.isNullable && setNullability(table, next),
    changesType && changeType(table, { old, next }),
    // The new limits may not fit the old type.
    changedSettings(old.identity, next.identity).map((setting) =>
      statement(`${prefix} SET ${setting}`),
    ),
    changesDefault && next.default !== "" && statement(`${prefix} SET DEFAULT ${next.default}`),
  );
}

/**
 * Takes the column as it should become, not as it is.
 */
export function setNullability(table: string, column: Column): MigrationStatement {
  const action = column.isNullable ? "DROP" : "SET";
  return statement(`${alterColumnPrefix(table, column)} ${action} NOT NULL`);
}

/** With a validated check in place, SET NOT NULL need not scan the table under its lock. */
function setNotNullInSteps(table: string, column: Column): MigrationStatement[] {
  const temporary = quoteIdentifier(`pgschemadiff_tmpnn_${randomSuffix()}`);
  const check = `CHECK(${quoteIdentifier(column.name)} IS NOT NULL)`;
  // The order matters: NOT VALID skips the scan, VALIDATE does it under a weaker lock and fails if
  // a null exists, and the check may go only once SET NOT NULL has relied on it.
  return [
    statement(`ALTER TABLE ${table} ADD CONSTRAINT ${temporary} ${check} NOT VALID`),
    statement(`ALTER TABLE ${table} VALIDATE CONSTRAINT ${temporary}`),
    setNullability(table, column),
    statement(`ALTER TABLE ${table} DROP CONSTRAINT ${temporary}`),
  ];
}

function changeType(table: string, { old, next }: Pair<Column>): MigrationStatement[] {
  const column = quoteIdentifier(next.name);
  // A bigint that becomes a timestamp is read as milliseconds since the epoch. Dividing by 1000.0
  // rather than 1000 keeps the fraction: 1500 becomes 1.5 seconds, not 1.
  const holdsEpochMilliseconds = /^bigint$/i.test(old.type) && /^timestamp/i.test(next.type);
  const conversion = holdsEpochMilliseconds
    ? `to_timestamp(${column} / 1000.0)`
    : `${column}::${next.type}`;
  // Changing the type discards the column's statistics, so ANALYZE has to come afterwards.
  return [
    statement(
      `${alterColumnPrefix(table, next)} SET DATA TYPE ${next.type}${collateClause(next)} using ${conversion}`,
      "ACQUIRES_ACCESS_EXCLUSIVE_LOCK",
    ),
    statement(`ANALYZE ${table} (${column})`, "IMPACTS_DATABASE_PERFORMANCE"),
  ];
}

/**
 * The server accepts this only for a column that is already NOT NULL.
 */
export function addIdentity(
  table: string,
  column: Column,
  identity: ColumnIdentity,
): MigrationStatement {
  return statement(`${alterColumnPrefix(table, column)} ADD ${identityClause(identity)}`);
}

export function dropIdentity(table: string, column: Column): MigrationStatement {
  return statement(`${alterColumnPrefix(table, column)} DROP IDENTITY`);
}

function changedSettings(old: ColumnIdentity | null, next: ColumnIdentity | null): string[] {
  // An identity on one side only is being added or dropped, which is not a change of settings.
  if (!old || !next) return [];
  const before = identitySettings(old);
  return identitySettings(next).filter((setting) => !before.includes(setting));
}

/**
 * Each entry must be valid on its own after SET, because alterColumn makes a statement of each one
 * that changed. A cache going from 1 to 20 yields just `CACHE 20`. A new START does not move the
 * sequence's current value.
 */
function identitySettings(identity: ColumnIdentity): string[] {
  return [
    `GENERATED ${generationKeywords[identity.type]}`,
    `INCREMENT BY ${identity.increment}`,
    `MINVALUE ${identity.minValue}`,
    `MAXVALUE ${identity.maxValue}`,
    `START ${identity.startValue}`,
    `CACHE ${identity.cacheSize}`,
    cycleKeyword(identity),
  ];
}

function identityClause(identity: ColumnIdentity): string {
  const { type, increment, minValue, maxValue, startValue, cacheSize } = identity;
  const range = `INCREMENT BY ${increment} MINVALUE ${minValue} MAXVALUE ${maxValue}`;
  const start = `START WITH ${startValue} CACHE ${cacheSize} ${cycleKeyword(identity)}`;
  return `GENERATED ${generationKeywords[type]} AS IDENTITY (${range} ${start})`;
}

/**
 * Brings its own leading space, so it can directly follow a type and vanish when there is no
 * collation.
 */
function collateClause({ collation }: Column): string {
  return collation ? ` COLLATE ${qualifiedName(collation)}` : "";
}

function alterColumnPrefix(table: string, { name }: Column): string {
  return `ALTER TABLE ${table} ALTER COLUMN ${quoteIdentifier(name)}`;
}
