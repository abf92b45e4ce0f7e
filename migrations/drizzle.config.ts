import { join, resolve } from "node:path";
import { defineConfig } from "drizzle-kit";

/*
 * After a change of the schema: npx drizzle-kit generate --config migrations/drizzle.config.ts --name <what it does>
 * Read the SQL before it is committed: a column added with a reference lacks its delete rule.
 */
const { MORVINT_DEV_USER_DATA_DIR, VELKRIN_STUDIO_DEV_USER_DATA_DIR } = process.env;
const chosen = MORVINT_DEV_USER_DATA_DIR ?? VELKRIN_STUDIO_DEV_USER_DATA_DIR;
const userData = resolve(chosen?.trim() || "userData");

export default defineConfig({
  dialect: "sqlite",
  schema: "./host/core/database/schema",
  out: "./migrations",
  dbCredentials: { url: join(userData, "sqlite.db") },
});
