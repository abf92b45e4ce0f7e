/*
 * Decides for each statement of an SQL text whether running it would remove or overwrite data. The
 * text is split and tokenized first, then the leading keyword picks the test: a table lookup for
 * plain commands, a search through the tokens for changes nested deeper. An EXPLAIN that executes
 * its statement sends those tokens through the same tests again. A reason other than null marks
 * the statement, and one marked statement marks the text.
 */
import { classifyStatements, type StatementFinding } from "./classify-statements.ts";
import type { SqlToken } from "./scanner.ts";
import { calledFunctions, executedByExplain, keywordOf, keywordsOf } from "./tokens.ts";

/**
 * The last one also covers a change in parentheses inside COPY or CREATE, even without a WITH.
 */
type Reason =
  | "delete"
  | "update"
  | "truncate"
  | "dynamic_execution"
  | "drop_database"
  | "drop_schema"
  | "drop_table"
  | "drop_owned"
  | "drop_column"
  | "data_modifying_cte";

type Finding = StatementFinding<Reason>;

export interface DataDeletionVerdict extends Finding {
  sql: string;
  deletesData: boolean;
}

/**
 * Keys are the first keyword, or DROP with the kind of object; DROP VIEW has no entry, since a
 * view holds no rows.
 */
const deletingCommands: Record<string, Reason> = {
  DELETE: "delete",
  UPDATE: "update",
  TRUNCATE: "truncate",
  DO: "dynamic_execution",
  CALL: "dynamic_execution",
  EXECUTE: "dynamic_execution",
  PREPARE: "dynamic_execution",
  "DROP DATABASE": "drop_database",
  "DROP SCHEMA": "drop_schema",
  "DROP TABLE": "drop_table",
  "DROP OWNED": "drop_owned",
};

/** What ALTER TABLE can drop without losing a column. */
const harmlessDrops = new Set([
  "CONSTRAINT",
  "DEFAULT",
  "EXPRESSION",
  "IDENTITY",
  "INHERIT",
  "NOT",
  "OF",
  "REPLICA",
]);

/** Overwriting counts as deleting, and so does text that cannot be scanned to its end. */
export function classifySqlDataDeletion(text: string): {
  deletesData: boolean;
  statements: DataDeletionVerdict[];
} {
  const statements = classifyStatements(text, classify).map((statement) => ({
    ...statement,
    deletesData: statement.reason !== null,
  }));
  return { deletesData: statements.some((statement) => statement.deletesData), statements };
}

export function sqlDeletesData(text: string): boolean {
  return classifySqlDataDeletion(text).deletesData;
}

function classify(tokens: SqlToken[]): Finding {
  const keywords = keywordsOf(tokens);
  const [command] = keywords;
  if (!command) return { reason: null, command: null };
  const has = (keyword: string) => keywords.includes(keyword);

  const phrase = command === "DROP" ? `DROP ${keywords[skipIfExists(keywords, 1)]}` : command;
  const reason = deletingCommands[phrase];
  if (reason) return { reason, command: phrase };

  // The optional group spans the conflict target, as in ON CONFLICT ID DO UPDATE; DO NOTHING does
  // not match and stays unflagged.
  if (command === "INSERT" && / ON CONFLICT (.* )?DO UPDATE\b/.test(keywords.join(" "))) {
    return { reason: "update", command: "INSERT ON CONFLICT DO UPDATE" };
  }
  if (command === "ALTER" && keywords[1] === "TABLE" && dropsColumn(tokens)) {
    return { reason: "drop_column", command: "ALTER TABLE DROP COLUMN" };
  }
  if (command === "MERGE" && has("DELETE")) return { reason: "delete", command: "MERGE DELETE" };
  // DELETE is tested first, so a MERGE that does both is reported as a delete; one that only
  // inserts passes.
  if (command === "MERGE" && has("UPDATE") && has("SET")) {
    return { reason: "update", command: "MERGE UPDATE" };
  }
  if (command === "WITH" && (has("DELETE") || has("UPDATE"))) {
    return { reason: "data_modifying_cte", command: "WITH DATA CHANGE" };
  }
  // The bare word is not enough here: ON DELETE CASCADE or a policy's FOR DELETE changes no rows.
  if ((command === "COPY" || command === "CREATE") && hasNestedChange(tokens)) {
    return { reason: "data_modifying_cte", command: `${command} DATA CHANGE` };
  }
  // Without ANALYZE nothing is executed, and the statement ends with a null reason.
  const explained = command === "EXPLAIN" ? executedByExplain(tokens) : undefined;
  if (explained?.length) return classify(explained);

  return calledFunctions(tokens).some(({ name }) => name === "DBLINK_EXEC")
    ? { reason: "dynamic_execution", command: "DBLINK_EXEC" }
    : { reason: null, command };
}

/** Such as `COPY (DELETE ...)` or `CREATE TABLE t AS WITH gone AS (DELETE ...)`. */
function hasNestedChange(tokens: SqlToken[]): boolean {
  return tokens.some(
    (token, index) =>
      ["DELETE", "UPDATE"].includes(keywordOf(token) ?? "") && tokens[index - 1]?.value === "(",
  );
}

/** COLUMN is optional: only known words are safe. */
function dropsColumn(tokens: SqlToken[]): boolean {
  // Mapping keeps one entry per token, so positions still match. DROP NOT NULL is passed over,
  // while DROP IF EXISTS c is looked up as C, which is not in the set and so counts as a column.
  const keywords = tokens.map(keywordOf);
  return keywords.some(
    (keyword, index) =>
      keyword === "DROP" && !harmlessDrops.has(keywords[skipIfExists(keywords, index + 1)] ?? ""),
  );
}

function skipIfExists(keywords: (string | undefined)[], index: number): number {
  return keywords[index] === "IF" && keywords[index + 1] === "EXISTS" ? index + 2 : index;
}
