import { errorMessage } from "#bridge/shared/errors.ts";
import { parseSql } from "./parse-sql.ts";

/**
 * Runs statements in one transaction. PostgreSQL refuses to use a new value of an enum there, so
 * such values are then added beforehand: they harm nobody if the rest fails.
 */
export async function withLabelsFirst(
  statements: string[],
  run: (statements: string[]) => Promise<unknown>,
): Promise<void> {
  try {
    await run(statements);
  } catch (error) {
    if (!errorMessage(error).includes("unsafe use of new value")) throw error;
    const others: string[] = [];
    for (const sql of statements) {
      const add = async () => run([sql]).then(() => true);
      const isAdded = (await addsLabel(sql)) && (await add().catch(() => false));
      if (!isAdded) others.push(sql);
    }
    await run(others);
  }
}

async function addsLabel(sql: string): Promise<boolean> {
  const [statement] = await parseSql(sql);
  if (!statement || !("AlterEnumStmt" in statement.tree)) return false;
  return statement.tree.AlterEnumStmt.oldVal === undefined;
}
