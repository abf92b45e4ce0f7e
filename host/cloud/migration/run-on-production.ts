import type { ClientBase, DatabaseError } from "pg";
import { errorMessage, externalError, type VelkrinStudioError } from "#bridge/shared/errors.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { getNeonConnectionUri } from "../neon/branches.ts";
import { failWith } from "../neon/sql.ts";
import { wait } from "../rate-limit.ts";
import { applyInTransaction, FailedStatementError } from "../schema-diff/apply-migration.ts";
import { withPostgresClient } from "../schema-diff/connection.ts";
import { migrationConnectionOptions } from "./statements.ts";
import { takeTables } from "./table-locks.ts";
import type { MigrationTarget } from "./target.ts";

const logger = createLogger("migration_handlers");

const connectionLost = "The server ended the connection. Migrate again.";

/** The code of what the plan itself checks. */
const ownCheck = "P0001";

/** Tables in use, and two transactions that wait for each other. */
const busyCodes = ["55P03", "40P01"];

/** By the beginning of PostgreSQL's error code. */
const advice: [code: string, text: string][] = [
  ["23", "Change the rows in production that stand against it, or the rule in development."],
  ["22", "Change the value in production that does not fit, or the type in development."],
  [
    "42501",
    "The role of the connection may not do this. Run the statement as the database's owner.",
  ],
  ["25006", "Production is read-only. Allow changes there, and migrate again."],
  ["53", "Production has reached a limit, such as its storage. Raise it, and migrate again."],
  ...busyCodes.map((code): [string, string] => [
    code,
    "The tables were in use. Migrate again when fewer people use the app.",
  ]),
  ["57014", "It took too long. Migrate again when fewer people use the app."],
  [ownCheck, "Production has changed since you reviewed the migration. Migrate again."],
  ["08", connectionLost],
  ["57P", connectionLost],
  [
    "",
    "Change this in development, or run the statement in production yourself. Then migrate again.",
  ],
];

/** Runs all statements, or none. */
export async function runOnProduction(
  { projectId, prodBranchId: branchId }: MigrationTarget,
  statements: string[],
): Promise<void> {
  if (isEndToEndBuild()) return;
  const uri = await getNeonConnectionUri({ projectId, branchId, pooled: false }).catch(
    failWith("Failed to resolve Neon connection"),
  );
  const options = { ...migrationConnectionOptions, lockTimeoutMs };
  await withPostgresClient(uri, options, (client) => applyWhenFree(client, statements)).catch(
    (error: unknown) => {
      throw toMigrationError(error);
    },
  );
}

/**
 * While a migration waits for busy tables, everybody else waits behind it. Once somebody has waited for a
 * second, PostgreSQL looks whether two wait for each other, and fails what he does, be he a customer. A
 * migration that by then has all of its tables, or none, is never one of the two.
 */
const lockTimeoutMs = 800;
/** In between, the app goes on. */
const pauseMs = 2_000;
/** So long it tries again. */
const patienceMs = 30_000;

async function applyWhenFree(client: ClientBase, statements: string[]): Promise<void> {
  const end = performance.now() + patienceMs;
  const all = [
    `SET LOCAL statement_timeout = ${lockTimeoutMs}`,
    takeTables(statements),
    "SET LOCAL statement_timeout TO DEFAULT",
    ...statements,
  ];
  for (;;) {
    try {
      return await applyInTransaction(client, all);
    } catch (error) {
      const cause = error instanceof FailedStatementError ? error.cause : undefined;
      const isBusy = busyCodes.includes((cause as Partial<DatabaseError> | undefined)?.code ?? "");
      if (!isBusy || performance.now() > end) throw error;
    }
    await wait(pauseMs);
  }
}

function toMigrationError(error: unknown): VelkrinStudioError {
  const cause = error instanceof FailedStatementError ? error.cause : error;
  const { code = "", severity, detail } = cause as Partial<DatabaseError>;
  // Only what the server itself reports has a severity.
  const remedy = severity ? advice.find(([start]) => code.startsWith(start))?.[1] : connectionLost;
  // The connection may have been lost after the last statement, before the server said that all is done.
  const outcome = remedy === connectionLost ? "" : " (transaction rolled back)";
  // Our own checks say enough.
  const lines = [
    `Failed to apply migration on Neon${outcome}: ${errorMessage(cause)}`,
    detail,
    error instanceof FailedStatementError &&
      !error.statement.startsWith("DO ") &&
      `The statement was: ${error.statement}`,
    remedy,
  ];
  const message = lines.filter(Boolean).join("\n");
  logger.error(message);
  return externalError(message, error);
}
