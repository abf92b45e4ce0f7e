import type {
  A_Expr,
  ColumnRef,
  CreateTableAsStmt,
  FuncCall,
  Node,
  RangeVar,
  ScanToken,
  UpdateStmt,
} from "libpg-query";
import { parseSql, SqlParts } from "./parse-sql.ts";

/** A table of a statement that does something to rows which a later schema does not show. */
export interface DataChange {
  sql: string;
  /** Whose columns the expressions read, as SQL names it. */
  table: string;
  /**
   * Columns that get another type, with the expression of their values: texts and, between them, the
   * names of columns. It is null for a plain cast.
   */
  conversions: { column: string; using: string[] | null }[];
  /** Columns of the same table that get other values; null if other rows decide on them. */
  filled: { column: string; using: string[] | null }[];
  /**
   * Columns of the table without which the statement can't run again: it takes values from them, or chooses
   * rows by them. "*" stands for all. There are none in a table that it only adds rows to.
   */
  read: string[];
  /** Columns by whose given values it chooses the rows that it updates. */
  keys: string[];
  /** Columns that it compares with given values in any way, also to decide what it sets. */
  compared: string[];
  /** Columns by whose given texts, such as a name, it chooses the rows that get given values. */
  named: string[];
  /** About more than some example rows: the statement has no condition, or calculates its values. */
  isGeneral: boolean;
  /** The table is a sequence, which goes on from this number. */
  counter: string | null;
  /** The sequence has given that number already. */
  isCounterUsed: boolean;
  /** The column of the table whose sequence that is, where the statement does not name the sequence. */
  countedColumn: string | null;
  /** New columns of the table. */
  added: string[];
}

const nothing = {
  conversions: [],
  filled: [],
  read: [],
  keys: [],
  compared: [],
  named: [],
  isGeneral: true,
  counter: null,
  isCounterUsed: false,
  countedColumn: null,
  added: [],
};

/** Returns definitions of the database's own functions and procedures, among them those with such names. */
export type FindFunctions = (names: string[]) => Promise<string[]>;

/**
 * Returns a change for each table that the statement mentions, first for those whose rows it changes. Rows that
 * are added with their values are left out: they are data.
 */
