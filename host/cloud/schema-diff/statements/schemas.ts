/*
 * Builds the statements that create and drop schemas and extensions and that move an extension to
 * another version. Extension versions are optional: an empty one leaves its clause out and the
 * choice to the server.
 */
import type { Pair } from "../diff/list-diff.ts";
import type { Extension, NamedSchema } from "../model.ts";
import { quoteIdentifier } from "../names.ts";
import { type MigrationStatement, statement } from "./statement.ts";

export function createSchema({ name }: NamedSchema): MigrationStatement {
  return statement(`CREATE SCHEMA ${quoteIdentifier(name)}`);
}

export function dropSchema({ name }: NamedSchema): MigrationStatement {
  return statement(`DROP SCHEMA ${quoteIdentifier(name)}`, "DELETES_DATA");
}

export function createExtension({ name, version }: Extension): MigrationStatement {
  // Version 1.2 gives ` VERSION "1.2"`, quoted because of the dot. An empty string passes through
  // `&&` unchanged and adds nothing.
  const versionClause = version && ` VERSION ${quoteIdentifier(version)}`;
  return statement(
    `CREATE EXTENSION ${name.escapedName} WITH SCHEMA ${quoteIdentifier(name.schemaName)}${versionClause}`,
  );
}

export function updateExtension({ old, next }: Pair<Extension>): MigrationStatement[] {
  if (old.version === next.version) return [];
  // Without a target the statement ends in UPDATE, which moves the extension to its default
  // version.
  const target = next.version && ` TO ${quoteIdentifier(next.version)}`;
  const sql = `ALTER EXTENSION ${next.name.escapedName} UPDATE${target}`;
  return [statement(sql, "UPGRADING_EXTENSION_VERSION")];
}

export function dropExtension({ name }: Extension): MigrationStatement {
  return statement(`DROP EXTENSION ${name.escapedName}`, "HAS_UNTRACKABLE_DEPENDENCIES");
}
