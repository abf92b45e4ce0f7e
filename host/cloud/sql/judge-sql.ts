import type { AlterTableCmd, FuncCall, Node, UpdateStmt } from "libpg-query";
import { isCastOf } from "./data-changes.ts";
import { parseSql, SqlParts } from "./parse-sql.ts";

export interface SqlVerdict {
  /** As written, without semicolons. The endpoint of Neon takes them one by one. */
  statements: string[];
  /**
   * What may run without a question: "reads" in a read-only transaction, and "adds", which keeps all
   * data that is there.
   */
  effect: "reads" | "adds" | "unknown";
  /** Runs first, in the same transaction: it fails where what looks like a column is a function. */
  guard?: string;
  changesSchema: boolean;
  deletesData: boolean;
}

/** Judges a whole text, since it runs in one transaction. What PostgreSQL can't read is dangerous. */
export async function judgeSql(text: string): Promise<SqlVerdict> {
  const parsed = await parseSql(text).catch(() => null);
  if (!parsed)
    return { statements: [text], effect: "unknown", changesSchema: true, deletesData: true };
  const newColumns = new Set<string>();
  const verdicts = parsed.map(({ tree }) => judgeStatement(tree, newColumns));
  const adds = verdicts.every((one) => one.adds);
  const effect = verdicts.every(({ reads }) => reads) ? "reads" : adds ? "adds" : "unknown";
  return {
    statements: parsed.map(({ sql }) => sql),
    effect,
    guard: guardAgainstCalls(
      parsed.map(({ tree }) => tree),
      effect,
    ),
    changesSchema: verdicts.some(({ changesSchema }) => changesSchema),
    deletesData: verdicts.some(({ deletesData }) => deletesData),
  };
}

function judgeStatement(tree: Node, newColumns: Set<string>) {
  const executed = executedBy(tree);
  if (!executed) return { reads: true, adds: true, changesSchema: false, deletesData: false };
  const parts = new SqlParts(executed);
  const fillsNewColumns = parts.all("UpdateStmt").every((update) => fillsOnly(newColumns, update));
  const adds = fillsNewColumns && addsOnly(parts);
  // A column that is renamed may leave its name to another one.
  if (!adds) newColumns.clear();
  for (const name of columnsAddedBy(executed)) newColumns.add(name);
  return {
    reads: readsOnly(parts),
    adds,
    changesSchema: changesSchema(executed, parts),
    deletesData: !fillsNewColumns || deletesData(parts),
  };
}

/** An EXPLAIN only plans, unless it analyses. */
function executedBy(tree: Node): Node | undefined {
  if (!("ExplainStmt" in tree)) return tree;
  const { query, options = [] } = tree.ExplainStmt;
  const analyses = new SqlParts({ List: { items: options } })
    .all("DefElem")
    .some(
      ({ defname = "", arg }) =>
        /^analy[sz]e$/i.test(defname) &&
        !(arg && "String" in arg && /^(false|off|no)$/i.test(arg.String.sval ?? "")),
    );
  return analyses ? query : undefined;
}

const setOf = (text: string): ReadonlySet<string> => new Set(text.match(/\S+/g));

/** A function of the app may delete everything, and nothing here shows what it does. */
const readingFunctions = setOf(`
  abs acos age array_agg array_append array_cat array_fill array_length array_lower array_position
  array_positions array_prepend array_remove array_replace array_to_json array_to_string array_upper
  ascii asin atan atan2 avg bool_and bool_or btrim cardinality cbrt ceil ceiling char_length chr
  clock_timestamp col_description concat concat_ws corr cos count crypt cume_dist current_database
  current_schema current_setting date date_bin date_part date_trunc daterange decode degrees
  dense_rank digest div encode every exp first_value floor format format_type gcd gen_random_bytes
  gen_random_uuid gen_salt generate_series hmac initcap int4range int8range isempty isfinite
  json_agg json_array_elements json_array_elements_text json_array_length json_build_array
  json_build_object json_each json_each_text json_object_agg json_object_keys jsonb_agg
  jsonb_array_elements jsonb_array_elements_text jsonb_array_length jsonb_build_array
  jsonb_build_object jsonb_each jsonb_each_text jsonb_insert jsonb_object_agg jsonb_object_keys
  jsonb_path_exists jsonb_path_query jsonb_pretty jsonb_set jsonb_strip_nulls jsonb_typeof
  justify_interval lag last_value lcm lead left length ln log lower lower_inc lpad ltrim make_date
  make_interval make_time make_timestamp make_timestamptz max md5 min mod normalize now nth_value
  ntile num_nonnulls num_nulls numrange obj_description octet_length percent_rank percentile_cont
  percentile_disc pg_column_size pg_database_size pg_get_constraintdef pg_get_expr
  pg_get_functiondef pg_get_indexdef pg_get_serial_sequence pg_get_triggerdef pg_get_viewdef
  pg_indexes_size pg_relation_size pg_size_pretty pg_table_size pg_total_relation_size pg_typeof
  phraseto_tsquery pi plainto_tsquery power quote_ident quote_literal radians random rank
  regexp_count regexp_instr regexp_like regexp_match regexp_matches regexp_replace
  regexp_split_to_array regexp_split_to_table regexp_substr repeat replace reverse right round
  row_number row_to_json rpad rtrim setweight sha256 sha512 sign similarity sin split_part sqrt
  starts_with statement_timestamp stddev stddev_pop stddev_samp string_agg string_to_array
  string_to_table strpos substr substring sum tan timezone to_char to_date to_hex to_json to_jsonb
  to_number to_regclass to_timestamp to_tsquery to_tsvector transaction_timestamp translate
  trim_scale trunc ts_headline ts_rank tsrange tstzrange unaccent unnest upper upper_inc
  uuid_generate_v4 uuidv7 var_pop var_samp variance version websearch_to_tsquery width_bucket
  word_similarity auth.jwt auth.role auth.uid auth.user_id
`);