export async function findDataChanges(
  sql: string,
  findFunctions: FindFunctions,
): Promise<DataChange[]> {
  const [statement] = await parseSql(sql).catch(() => []);
  if (!statement || "CreateFunctionStmt" in statement.tree) return [];
  const { tree } = statement;
  if ("AlterTableStmt" in tree) {
    const { relation, cmds = [] } = tree.AlterTableStmt;
    const conversions = await findConversions(sql, cmds);
    const added = findAdded(cmds);
    const table = nameOf(relation);
    const read = conversions.flatMap(({ column, using }) =>
      (using ?? []).filter((part, index) => index % 2 === 1 && part !== column),
    );
    return [
      ...(conversions.length + added.length > 0
        ? [{ ...nothing, sql, table, conversions, added, read }]
        : []),
      ...findRestarts(cmds).map((change) => ({ ...nothing, sql, table, ...change })),
    ];
  }
  const own = "DoStmt" in tree ? await parseBlock(sql) : tree;
  const isCall = ["DoStmt", "SelectStmt", "CallStmt"].some((kind) => kind in tree);
  const called = isCall ? await readCalled(own, findFunctions) : [];
  const parts = new SqlParts({ List: { items: [own, ...called] } });
  const counters = findCounters(parts).map((change) => ({ ...nothing, ...change, sql }));
  const values = "UpdateStmt" in tree ? await findValues(sql, tree.UpdateStmt) : null;
  const merges = parts
    .all("MergeStmt")
    .flatMap(({ relation, joinCondition, mergeWhenClauses = [] }) =>
      mergeWhenClauses.flatMap((node): UpdateStmt[] => {
        const { commandType, targetList } = "MergeWhenClause" in node ? node.MergeWhenClause : {};
        if (commandType === "CMD_INSERT") return [{ relation }];
        return commandType === "CMD_UPDATE"
          ? [{ relation, targetList, whereClause: joinCondition }]
          : [];
      }),
    );
  const lists = parts
    .all("RangeSubselect")
    .flatMap(({ subquery, alias }) =>
      subquery && "SelectStmt" in subquery && subquery.SelectStmt.valuesLists
        ? (alias?.aliasname ?? [])
        : [],
    );
  const updates = [...parts.all("UpdateStmt"), ...merges].map(
    ({ relation, targetList = [], whereClause }) => {
      const targets = targetList.flatMap((node) => ("ResTarget" in node ? node.ResTarget : []));
      const isGeneral = !whereClause || targets.some(({ val }) => val && readsColumns(val));
      const filled = targets.map(({ name = "" }, index) => ({
        column: name,
        using: values?.[index] ?? null,
      }));
      return { table: nameOf(relation), filled, isGeneral, keys: findKeys(whereClause, lists) };
    },
  );
  // As for a setting that may not be there yet.
  for (const { relation, onConflictClause: conflict } of parts.all("InsertStmt")) {
    if (conflict?.action !== "ONCONFLICT_UPDATE") continue;
    const filled = (conflict.targetList ?? []).flatMap((node) =>
      "ResTarget" in node ? { column: node.ResTarget.name ?? "", using: null } : [],
    );
    const keys = (conflict.infer?.indexElems ?? []).flatMap((node) =>
      "IndexElem" in node ? (node.IndexElem.name ?? []) : [],
    );
    updates.push({ table: nameOf(relation), filled, isGeneral: false, keys });
  }
  const created = "CreateTableAsStmt" in tree ? tree.CreateTableAsStmt : undefined;
  const isFilled = created?.objtype === "OBJECT_TABLE" && !created.into?.skipData;
  const copies = [
    ...parts.all("InsertStmt").map(({ selectStmt }) => selectStmt),
    isFilled ? created.query : undefined,
  ].filter((query) => query !== undefined && takesRows(query, parts));
  // A new table that gets its rows in production needs the next number, too.
  const counts = parts.all("FuncCall").some(isSetval);
  if (updates.length + copies.length === 0 && !counts) return counters;

  const read = findReadColumns(parts);
  const repeatable = created ? await toInsert(sql, created) : sql;
  const names = new Set([...updates.map(({ table }) => table), ...read.keys()]);
  const rows = [...names].map((table) => ({
    ...nothing,
    sql: repeatable,
    table,
    filled: updates.filter((one) => one.table === table).flatMap(({ filled }) => filled),
    read: read.get(table) ?? [],
    keys: updates.filter((one) => one.table === table).flatMap(({ keys }) => keys),
    compared: values ? findCompared(parts) : [],
    named: values && "UpdateStmt" in tree ? findNamed(tree.UpdateStmt) : [],
    isGeneral: copies.length > 0 || updates.some(({ isGeneral }) => isGeneral),
  }));
  return [...rows, ...counters];
}

/** Returns the columns that a condition compares with given values, also of such lists, and not with other columns. */
function findKeys(condition: Node | undefined, lists: string[]): string[] {
  const comparisons = condition ? new SqlParts(condition).all("A_Expr") : [];
  return comparisons.flatMap(({ name, lexpr, rexpr }) => {
    const sides = [lexpr, rexpr].flatMap((side) => (side ? withoutCasts(side) : []));
    const columns = sides.flatMap((side) => {
      const { fields = [] } = "ColumnRef" in side ? side.ColumnRef : {};
      return fields.length === 0 || lists.includes(lastOf(fields.slice(0, -1)))
        ? []
        : lastOf(fields);
    });
    return /^(=|BETWEEN)$/.test(lastOf(name)) && columns.length === 1 ? columns : [];
  });
}

/** As in `CASE id WHEN 1 THEN 'First'` and `1 + id % 5`, by which examples often get their values. */
function findCompared(parts: SqlParts): string[] {
  const comparisons = parts
    .all("A_Expr")
    .filter(({ name }) => /^([<>=%]|<>|[<>]=|(NOT )?BETWEEN)$/.test(lastOf(name)))
    .map(({ lexpr, rexpr }) => [lexpr, rexpr]);
  const cases = parts.all("CaseExpr").map(({ arg }) => [arg]);
  return [...comparisons, ...cases].flatMap((sides) => {
    const items = sides.flatMap((side) => side ?? []);
    const names = new Set(new SqlParts({ List: { items } }).all("ColumnRef").map(lastNameOf));
    return names.size === 1 ? [...names] : [];
  });
}

