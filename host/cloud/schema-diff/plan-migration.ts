import { type PostgresConnectionOptions, withPostgresClient } from "./connection.ts";
import { buildSchemaDiff } from "./diff/schema-diff.ts";
import { PgSchemaDiffError } from "./errors.ts";
import { introspectPostgresSchema } from "./introspection/introspect.ts";
import type { SchemaSelection } from "./introspection/select-objects.ts";
import { planMigrationStatements } from "./plan-statements.ts";
import type { PlannerOptions } from "./statements/indexes.ts";
import {
  type ClassifiedMigrationStatement,
  classifyMigrationStatement,
} from "./statements/statement.ts";

export interface SchemaMigrationRequest extends SchemaSelection, PlannerOptions {
  currentDatabaseUrl: string;
  desiredDatabaseUrl: string;
  connection?: PostgresConnectionOptions;
}

export interface SchemaMigrationPlan {
  statements: ClassifiedMigrationStatement[];
}

/** Returns the statements that turn the current schema into the desired one. It only reads. */
export async function planSchemaMigration(
  request: SchemaMigrationRequest,
): Promise<SchemaMigrationPlan> {
  const read = (side: string, url: string) =>
    withPostgresClient(url, request.connection ?? {}, (client) =>
      introspectPostgresSchema(client, request),
    ).catch((cause: unknown) => {
      throw new PgSchemaDiffError(`Failed to introspect ${side} database schema`, { cause });
    });

  const [current, desired] = await Promise.all([
    read("current", request.currentDatabaseUrl),
    read("desired", request.desiredDatabaseUrl),
  ]);
  const statements = planMigrationStatements(buildSchemaDiff(current, desired), request);
  return { statements: statements.map(classifyMigrationStatement) };
}
