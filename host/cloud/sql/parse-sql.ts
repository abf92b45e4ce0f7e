import type { Node } from "libpg-query";
import { isRecord } from "#bridge/shared/json.ts";

/** One statement, without its semicolon, and the tree that PostgreSQL's own parser makes of it. */
export interface ParsedStatement {
  sql: string;
  tree: Node;
}

/** Comments alone are no statement. Throws PostgreSQL's message for a text that it refuses. */
export async function parseSql(text: string): Promise<ParsedStatement[]> {
  if (text === "") return [];
  const { parse } = await import("libpg-query");
  const { stmts = [] } = await parse(text);
  const bytes = Buffer.from(text);
  return stmts.flatMap(({ stmt: tree, stmt_location: start = 0, stmt_len: length }) => {
    const sql = bytes.toString("utf8", start, length && start + length).trim();
    return tree ? { sql, tree } : [];
  });
}

type KindOf<Tree> = Tree extends unknown ? keyof Tree : never;
type NodeOf<Kind extends KindOf<Node>> = Extract<Node, Record<Kind, unknown>>[Kind];

/** What stands in a tree at any depth, by name. */
export class SqlParts {
  readonly #parts = new Map<string, unknown[]>();

  constructor(tree: Node) {
    const rest: unknown[] = [tree];
    for (const value of rest) {
      if (Array.isArray(value)) for (const part of value) rest.push(part);
      if (!isRecord(value)) continue;
      for (const [name, part] of Object.entries(value)) {
        rest.push(part);
        const known = this.#parts.get(name);
        if (known) known.push(part);
        else this.#parts.set(name, [part]);
      }
    }
  }

  /** Nodes have names such as "FuncCall", and their members such as "intoClause". */
  get names(): string[] {
    return [...this.#parts.keys()];
  }

  texts(name: string): string[] {
    return (this.#parts.get(name) ?? []).filter((part) => typeof part === "string");
  }

  all<Kind extends KindOf<Node>>(kind: Kind): NodeOf<Kind>[] {
    return (this.#parts.get(kind) ?? []) as NodeOf<Kind>[];
  }
}
