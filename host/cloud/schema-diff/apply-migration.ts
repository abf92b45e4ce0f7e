import type { ClientBase } from "pg";
import { errorMessage } from "#bridge/shared/errors.ts";
import { PgSchemaDiffError } from "./errors.ts";

/** Nothing of the transaction remains. */
export class FailedStatementError extends PgSchemaDiffError {
  override name = "FailedStatementError";
  readonly statement: string;

  constructor(statement: string, cause: unknown) {
    super(errorMessage(cause), { cause });
    this.statement = statement;
  }
}

/** Runs all statements, or none. */
export async function applyInTransaction(client: ClientBase, statements: string[]): Promise<void> {
  // The text of a function may name what is created after it. A policy must not hide rows from what changes
  // all of them. And no table can be altered while a foreign key still has to look at its rows.
  await client.query(
    "BEGIN; SET LOCAL check_function_bodies = off; SET LOCAL row_security = off; SET CONSTRAINTS ALL IMMEDIATE",
  );
  try {
    for (const sql of statements) {
      await client.query(sql).catch((cause: unknown) => {
        throw new FailedStatementError(sql, cause);
      });
    }
    await client.query("COMMIT");
  } catch (error) {
    await client.query("ROLLBACK").catch(() => {});
    throw error;
  }
}