const nameOf = ({ funcname = [] }: FuncCall): string =>
  funcname
    .map((part) => ("String" in part ? part.String.sval : ""))
    .join(".")
    .replace(/^pg_catalog\./, "");

const lastWordOf = (name: string) => name.slice(name.lastIndexOf(".") + 1);

const callsOnly = (parts: SqlParts, isKnown: (name: string) => boolean): boolean =>
  parts
    .all("FuncCall")
    // Such as EXTRACT(year FROM at): grammar, which nobody can redefine.
    .every((call) => call.funcformat === "COERCE_SQL_SYNTAX" || isKnown(nameOf(call)));

const statementKinds = (parts: SqlParts) =>
  parts.names.filter((name) => /^[A-Z]\w*Stmt$/.test(name));

/** A change that this overlooks is refused by the read-only transaction. */
const readsOnly = (parts: SqlParts): boolean =>
  statementKinds(parts).every((kind) => kind === "SelectStmt") &&
  !parts.names.some((name) => name === "intoClause" || name === "lockingClause") &&
  callsOnly(parts, (name) => readingFunctions.has(name));

const addingKinds = setOf(`
  SelectStmt InsertStmt UpdateStmt CreateStmt CreateTableAsStmt ViewStmt IndexStmt AlterTableStmt
  CreatePolicyStmt CreateSeqStmt CreateEnumStmt CompositeTypeStmt GrantStmt CommentStmt
`);
const addingChanges = setOf(
  "AT_AddColumn AT_AddConstraint AT_EnableRowSecurity AT_ForceRowSecurity",
);

/**
 * The list is of what is known to keep all data: nobody can list what does not, since types, rules,
 * functions and settings delete as well.
 */
function addsOnly(parts: SqlParts): boolean {
  const keepsData =
    statementKinds(parts).every((kind) => addingKinds.has(kind)) &&
    parts.all("AlterTableCmd").every(({ subtype }) => addingChanges.has(subtype ?? "")) &&
    parts.all("ViewStmt").every(({ replace }) => !replace) &&
    parts.all("GrantStmt").every(({ is_grant }) => is_grant) &&
    parts.all("InsertStmt").every(
      ({ relation, onConflictClause }) =>
        onConflictClause?.action !== "ONCONFLICT_UPDATE" &&
        // Extensions keep what they do in tables of their own: a row in cron.job deletes every night.
        [undefined, "public"].includes(relation?.schemaname),
    );
  if (!keepsData) return false;
  return (
    isPolicy(parts) || callsOnly(parts, (name) => readingFunctions.has(name) || name === "nextval")
  );
}

/** A policy is evaluated when other roles use the table. */
const isPolicy = ({ names }: SqlParts) => names[0] === "CreatePolicyStmt";

/**
 * PostgreSQL takes `c.wipe` for `wipe(c)` when the table has no such column. In a read-only transaction
 * that can do no harm, unless it takes a plain value, as `dblink_exec` does.
 */
function guardAgainstCalls(trees: Node[], effect: SqlVerdict["effect"]): string | undefined {
  const all = trees.map((tree) => new SqlParts(tree)).filter((parts) => !isPolicy(parts));
  const names = all.flatMap((parts) => [
    ...parts.all("ColumnRef").flatMap(({ fields = [] }) => fields.slice(1)),
    ...parts.all("A_Indirection").flatMap(({ indirection = [] }) => indirection),
  ]);
  const literals = names.flatMap((name) =>
    "String" in name ? `'${(name.String.sval ?? "").replaceAll("'", "''")}'` : [],
  );
  // Elsewhere the name of a row stands before the point.
  const rowsOnly = !all.some(
    (parts) => parts.names.includes("RangeFunction") || parts.names.includes("A_Indirection"),
  );
  if (literals.length === 0 || effect === "unknown" || (effect === "reads" && rowsOnly))
    return undefined;
  return `SELECT ('"' || proname || '" is a function, not a column. Call it as one')::int
    FROM pg_catalog.pg_proc JOIN pg_catalog.pg_type ON pg_type.oid = proargtypes[0]
    WHERE proname IN (${[...new Set(literals)].join(", ")}) AND provolatile = 'v'
    AND typname <> 'internal'${rowsOnly ? " AND typtype IN ('c', 'd', 'p')" : ""}`;
}

