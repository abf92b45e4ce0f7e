/*
 * Builds the SQL that creates, drops and extends Postgres enum types, and refuses to recreate a
 * type that a table column still uses. The builders return statements and run nothing. The refusal
 * returns nothing either and signals only by throwing, so a caller has to make that check before
 * it relies on a plan that recreates the type.
 */
import type { Pair } from "../diff/list-diff.ts";
import { NotImplementedMigrationError } from "../errors.ts";
import type { Enum, Table } from "../model.ts";
import { qualifiedName, quoteLiteral } from "../names.ts";
import { type MigrationStatement, statement } from "./statement.ts";

export function createEnum({ name, labels }: Enum): MigrationStatement {
  return statement(
    `CREATE TYPE ${qualifiedName(name)} AS ENUM (${labels.map(quoteLiteral).join(", ")})`,
  );
}

export function dropEnum({ name }: Enum): MigrationStatement {
  return statement(`DROP TYPE ${qualifiedName(name)}`, "DELETES_DATA");
}

/** From the last label to the first, so that the label after BEFORE always exists. */
export function addEnumLabels({ old, next }: Pair<Enum>): MigrationStatement[] {
  return next.labels
    .flatMap((label, position) => {
      if (old.labels.includes(label)) return [];
      // With old labels a, d and new labels a, b, c, d, this pass yields b BEFORE c and c BEFORE
      // d. Reversed, c is added first, so b finds it. The last label has nothing after it and is
      // appended.
      const following = next.labels[position + 1];
      const place = following === undefined ? "" : ` BEFORE ${quoteLiteral(following)}`;
      return statement(
        `ALTER TYPE ${qualifiedName(next.name)} ADD VALUE ${quoteLiteral(label)}${place}`,
      );
    })
    .toReversed();
}

export function refuseRecreatingUsedEnum({ name }: Enum, currentTables: Table[]): void {
  // The server prints a type with quotes and schema only where they are needed.
  const bareName = name.escapedName.slice(1, -1).replaceAll('""', '"');
  // Column types are compared as text, so the name is tried bare and quoted, without and with its
  // schema.
  const forms = [bareName, name.escapedName, `${name.schemaName}.${bareName}`, qualifiedName(name)];
  const user = currentTables.find(({ columns }) =>
    columns.some(({ type }) => forms.includes(type)),
  );
  if (!user) return;
  throw new NotImplementedMigrationError(
    `removing labels from enum ${qualifiedName(name)} is not supported because it is used by table ${qualifiedName(user.name)}`,
  );
}
