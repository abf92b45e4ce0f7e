import { splitSqlStatements, type SqlToken, tokenizeSql } from "./scanner.ts";
import { executedByExplain, keywordOf, keywordsOf, topLevelTokens } from "./tokens.ts";

/**
 * Whether the text may run without a question. The list is of what is known to keep all data:
 * nobody can list what does not, since types, rules, functions and settings delete as well.
 */
export function isHarmlessSql(text: string): boolean {
  return splitSqlStatements(text).every(
    ({ sql, incomplete }) => !incomplete && isHarmless(tokenizeSql(sql)),
  );
}

/** Of SQL that is harmless. */
export function insertsRows(text: string): boolean {
  return splitSqlStatements(text).some(({ sql }) =>
    keywordsOf(tokenizeSql(sql)).includes("INSERT"),
  );
}

function isHarmless(tokens: SqlToken[]): boolean {
  const keywords = keywordsOf(tokens);
  switch (keywords[0]) {
    case undefined:
      return tokens.length === 0;
    case "SELECT":
    case "VALUES":
    case "WITH":
    case "INSERT":
      return (
        !changesRows(keywords) && fillsOnlyAppTables(tokens) && callsOnlyHarmlessFunctions(tokens)
      );
    case "EXPLAIN":
      return isHarmless(executedByExplain(tokens) ?? []);
    case "CREATE": {
      const phrase = keywords.join(" ");
      if (harmlessCreation.test(phrase)) return true;
      if (indexCreation.test(phrase)) return definesWithHarmlessFunctions(tokens);
      if (!creationFromQuery.test(phrase)) return false;
      const query = sourceQueryOf(tokens);
      return query.length > 0 ? isHarmless(query) : definesWithHarmlessFunctions(tokens);
    }
    case "ALTER":
      return keywords[1] === "TABLE" && onlyAdds(tokens) && definesWithHarmlessFunctions(tokens);
    case "GRANT":
      return keywords.includes("ON");
    default:
      return keywords[0] === "COMMENT";
  }
}

const harmlessCreation = /^CREATE (POLICY|SEQUENCE|TYPE)\b/;
const indexCreation = /^CREATE (UNIQUE )?INDEX\b/;
const creationFromQuery =
  /^CREATE (GLOBAL |LOCAL )?(TEMP |TEMPORARY |UNLOGGED )?(TABLE|VIEW|MATERIALIZED VIEW)\b/;

/** Also an ON CONFLICT that updates, and a DELETE inside a WITH. */
function changesRows(keywords: string[]): boolean {
  return keywords.some(
    (keyword, index) =>
      keyword === "DELETE" ||
      keyword === "MERGE" ||
      (keyword === "UPDATE" && keywords[index - 1] !== "FOR"),
  );
}

/** Extensions keep what they do in tables of their own: a row in cron.job deletes every night. */
function fillsOnlyAppTables(tokens: SqlToken[]): boolean {
  return tokens.every(
    (token, index) =>
      keywordOf(token) !== "INTO" ||
      tokens[index + 2]?.value !== "." ||
      tokens[index + 1]?.value === "PUBLIC",
  );
}

/** What follows the AS of a new table or view; nothing when it has none. */
function sourceQueryOf(tokens: SqlToken[]): SqlToken[] {
  const outside = new Set(topLevelTokens(tokens));
  const as = tokens.findIndex((token) => outside.has(token) && keywordOf(token) === "AS");
  const start = tokens.findIndex((token, index) => index > as && token.value !== "(");
  return as === -1 ? [] : tokens.slice(start);
}

function onlyAdds(tokens: SqlToken[]): boolean {
  const outside = topLevelTokens(tokens);
  let next = 2;
  if (keywordOf(outside[next]) === "IF") next += 2;
  if (keywordOf(outside[next]) === "ONLY") next++;
  while (outside[next + 1]?.value === ".") next += 2;
  return outside.every(({ value }, index) => {
    if (index !== next && value !== ",") return true;
    const action = outside.slice(index + 1, index + 5).map(keywordOf);
    return /^(ADD|(ENABLE|FORCE) ROW LEVEL SECURITY)\b/.test(action.join(" "));
  });
}