const columnKey = (relation: UpdateStmt["relation"], column = "") =>
  [relation?.schemaname, relation?.relname, column].join(".");

function columnsAddedBy(tree: Node): string[] {
  if (!("AlterTableStmt" in tree)) return [];
  const { relation, cmds = [] } = tree.AlterTableStmt;
  return cmds.flatMap((command) => {
    if (!("AlterTableCmd" in command)) return [];
    const { subtype, def, missing_ok } = command.AlterTableCmd;
    const isNew = subtype === "AT_AddColumn" && !missing_ok && def && "ColumnDef" in def;
    return isNew ? columnKey(relation, def.ColumnDef.colname) : [];
  });
}

const fillsOnly = (newColumns: ReadonlySet<string>, { relation, targetList = [] }: UpdateStmt) =>
  targetList.every(
    (target) => "ResTarget" in target && newColumns.has(columnKey(relation, target.ResTarget.name)),
  );

const deletingKinds = setOf(`
  DeleteStmt TruncateStmt DropdbStmt DropOwnedStmt DoStmt CallStmt ExecuteStmt PrepareStmt
`);
const droppedWithData = setOf("OBJECT_TABLE OBJECT_SCHEMA");
/** A cascade takes along each column that has the type. */
const columnTypes = setOf("OBJECT_TYPE OBJECT_DOMAIN OBJECT_EXTENSION");

/** Overwriting counts as deleting. */
const deletesData = (parts: SqlParts): boolean =>
  parts.names.some((name) => deletingKinds.has(name)) ||
  parts
    .all("DropStmt")
    .some(
      ({ removeType = "", behavior }) =>
        droppedWithData.has(removeType) ||
        (behavior === "DROP_CASCADE" && columnTypes.has(removeType)),
    ) ||
  parts
    .all("AlterTableCmd")
    .some((command) => command.subtype === "AT_DropColumn" || convertsValues(command)) ||
  parts
    .all("InsertStmt")
    .some((insert) => insert.onConflictClause?.action === "ONCONFLICT_UPDATE") ||
  parts
    .all("MergeWhenClause")
    .some(({ commandType = "" }) => /^CMD_(UPDATE|DELETE)$/.test(commandType)) ||
  !callsOnly(parts, (name) => lastWordOf(name) !== "dblink_exec");

/** PostgreSQL rounds 0.5 to fit them, and cuts off the time of a day. */
const coarseTypes = setOf("int2 int4 date");

/** Whether a column gets other values with its new type. */
function convertsValues({ subtype, name = "", def }: AlterTableCmd): boolean {
  if (subtype !== "AT_AlterColumnType" || !def || !("ColumnDef" in def)) return false;
  const { raw_default: value, typeName } = def.ColumnDef;
  const type = typeName?.names?.at(-1);
  const isCoarse = type && "String" in type && coarseTypes.has(type.String.sval ?? "");
  return isCoarse || (value !== undefined && !isCastOf(name, value));
}

const keepsSchema = setOf(`
  SelectStmt InsertStmt UpdateStmt DeleteStmt MergeStmt TruncateStmt CopyStmt PrepareStmt ExecuteStmt
  DeallocateStmt TransactionStmt VariableSetStmt VariableShowStmt LockStmt VacuumStmt NotifyStmt
  RefreshMatViewStmt ReindexStmt DiscardStmt CheckPointStmt ConstraintsSetStmt ClusterStmt
`);

/** Functions of PostGIS, TimescaleDB, Citus, pg_partman, dblink and pg_cron. */
const schemaFunctions = setOf(`
  addgeometrycolumn dropgeometrycolumn dropgeometrytable populate_geometry_columns createtopology
  droptopology addtopogeometrycolumn droptopogeometrycolumn addrasterconstraints
  droprasterconstraints create_hypertable create_distributed_hypertable add_dimension
  create_distributed_table create_reference_table undistribute_table alter_distributed_table
  create_distributed_function create_parent create_sub_parent run_maintenance undo_partition
  dblink_exec cron.schedule cron.schedule_in_database cron.unschedule cron.alter_job
`);

const changesSchema = (tree: Node, parts: SqlParts): boolean =>
  !Object.keys(tree).every((kind) => keepsSchema.has(kind)) ||
  parts.names.includes("intoClause") ||
  !callsOnly(parts, (name) => !schemaFunctions.has(name) && !schemaFunctions.has(lastWordOf(name)));