/** Whoever calculates the values has a rule for all rows, also where it leaves out some by a text, as by "n/a". */
function findNamed({ targetList = [], whereClause }: UpdateStmt): string[] {
  const values = targetList.flatMap((node) =>
    "ResTarget" in node ? (node.ResTarget.val ?? []) : [],
  );
  if (values.flatMap(findResults).some(readsColumns)) return [];
  const parts = new SqlParts({ List: { items: [...values, whereClause ?? []].flat() } });
  const comparisons = parts.all("A_Expr").filter(isMatch);
  // As in `CASE name WHEN 'Ada' THEN`.
  const cases = parts.all("CaseExpr").flatMap(({ arg, args = [] }) => {
    const texts = args.flatMap((one) => ("CaseWhen" in one ? (one.CaseWhen.expr ?? []) : []));
    return arg ? texts.map((rexpr) => ({ lexpr: arg, rexpr })) : [];
  });
  return [...comparisons, ...cases].flatMap(({ lexpr, rexpr }) => {
    const sides = new SqlParts({ List: { items: [lexpr, rexpr].flatMap((side) => side ?? []) } });
    const isForText = sides.all("A_Const").some(({ sval }) => sval?.sval);
    return isForText ? sides.all("ColumnRef").map(lastNameOf) : [];
  });
}

/** Whether an expression looks for a text, as `name ILIKE 'ada%'` does, and not for all others. */
const isMatch = ({ kind, name }: A_Expr): boolean =>
  /^(=|~~?\*?|\^@)$/.test(lastOf(name)) && !/^AEXPR_(NULLIF|DISTINCT)$/.test(kind ?? "");

/** Returns what a value may be, without what decides on that. */
function findResults(value: Node): Node[] {
  if ("A_Expr" in value && isMatch(value.A_Expr)) return [];
  if (!("CaseExpr" in value)) return [value];
  const { args = [], defresult } = value.CaseExpr;
  const results = args.map((one) => ("CaseWhen" in one ? one.CaseWhen.result : undefined));
  return [...results, defresult].flatMap((one) => (one ? findResults(one) : []));
}

/** Listed values may be looked up in other tables, or have a name of their own in the statement. */
function takesRows(query: Node, statement: SqlParts): boolean {
  if ("SelectStmt" in query && query.SelectStmt.valuesLists) return false;
  const named = statement.all("CommonTableExpr").map(({ ctename }) => ctename);
  const isTable = ({ relname }: RangeVar) => !named.includes(relname);
  return new SqlParts(query).all("RangeVar").length > 0 && statement.all("RangeVar").some(isTable);
}

/** A migration creates such a table without its rows. */
async function toInsert(sql: string, { into }: CreateTableAsStmt): Promise<string> {
  const [, query] = divide(await readTokens(sql), /^as$/i);
  return `INSERT INTO ${nameOf(into?.rel)} ${Buffer.from(sql).toString("utf8", query?.[0]?.start)}`;
}

/** Returns the statements in the code of a DO block, or of a function in the same language. */
async function parseBlock(sql: string): Promise<Node> {
  const { parsePlPgSQL } = await import("libpg-query");
  const code = new SqlParts((await parsePlPgSQL(sql).catch(() => ({}))) as Node);
  const queries = code.texts("query").map((query) => parseSql(query).catch(() => []));
  const statements = (await Promise.all(queries)).flat();
  return { List: { items: statements.map(({ tree }) => tree) } };
}

/** Returns the statements in the functions that others call. */
async function readCalled(tree: Node, findFunctions: FindFunctions): Promise<Node[]> {
  const calls = new SqlParts(tree).all("FuncCall");
  if ("CallStmt" in tree && tree.CallStmt.funccall) calls.push(tree.CallStmt.funccall);
  const names = new Set(calls.map(({ funcname }) => lastOf(funcname)));
  if (names.size === 0) return [];
  const bodies = (await findFunctions([...names])).map(async (definition) => {
    const [statement] = await parseSql(definition).catch(() => []);
    if (!statement || !("CreateFunctionStmt" in statement.tree)) return [];
    const { funcname, options = [], sql_body: body } = statement.tree.CreateFunctionStmt;
    if (!names.has(lastOf(funcname))) return [];
    if (body) return body;
    const [language, text = ""] = ["language", "as"].map((name) => {
      const option = options.find((one) => "DefElem" in one && one.DefElem.defname === name);
      return option && new SqlParts(option).texts("sval")[0];
    });
    if (language?.toLowerCase() !== "sql") return parseBlock(definition);
    return (await parseSql(text).catch(() => [])).map((one) => one.tree);
  });
  return (await Promise.all(bodies)).flat();
}

