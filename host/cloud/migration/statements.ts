/*
 * Plans the schema change that brings one Postgres database to the schema of another, on top of
 * the schema-diff planner. Both exported functions join the caller's two URLs with the same fixed
 * settings, so a plan and the later record of its names concern the same schema. The plan comes
 * first, and the caller hands it back to have it remembered. A failure to plan reaches the caller
 * as a studio error, while a failure to remember is only logged. An end-to-end build connects to
 * no database here.
 */
import {
  errorMessage,
  externalError,
  preconditionError,
  type VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import type { PostgresConnectionOptions } from "../schema-diff/connection.ts";
import {
  NotImplementedMigrationError,
  RowsInTheWayError,
  UnsupportedPostgresVersionError,
} from "../schema-diff/errors.ts";
import {
  planSchemaMigration,
  rememberMigration,
  type SchemaMigrationPlan,
  type SchemaMigrationRequest,
} from "../schema-diff/plan-migration.ts";
import type { ClassifiedMigrationStatement } from "../schema-diff/statement.ts";

const logger = createLogger("migration_handlers");

/**
 * Times are in milliseconds. The lock limit (30 s) has to stay below the statement limit (120 s):
 * otherwise the statement limit would strike first, and a table in use would look like a slow
 * statement.
 */
export const migrationConnectionOptions: PostgresConnectionOptions = {
  ssl: true,
  maxConnections: 1,
  connectionTimeoutMs: 30_000,
  queryTimeoutMs: 120_000,
  statementTimeoutMs: 120_000,
  lockTimeoutMs: 30_000,
};

const testBuildStatements: ClassifiedMigrationStatement[] = [
  { sql: 'CREATE TABLE "mock" ("id" serial)', type: "additive" },
  { sql: 'ALTER TABLE "mock" ADD COLUMN "name" text', type: "additive" },
  { sql: 'DROP TABLE "mock_legacy"', type: "destructive" },
  { sql: 'GRANT SELECT ON "mock" TO "app_user"', type: "destructive" },
];

export type MigratedDatabases = Pick<
  SchemaMigrationRequest,
  "currentDatabaseUrl" | "desiredDatabaseUrl"
>;

const settings = { includeSchemas: ["public"], connection: migrationConnectionOptions };

export async function computeMigrationStatements(
  databases: MigratedDatabases,
): Promise<SchemaMigrationPlan> {
  if (isEndToEndBuild())
    return {
      statements: testBuildStatements,
      committedFirst: 0,
      notes: [],
      effects: [],
      guards: [],
      leftOut: [],
      tables: [],
      migrated: [],
      missed: [],
      noted: [],
    };
  try {
    // The await is needed: a promise returned without it would reject outside this try, and the
    // caller would get the planner's raw error.
    return await planSchemaMigration({ ...databases, ...settings });
  } catch (error) {
    throw toMigrationPlanError(error);
  }
}

/** Without it, the next plan has to tell renamed columns by their places. */
export async function rememberMigratedTables(
  databases: MigratedDatabases,
  plan: SchemaMigrationPlan,
): Promise<void> {
  if (isEndToEndBuild()) return;
  try {
    await rememberMigration({ ...databases, ...settings }, plan);
  } catch (error) {
    // Only the message is logged, not the error itself, whose fields may hold the connection
    // string.
    logger.warn("Failed to keep the names of the migrated tables:", errorMessage(error));
  }
}

/**
 * Looks for the known refusals in the whole cause chain, since a wrapper may hide them. The order
 * of the checks decides when a chain holds more than one: rows in the way win over an unsupported
 * change, and that wins over an old server. These become precondition errors with their own text,
 * and what remains becomes an external error.
 */
function toMigrationPlanError(error: unknown): VelkrinStudioError {
  const chain = causeChain(error);
  const rows = chain.find((link) => link instanceof RowsInTheWayError);
  if (rows) return preconditionError(rows.message);
  const refusal = chain.find((link) => link instanceof NotImplementedMigrationError);
  if (refusal) return preconditionError(`Unsupported schema change: ${refusal.message}`);
  const oldServer = chain.find((link) => link instanceof UnsupportedPostgresVersionError);
  if (oldServer) return preconditionError(oldServer.message);

  // Stacks only: the fields of a driver's error may hold the connection string.
  const stacks = chain.map((link) => (link instanceof Error ? link.stack : String(link)));
  logger.error("Failed to compute migration plan. Cause chain:", stacks.join("\ncaused by: "));
  // The first link goes through errorMessage, the causes through String, which puts the error's
  // name in front. A cause Error("timeout") thus ends the text with ": Error: timeout".
  const messages = [errorMessage(error), ...chain.slice(1).map(String)];
  return externalError(`Failed to compute migration plan: ${messages.join(": ")}`);
}

function causeChain(error: unknown): unknown[] {
  const chain: unknown[] = [];
  // The includes check ends the walk when a cause leads back to an earlier link, which would
  // otherwise loop forever. A link that is no Error is kept as the last one, and a thrown
  // undefined gives an empty chain.
  for (let link = error; link !== undefined && !chain.includes(link);) {
    chain.push(link);
    link = link instanceof Error ? link.cause : undefined;
  }
  return chain;
}