const setOf = (text: string): ReadonlySet<string> => new Set(text.toUpperCase().match(/\S+/g));

/** Words before a parenthesis that call nothing. */
const noFunctions = setOf(`
  all and any array as between by case conflict distinct else except exists filter from group having
  in intersect is join lateral like limit materialized not offset on or over row select some then
  union using values when where with within
  bit char character decimal float numeric time timestamp timestamptz varchar vector
`);

const harmlessFunctions = setOf(`
  abs age array_agg array_append array_length array_position array_remove array_to_json
  array_to_string avg bool_and bool_or btrim cardinality cast ceil ceiling char_length
  clock_timestamp coalesce concat concat_ws count crypt cume_dist current_database current_schema
  current_setting date_bin date_part date_trunc decode dense_rank digest encode every exp extract
  first_value floor format gen_random_bytes gen_random_uuid gen_salt generate_series greatest
  initcap json_agg json_array_elements json_build_array json_build_object json_each json_object_agg
  jsonb_agg jsonb_array_elements jsonb_array_length jsonb_build_array jsonb_build_object jsonb_each
  jsonb_object_agg jsonb_object_keys jsonb_set jsonb_typeof lag last_value lead least left length ln
  log lower lpad ltrim make_date make_interval make_timestamptz max md5 min mod now nth_value ntile
  nullif overlay percent_rank percentile_cont percentile_disc pg_column_size pg_database_size
  pg_get_constraintdef pg_get_indexdef pg_relation_size pg_size_pretty pg_table_size
  pg_total_relation_size pg_typeof plainto_tsquery position power random rank regexp_match
  regexp_matches regexp_replace regexp_split_to_array regexp_split_to_table repeat replace reverse
  right round row_number row_to_json rpad rtrim sha256 sign similarity split_part sqrt
  statement_timestamp stddev string_agg string_to_array strpos substr substring sum to_char to_date
  to_json to_jsonb to_number to_regclass to_timestamp to_tsquery to_tsvector translate trim trunc
  ts_rank unnest upper uuid_generate_v4 variance version websearch_to_tsquery width_bucket
`);

/** A function of the app's own may delete everything, and nothing here shows what it does. */
function callsOnlyHarmlessFunctions(tokens: SqlToken[]): boolean {
  return tokens.every(({ value }, index) => value !== "(" || callsNoOther(tokens, index - 1));
}

/** Words before a parenthesis in the definition of a table or an index. */
const definitionWords = setOf("check default foreign identity key primary unique varying");
/** What a table's columns or an index's method follow. */
const beforeNames = setOf("exists on only references table using");
const functionsOfDefaults = setOf("nextval timezone auth.jwt auth.role auth.uid auth.user_id");

/** Defaults and checks are computed at once for the rows that are there. */
function definesWithHarmlessFunctions(tokens: SqlToken[]): boolean {
  return tokens.every(({ value }, index) => {
    const name = tokens[index - 1];
    if (value !== "(" || name?.type !== "word") return true;
    const schema = tokens[index - 2]?.value === "." ? tokens[index - 3] : undefined;
    const before = keywordOf(tokens[index - (schema ? 4 : 2)]) ?? "";
    return (
      beforeNames.has(before) ||
      (!name.quoted && definitionWords.has(name.value)) ||
      functionsOfDefaults.has(schema ? `${schema.value}.${name.value}` : name.value) ||
      callsNoOther(tokens, index - 1)
    );
  });
}

function callsNoOther(tokens: SqlToken[], nameIndex: number): boolean {
  const token = tokens[nameIndex];
  if (token?.type !== "word") return true;
  const isQualified = tokens[nameIndex - 1]?.value === ".";
  const before = keywordOf(tokens[nameIndex - (isQualified ? 3 : 1)]);
  // The columns of a table or of an alias.
  if (before === "INTO" || before === "AS") return true;
  const name = keywordOf(token) ?? "";
  if (!isQualified && noFunctions.has(name)) return true;
  const isBuiltIn = !isQualified || keywordOf(tokens[nameIndex - 2]) === "PG_CATALOG";
  return isBuiltIn && harmlessFunctions.has(name);
}
