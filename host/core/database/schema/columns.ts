import { sql } from "drizzle-orm";
import { integer } from "drizzle-orm/sqlite-core";

export const rowId = () => integer("id").primaryKey({ autoIncrement: true });

export const flag = (name: string) => integer(name, { mode: "boolean" });

/** Whole seconds in the database, a `Date` in the code. */
export const time = (name: string) => integer(name, { mode: "timestamp" });

const timeOfInsertion = (name: string) =>
  time(name)
    .notNull()
    .default(sql`(unixepoch())`);
export const createdAt = () => timeOfInsertion("created_at");
/** Whoever changes the row sets it; no trigger does. */
export const updatedAt = () => timeOfInsertion("updated_at");
