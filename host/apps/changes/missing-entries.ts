// Whether an app's server still has what it had stored. People enter and change something there all the time; that whole
// entries are gone, its new code may have done.
import { readFileSync, statSync } from "node:fs";
import Sqlite from "better-sqlite3";

/** Compares two copies of a file. What neither SQLite nor JSON can read misses something where it is shorter. */
export function missesEntries(name: string, former: string, later: string): boolean {
  try {
    return name.endsWith(".json") ? missesValues(former, later) : missesRows(former, later);
  } catch {
    return statSync(later).size < statSync(former).size;
  }
}

const quote = (name: string) => `"${name.replaceAll('"', '""')}"`;

function missesRows(former: string, later: string): boolean {
  // One that is only read would leave its log there.
  const database = new Sqlite(later, { fileMustExist: true });
  try {
    database.prepare("ATTACH ? AS former").run(former);
    const tables = database
      .prepare<[], { name: string; columns: string; isSame: number }>(
        `SELECT name, (SELECT json_group_array(name) FROM pragma_table_info(tables.name, 'former')) AS columns,
          sql IS (SELECT sql FROM main.sqlite_master WHERE name = tables.name) AS isSame
        FROM pragma_table_list AS tables JOIN former.sqlite_master USING (name)
        WHERE schema = 'former' AND tables.type = 'table' AND name NOT GLOB 'sqlite_*'`,
      )
      .all();
    return tables.some(({ name, columns, isSame }) => {
      const [old, present] = [`former.${quote(name)}`, `main.${quote(name)}`];
      const same = (JSON.parse(columns) as string[])
        .map(quote)
        .map((one) => `a.${one} IS b.${one}`);
      // A table that was made anew may have as many examples as the former one had entries.
      const isWhole = `SELECT (SELECT count(*) FROM ${present}) >= (SELECT count(*) FROM ${old}) AND
        (${isSame} OR NOT EXISTS (SELECT 1 FROM ${old}) OR
        EXISTS (SELECT 1 FROM ${old} AS a CROSS JOIN ${present} AS b ON ${same.join(" AND ")}))`;
      try {
        return !database.prepare(isWhole).pluck().get();
      } catch {
        // The table or a column is gone.
        return true;
      }
    });
  } finally {
    database.close();
  }
}

/** By the names that lead there, how many entries a list has. Anything else only has a place. */
type Lengths = Map<string, number>;

function missesValues(former: string, later: string): boolean {
  const [before, after] = [former, later].map((copy) =>
    measure(JSON.parse(readFileSync(copy, "utf8"))),
  );
  return [...before!].some(([place, length]) => (after!.get(place) ?? -1) < length);
}

function measure(value: unknown, place = "", lengths: Lengths = new Map()): Lengths {
  const isList = Array.isArray(value);
  lengths.set(place, isList ? (lengths.get(place) ?? 0) + value.length : 0);
  if (value && typeof value === "object")
    for (const [name, one] of Object.entries(value))
      measure(one, isList ? `${place}/` : `${place}/${name}`, lengths);
  return lengths;
}
