import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import type { NeonBranch } from "../app-links.ts";
import { functionsQuery, withNotedChanges } from "../schema-diff/data-changes.ts";
import { explainLostAnswer } from "../sql/lost-answer.ts";
import { getNeonConnectionUri } from "./branches.ts";

const logger = createLogger("neon_context");

type Row = Record<string, unknown>;

/**
 * Runs statements over Neon's HTTPS endpoint, all or none, and returns the rows of the last. The
 * endpoint takes one statement a query.
 */
export async function queryNeon(
  connectionUri: string,
  statements: string[],
  { readOnly = false } = {},
): Promise<Row[]> {
  const { neon, neonConfig } = await import("@neondatabase/serverless");
  const endpoint = serviceAddress("neonSql");
  if (endpoint) neonConfig.fetchEndpoint = endpoint;
  const sql = neon(connectionUri);
  const [first, ...others] = statements.map((statement) => sql.query(statement, []));
  if (!first) return [];
  // Some statements, such as CREATE INDEX CONCURRENTLY, refuse to run inside a transaction.
  if (others.length === 0 && !readOnly) return first;
  return (await sql.transaction([first, ...others], { readOnly })).at(-1) ?? [];
}

/** For `catch`: logs the error and throws it with what failed before its message. */
export const failWith = (failure: string) => (error: unknown) => {
  logger.error(`${failure}:`, error);
  throw externalError(`${failure}: ${errorMessage(error)}`, error);
};

/** Runs statements together with the notes about what they do to rows. */
async function queryWithNotes(uri: string, statements: string[]): Promise<Row[]> {
  const findFunctions = async (names: string[]) =>
    (await queryNeon(uri, [functionsQuery(names)])).map((row) => String(row.definition));
  const noted = await withNotedChanges(statements, findFunctions);
  try {
    return await queryNeon(uri, noted);
  } catch (error) {
    // A block or procedure may commit its batches, which it can't in the transaction of its notes.
    if ((error as { code?: unknown }).code !== "2D000") return explainLostAnswer(error);
  }
  const rows = await queryNeon(uri, statements).catch(explainLostAnswer);
  const notes = noted.filter((sql) => !statements.includes(sql));
  await queryNeon(uri, notes).catch((error) => logger.warn("No note was made:", error));
  return rows;
}

/** Returns the rows of the last statement as JSON. */
export async function executeNeonSql({
  statements,
  readOnly,
  ...branch
}: NeonBranch & { statements: string[]; readOnly?: boolean }): Promise<string> {
  if (isEndToEndBuild()) return `[[TEST_NEON_SQL_RESULT: ${statements.join("; ").slice(0, 50)}]]`;
  const rows = await getNeonConnectionUri(branch)
    .then((uri) =>
      readOnly
        ? queryNeon(uri, statements, { readOnly }).catch(explainLostAnswer)
        : queryWithNotes(uri, statements),
    )
    .catch(failWith("Failed to execute SQL on Neon"));
  return JSON.stringify(rows, null, 2);
}
