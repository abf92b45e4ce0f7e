import type { ClientBase } from "pg";
import type { RowEffect } from "#bridge/contracts/migration.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { NotImplementedMigrationError, RowsInTheWayError } from "./errors.ts";
import { qualifiedName } from "./names.ts";
import type { LeftOutChange } from "./noted-changes.ts";
import type { MigrationStatement } from "./statement.ts";

type EffectRow = Record<string, unknown>;

interface FoundRows {
  count: number;
  example: string | null;
}

/** Reads what a migration does to production's rows. Throws if they do not allow it. */
export async function askProduction(
  client: ClientBase,
  statements: MigrationStatement[],
  leftOut: LeftOutChange[],
): Promise<{ effects: RowEffect[]; guards: string[]; leftOut: LeftOutChange[] }> {
  await requireAllRows(client, [
    ...statements.flatMap(({ check, effect }) => [check?.sql ?? "", effect?.sql ?? ""]),
    ...leftOut.map(({ rows }) => rows),
  ]);
  await checkRows(client, statements);
  const { effects, guards } = await readEffects(client, statements);
  const needed = new Set<string>();
  // Hundreds of examples may ask the same, and production may be far away.
  for (const rows of new Set(leftOut.map((change) => change.rows))) {
    const found = queryBeforehand(client, `SELECT FROM ${rows} LIMIT 1`);
    // What fails for a row would have changed it.
    if (await found.catch(() => true)) needed.add(rows);
  }
  return { effects, guards, leftOut: leftOut.filter(({ rows }) => needed.has(rows)) };
}

/** To a role that only sees the rows of a policy, a full table looks empty, and nothing seems to be lost. */
async function requireAllRows(client: ClientBase, queries: string[]): Promise<void> {
  const { rows } = await client.query<{ schema: string; name: string }>(
    `SELECT nspname AS schema, relname AS name FROM pg_class JOIN pg_namespace n ON n.oid = relnamespace
      WHERE relrowsecurity AND row_security_active(pg_class.oid)`,
  );
  const hidden = rows
    .map(({ schema, name }) => qualifiedName(schema, name))
    .find((table) => queries.some((sql) => sql.includes(table)));
  if (!hidden) return;
  throw new NotImplementedMigrationError(
    `The policies of ${hidden} hide rows of production from the role that migrates, so nobody can tell what would become of them. Run this in production, and migrate again, which will force the policies as before:\nALTER TABLE ${hidden} NO FORCE ROW LEVEL SECURITY`,
  );
}

/** Throws the reasons why production's rows do not allow the migration. */
async function checkRows(client: ClientBase, statements: MigrationStatement[]): Promise<void> {
  const reasons: string[] = [];
  const definitions = definitionsOf(statements);
  for (const { sql, sqlAfterFailure, explain } of statements.flatMap(({ check }) => check ?? [])) {
    // One that needs more of what the migration creates fails. Then its statement will tell.
    const found = await queryBeforehand<FoundRows>(client, sql)
      .catch(() => queryBeforehand<FoundRows>(client, sqlAfterFailure ?? sql, []))
      .catch(() => queryBeforehand<FoundRows>(client, sqlAfterFailure ?? sql, definitions))
      .catch(() => undefined);
    if (found && found.count > 0) reasons.push(explain(found.count, found.example ?? ""));
  }
  if (reasons.length > 0) throw new RowsInTheWayError(reasons.join("\n\n"));
}

/** Types and functions that production does not have yet. No table is locked for them. */
const definitionsOf = (statements: MigrationStatement[]): string[] =>
  statements
    .map(({ sql }) => sql)
    .filter((sql) =>
      /^(CREATE (TYPE|DOMAIN|OR REPLACE FUNCTION)|ALTER (TYPE|DOMAIN) \S+ RENAME TO) /.test(sql),
    );

async function readEffects(
  client: ClientBase,
  statements: MigrationStatement[],
): Promise<{ effects: RowEffect[]; guards: string[] }> {
  const definitions = definitionsOf(statements);
  // Nothing can use these before they are committed.
  const addsLabels = statements.some(({ isCommittedFirst }) => isCommittedFirst);
  const effects: RowEffect[] = [];
  const guards: string[] = [];
  for (const { effect } of statements) {
    if (!effect) continue;
    const ask = (sql: string) =>
      queryBeforehand<EffectRow>(client, sql).catch(() =>
        queryBeforehand<EffectRow>(client, sql, definitions),
      );
    const row = await ask(effect.sql).catch((error: unknown) => {
      if (!effect.explainFailure || addsLabels) return undefined;
      throw new RowsInTheWayError(effect.explainFailure(errorMessage(error)));
    });
    const isDoubtful = effect.doubt !== undefined && (await ask(effect.doubt).catch(() => true));
    const found = row && effect.read(row, !isDoubtful);
    if (!found) continue;
    effects.push(found);
    // Of a loss that he was told of, the user knows.
    const isExpected = found.kind === "drops" && found.rows > 0;
    if (effect.guard && !isExpected) guards.push(effect.guard);
  }
  return { effects, guards };
}

/** Returns the first row. What the query needs is created for it, and gone afterwards. */
async function queryBeforehand<Row>(
  client: ClientBase,
  sql: string,
  needed?: string[],
): Promise<Row | undefined> {
  const start = needed ? "BEGIN; SET LOCAL check_function_bodies = off" : "BEGIN READ ONLY";
  const script = [start, ...(needed ?? []), sql, "ROLLBACK"].join(";\n");
  try {
    const results = (await client.query(script)) as unknown as { rows: Row[] }[];
    return results.at(-2)?.rows[0];
  } catch (error) {
    await client.query("ROLLBACK");
    throw error;
  }
}
