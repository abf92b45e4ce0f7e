import type { ColumnRef, Node, RangeVar } from "libpg-query";
import { parseSql, SqlParts } from "./parse-sql.ts";

/** What a statement does to the rows of a table, in a way that a later schema does not show. */
export interface DataChange {
  sql: string;
  /** Whose columns the expressions read, as SQL names it. */
  table: string;
  /**
   * Columns that get another type, with the expression of their values: texts and, between them, the
   * names of columns. It is null for a plain cast.
   */
  conversions: { column: string; using: string[] | null }[];
  /** Columns of the same table that get other values. */
  filled: string[];
  /** Columns that the values are taken from. */
  read: string[];
  /** It is not only about some example rows: it has no condition, or calculates its values. */
  isGeneral: boolean;
}

const nothing = { conversions: [], filled: [], read: [], isGeneral: true };

/** Rows that are added with their values are left out: they are data. */
export async function findDataChanges(sql: string): Promise<DataChange[]> {
  const [statement] = await parseSql(sql).catch(() => []);
  if (!statement) return [];
  const { tree } = statement;
  if ("AlterTableStmt" in tree) {
    const { relation, cmds = [] } = tree.AlterTableStmt;
    const conversions = await findConversions(sql, cmds);
    return conversions.length > 0
      ? [{ ...nothing, sql, table: nameOf(relation), conversions }]
      : [];
  }
  const parts = new SqlParts(tree);
  const updates = parts.all("UpdateStmt").map(({ relation, targetList = [], whereClause }) => {
    const targets = targetList.flatMap((node) => ("ResTarget" in node ? node.ResTarget : []));
    const read = targets.flatMap(({ val }) => (val ? columnsOf(val) : []));
    const isGeneral = read.length > 0 || !whereClause;
    return { relation, filled: targets.map(({ name = "" }) => name), read, isGeneral };
  });
  const inserts = parts.all("InsertStmt").flatMap(({ selectStmt }) => {
    const relation = selectStmt && new SqlParts(selectStmt).all("RangeVar")[0];
    return relation ? { relation, read: columnsOf(selectStmt) } : [];
  });
  return [...updates, ...inserts].map(({ relation, ...change }) => ({
    ...nothing,
    ...change,
    sql,
    table: nameOf(relation),
  }));
}

/** It says no more than the new type does. */
function isCastOf(column: string, expression: Node): boolean {
  let inner = expression;
  while ("TypeCast" in inner && inner.TypeCast.arg) inner = inner.TypeCast.arg;
  return "ColumnRef" in inner && lastNameOf(inner.ColumnRef) === column;
}

const quote = (name: string) => `"${name.replaceAll('"', '""')}"`;

const nameOf = ({ schemaname, relname = "" }: RangeVar = {}) =>
  [...(schemaname ? [schemaname] : []), relname].map(quote).join(".");

/** The last name is the column's; before it may stand that of its table. */
const lastNameOf = ({ fields = [] }: ColumnRef): string => {
  const last = fields.at(-1);
  return last && "String" in last ? (last.String.sval ?? "") : "";
};

const columnsOf = (tree: Node) => new SqlParts(tree).all("ColumnRef").map(lastNameOf);

async function findConversions(sql: string, commands: Node[]): Promise<DataChange["conversions"]> {
  const isConversion = (node: Node) =>
    "AlterTableCmd" in node && node.AlterTableCmd.subtype === "AT_AlterColumnType";
  if (!commands.some(isConversion)) return [];
  const { scan } = await import("libpg-query");
  const tokens = (await scan(sql)).tokens.filter(({ tokenName }) => !tokenName.endsWith("COMMENT"));

  // The tree does not say where an expression begins and ends. It is what follows the USING of its
  // command, and commas outside of brackets divide the commands.
  const texts: (typeof tokens)[] = [[]];
  let depth = 0;
  for (const token of tokens) {
    if (/^[([]$/.test(token.text)) depth++;
    if (/^[)\]]$/.test(token.text)) depth--;
    if (depth === 0 && token.text === ",") texts.push([]);
    else texts.at(-1)!.push(token);
  }
  const bytes = Buffer.from(sql);
  return commands.flatMap((command, index) => {
    if (!("AlterTableCmd" in command) || !isConversion(command)) return [];
    const { name: column = "", def } = command.AlterTableCmd;
    const expression = def && "ColumnDef" in def ? def.ColumnDef.raw_default : undefined;
    if (!expression || isCastOf(column, expression)) return { column, using: null };
    const words = texts[index] ?? [];
    const own = words.slice(words.findIndex(({ text }) => /^using$/i.test(text)) + 1);
    const references = new SqlParts(expression)
      .all("ColumnRef")
      .toSorted((a, b) => (a.location ?? 0) - (b.location ?? 0));
    const using: string[] = [];
    let start = own[0]?.start ?? 0;
    for (const reference of references) {
      const first = own.findIndex((token) => token.start === (reference.location ?? 0));
      const last = own[first + 2 * (reference.fields?.length ?? 1) - 2];
      using.push(bytes.toString("utf8", start, reference.location), lastNameOf(reference));
      start = last?.end ?? start;
    }
    return { column, using: [...using, bytes.toString("utf8", start, own.at(-1)?.end)] };
  });
}