/** Returns for each table which of its columns the expressions read. A name without a table may be of any. */
function findReadColumns(parts: SqlParts): Map<string, string[]> {
  const references = parts
    .all("ColumnRef")
    .map(({ fields = [] }) => fields.map((field) => ("String" in field ? field.String.sval : "*")));
  const joined = parts.all("JoinExpr").flatMap(({ usingClause = [] }) => usingClause);
  for (const name of joined) if ("String" in name) references.push([name.String.sval]);
  // What tells whether a row is there already.
  for (const { name = "" } of parts.all("IndexElem")) references.push([name]);
  const changed = (["UpdateStmt", "DeleteStmt", "MergeStmt"] as const).flatMap((kind) =>
    parts.all(kind).flatMap(({ relation }) => relation ?? []),
  );
  const upserted = parts
    .all("InsertStmt")
    .flatMap(({ relation, onConflictClause }) => (onConflictClause && relation) ?? []);
  const read = new Map<string, string[]>();
  for (const range of [...parts.all("RangeVar"), ...changed, ...upserted]) {
    const own = range.alias?.aliasname ?? range.relname;
    const columns = references.flatMap((names) => {
      const [column = "", table = own] = names.toReversed();
      // The name of the table alone is a whole row.
      return table !== own ? [] : column === own ? "*" : column;
    });
    const table = nameOf(range);
    read.set(table, [...new Set([...(read.get(table) ?? []), ...columns])]);
  }
  const filled = [
    ...parts.all("InsertStmt").map(({ relation }) => nameOf(relation)),
    ...parts.all("CreateTableAsStmt").map(({ into }) => nameOf(into?.rel)),
  ];
  for (const table of filled) read.set(table, read.get(table) ?? []);
  return read;
}

/** Sequences that get a given number. One that is calculated follows the rows. */
function findCounters(parts: SqlParts) {
  const restarted = parts.all("AlterSeqStmt").map(({ sequence, options = [] }) => {
    return { table: nameOf(sequence), value: options.find(isRestart), isCounterUsed: false };
  });
  const set = parts.all("FuncCall").flatMap((call) => {
    const { args: [name, value, isUsed] = [] } = call;
    const named = name && withoutCasts(name);
    const isOfColumn =
      named && "FuncCall" in named && lastOf(named.FuncCall.funcname) === "pg_get_serial_sequence";
    const [table, countedColumn = null] = (isOfColumn ? named.FuncCall.args! : [named]).map(
      (text) => (text && "A_Const" in text ? text.A_Const.sval?.sval : undefined),
    );
    const isCounterUsed = !(isUsed && "A_Const" in isUsed && !isUsed.A_Const.boolval?.boolval);
    return isSetval(call) && table && value && "A_Const" in value
      ? { table, countedColumn, value, isCounterUsed }
      : [];
  });
  return [...restarted, ...set].flatMap(({ value, ...change }) => {
    const counter = numberIn(value);
    return counter ? { ...change, counter } : [];
  });
}

const isSetval = ({ funcname }: FuncCall) => lastOf(funcname) === "setval";

/** Identity columns that go on from a given number. */
function findRestarts(commands: Node[]): { countedColumn: string; counter: string }[] {
  return commands.flatMap((command) => {
    const { subtype, name, def } = "AlterTableCmd" in command ? command.AlterTableCmd : {};
    if (subtype !== "AT_SetIdentity" || !name || !def || !("List" in def)) return [];
    const counter = numberIn(def.List.items?.find(isRestart));
    return counter ? { countedColumn: name, counter } : [];
  });
}

const findAdded = (commands: Node[]) =>
  commands.flatMap((command) => {
    const { subtype, def } = "AlterTableCmd" in command ? command.AlterTableCmd : {};
    return subtype === "AT_AddColumn" && def && "ColumnDef" in def
      ? (def.ColumnDef.colname ?? [])
      : [];
  });

const isRestart = (option: Node) => "DefElem" in option && option.DefElem.defname === "restart";
const numberIn = (value: Node | undefined) =>
  /"[if]val":"?(\d+)/.exec(JSON.stringify(value) ?? "")?.[1];

/** Whether a conversion only casts the column, and so says no more than the new type does. */
export function isCastOf(column: string, expression: Node): boolean {
  const inner = withoutCasts(expression);
  return "ColumnRef" in inner && lastNameOf(inner.ColumnRef) === column;
}

function withoutCasts(expression: Node): Node {
  const inner = "TypeCast" in expression ? expression.TypeCast.arg : undefined;
  return inner ? withoutCasts(inner) : expression;
}

const quote = (name: string) => `"${name.replaceAll('"', '""')}"`;

const nameOf = ({ schemaname, relname = "" }: RangeVar = {}) =>
  [...(schemaname ? [schemaname] : []), relname].map(quote).join(".");

