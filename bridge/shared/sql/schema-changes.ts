/*
 * Decides for each statement of an SQL text whether running it would change the schema or do
 * something counted like that, such as granting rights or running dynamic code. The splitting into
 * statements is left to classifyStatements, which gets classify as its callback. That looks at the
 * leading keywords first, then for SELECT INTO, then for calls of listed functions, and the first
 * match gives the reason. A statement without a reason changes nothing, and one with a reason is
 * enough to mark the whole text.
 */
import { classifyStatements, type StatementFinding } from "./classify-statements.ts";
import type { SqlToken } from "./scanner.ts";
import { calledFunctions, keywordsOf, topLevelTokens } from "./tokens.ts";

type Reason =
  | "schema_definition"
  | "authorization"
  | "metadata"
  | "dynamic_execution"
  | "select_into"
  | "schema_function";

type Finding = StatementFinding<Reason>;

export interface SchemaChangeVerdict extends Finding {
  sql: string;
  mutatesSchema: boolean;
}

const changingCommands: Record<string, Reason> = {
  CREATE: "schema_definition",
  ALTER: "schema_definition",
  DROP: "schema_definition",
  "IMPORT FOREIGN SCHEMA": "schema_definition",
  GRANT: "authorization",
  REVOKE: "authorization",
  COMMENT: "metadata",
  "SECURITY LABEL": "metadata",
  DO: "dynamic_execution",
  CALL: "dynamic_execution",
};

const schemaFunctions = new Set([
  // PostGIS
  "ADDGEOMETRYCOLUMN",
  "DROPGEOMETRYCOLUMN",
  "DROPGEOMETRYTABLE",
  "POPULATE_GEOMETRY_COLUMNS",
  "CREATETOPOLOGY",
  "DROPTOPOLOGY",
  "ADDTOPOGEOMETRYCOLUMN",
  "DROPTOPOGEOMETRYCOLUMN",
  "ADDRASTERCONSTRAINTS",
  "DROPRASTERCONSTRAINTS",
  // TimescaleDB
  "CREATE_HYPERTABLE",
  "CREATE_DISTRIBUTED_HYPERTABLE",
  "ADD_DIMENSION",
  // Citus
  "CREATE_DISTRIBUTED_TABLE",
  "CREATE_REFERENCE_TABLE",
  "UNDISTRIBUTE_TABLE",
  "ALTER_DISTRIBUTED_TABLE",
  "CREATE_DISTRIBUTED_FUNCTION",
  // pg_partman
  "CREATE_PARENT",
  "CREATE_SUB_PARENT",
  "RUN_MAINTENANCE",
  "UNDO_PARTITION",
  // dblink
  "DBLINK_EXEC",
]);

/** Common words, which count only in the schema of pg_cron. */
const cronFunctions = new Set(["SCHEDULE", "SCHEDULE_IN_DATABASE", "UNSCHEDULE", "ALTER_JOB"]);

/** Text that cannot be scanned to its end counts as a change. */
export function classifySqlSchemaChanges(text: string): {
  mutatesSchema: boolean;
  statements: SchemaChangeVerdict[];
} {
  const statements = classifyStatements(text, classify).map((statement) => ({
    ...statement,
    mutatesSchema: statement.reason !== null,
  }));
  return { mutatesSchema: statements.some((statement) => statement.mutatesSchema), statements };
}

export function sqlMutatesSchema(text: string): boolean {
  return classifySqlSchemaChanges(text).mutatesSchema;
}

function classify(tokens: SqlToken[]): Finding {
  const keywords = keywordsOf(tokens);
  const command = keywords[0] ?? null;

  // Keys of changingCommands have one to three words, so "SECURITY LABEL" is found in the second
  // round and "IMPORT FOREIGN SCHEMA" in the third.
  for (const length of [1, 2, 3]) {
    const phrase = keywords.slice(0, length).join(" ");
    const reason = changingCommands[phrase];
    if (reason) return { reason, command: phrase };
  }
  if ((command === "SELECT" || command === "WITH") && isSelectInto(tokens)) {
    return { reason: "select_into", command };
  }
  // A plain SELECT can still change the schema through a function. The names in cronFunctions need
  // their schema: cron.schedule(...) matches, while schedule(...) alone does not.
  const call = calledFunctions(tokens).find(
    ({ name, schema }) =>
      schemaFunctions.has(name) || (schema === "CRON" && cronFunctions.has(name)),
  );
  return call ? { reason: "schema_function", command: call.name } : { reason: null, command };
}

function isSelectInto(tokens: SqlToken[]): boolean {
  const keywords = keywordsOf(topLevelTokens(tokens));
  const select = keywords.indexOf("SELECT");
  if (select === -1) return false;
  // Whichever of INTO and FROM comes first after the top-level SELECT decides: "SELECT a INTO t
  // FROM b" gives true, "SELECT a FROM b" false. Starting at SELECT skips the INTO of "WITH ...
  // INSERT INTO t SELECT ...".
  return keywords.slice(select).find((word) => word === "INTO" || word === "FROM") === "INTO";
}