/** The last name is the column's; before it may stand that of its table. */
const lastNameOf = ({ fields }: ColumnRef): string => lastOf(fields);

function lastOf(names: Node[] = []): string {
  const last = names.at(-1);
  return last && "String" in last ? (last.String.sval ?? "") : "";
}

const readsColumns = (tree: Node) => new SqlParts(tree).all("ColumnRef").length > 0;

/** The tree does not say where an expression begins and ends. So it is found among the words. */
async function readTokens(sql: string): Promise<ScanToken[]> {
  const { scan } = await import("libpg-query");
  return (await scan(sql)).tokens.filter(({ tokenName }) => !tokenName.endsWith("COMMENT"));
}

/** Divides a statement at such words outside of brackets. */
function divide(tokens: ScanToken[], at: RegExp): ScanToken[][] {
  const parts: ScanToken[][] = [[]];
  let depth = 0;
  for (const token of tokens) {
    if (/^[([]$/.test(token.text)) depth++;
    if (/^[)\]]$/.test(token.text)) depth--;
    if (depth === 0 && at.test(token.text)) parts.push([]);
    else parts.at(-1)!.push(token);
  }
  return parts;
}

/** Returns an expression as texts and, between them, the names of its columns. */
function partsOf(sql: string, tokens: ScanToken[], expression: Node): string[] {
  const bytes = Buffer.from(sql);
  const references = new SqlParts(expression)
    .all("ColumnRef")
    .toSorted((a, b) => (a.location ?? 0) - (b.location ?? 0));
  const parts: string[] = [];
  let start = tokens[0]?.start ?? 0;
  for (const reference of references) {
    const first = tokens.findIndex((token) => token.start === (reference.location ?? 0));
    const last = tokens[first + 2 * (reference.fields?.length ?? 1) - 2];
    parts.push(bytes.toString("utf8", start, reference.location), lastNameOf(reference));
    start = last?.end ?? start;
  }
  return [...parts, bytes.toString("utf8", start, tokens.at(-1)?.end)];
}

async function findConversions(sql: string, commands: Node[]): Promise<DataChange["conversions"]> {
  const isConversion = (node: Node) =>
    "AlterTableCmd" in node && node.AlterTableCmd.subtype === "AT_AlterColumnType";
  if (!commands.some(isConversion)) return [];
  const texts = divide(await readTokens(sql), /^,$/);
  return commands.flatMap((command, index) => {
    if (!("AlterTableCmd" in command) || !isConversion(command)) return [];
    const { name: column = "", def } = command.AlterTableCmd;
    const expression = def && "ColumnDef" in def ? def.ColumnDef.raw_default : undefined;
    if (!expression || isCastOf(column, expression)) return { column, using: null };
    const words = texts[index] ?? [];
    const own = words.slice(words.findIndex(({ text }) => /^using$/i.test(text)) + 1);
    return { column, using: partsOf(sql, own, expression) };
  });
}

/** Chance makes examples, such as numbers in stock. As a text, like in `md5(random()::text)`, it makes codes. */
const isByChance = (sql: string) =>
  /\brandom\s*\(\s*\)(?!\s*(?:::|as)\s*(?:text|varchar))/i.test(sql);

/** Returns what an update calculates from each row alone, or null if it needs others. */
async function findValues(sql: string, update: UpdateStmt): Promise<string[][] | null> {
  const { targetList = [], whereClause, fromClause, withClause } = update;
  const names = new Set(new SqlParts({ UpdateStmt: update }).names);
  const isPlain = !["SubLink", "MultiAssignRef", "SetToDefault", "indirection"].some((name) =>
    names.has(name),
  );
  if (!isPlain || fromClause || withClause || isByChance(sql)) return null;
  const [, assignments = [], condition = []] = divide(
    await readTokens(sql),
    /^(set|where|returning)$/i,
  );
  return divide(assignments, /^,$/).map((words, index) => {
    const target = targetList[index]!;
    const { name = "", val } = "ResTarget" in target ? target.ResTarget : {};
    const value = partsOf(sql, words.slice(2), val!);
    if (!whereClause) return value;
    const when = partsOf(sql, condition, whereClause);
    return join(["CASE WHEN "], when, [" THEN "], value, [" ELSE ", name, " END"]);
  });
}

/** Where two expressions meet, both have a text. */
function join(...expressions: string[][]): string[] {
  return expressions.reduce((all, next) => [
    ...all.slice(0, -1),
    `${all.at(-1)}${next[0]}`,
    ...next.slice(1),
  ]);
}
