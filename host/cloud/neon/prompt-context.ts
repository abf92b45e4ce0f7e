// What the model is told about an app's Neon database.
import type { AppFrameworkType } from "#host/apps/framework.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import type { NeonBranch } from "../app-links.ts";
import { getNeonConnectionUri, listNeonBranches } from "./branches.ts";
import { getNeonClient } from "./client.ts";
import { failWith, queryNeon } from "./sql.ts";

/**
 * Yields a row for each table, view, enum, function and trigger of the public schema, in the
 * columns `name`, `columns` and `query` that `getNeonContext` joins. A table's `columns` might
 * read `id integer NOT NULL, email text, PRIMARY KEY (id)`: the columns in their order in the
 * table, then the constraints. `query` must be an empty string rather than NULL where there is no
 * definition, as String() would print "null" into the prompt. Functions that belong to an
 * extension are left out.
 */
const tablesQuery = `
SELECT quote_ident(c.relname) AS name, concat_ws(', ', string_agg(
  quote_ident(a.attname) || ' ' || format_type(a.atttypid, a.atttypmod) || CASE WHEN a.attnotnull THEN ' NOT NULL' ELSE '' END
    || CASE WHEN a.attidentity <> '' THEN ' IDENTITY' WHEN a.attgenerated <> '' THEN ' GENERATED'
      ELSE coalesce(' DEFAULT ' || pg_get_expr(d.adbin, d.adrelid), '') END,
  ', ' ORDER BY a.attnum), (
  SELECT string_agg(pg_get_constraintdef(oid), ', ' ORDER BY contype DESC, conname) FROM pg_constraint
  WHERE conrelid = c.oid AND contype IN ('p', 'u', 'f', 'c')
)) AS columns, CASE WHEN c.relkind IN ('v', 'm') THEN
  coalesce(' WITH (' || array_to_string(c.reloptions, ', ') || ')', '') || ' AS' || pg_get_viewdef(c.oid)
ELSE '' END AS query
FROM pg_class c JOIN pg_attribute a ON a.attrelid = c.oid
LEFT JOIN pg_attrdef d ON d.adrelid = c.oid AND d.adnum = a.attnum
WHERE c.relnamespace = 'public'::regnamespace AND c.relkind IN ('r', 'p', 'v', 'm', 'f')
  AND a.attnum > 0 AND NOT a.attisdropped
GROUP BY c.oid, c.relname, c.relkind, c.reloptions
UNION ALL SELECT 'enum ' || quote_ident(t.typname), string_agg(quote_literal(e.enumlabel), ', ' ORDER BY e.enumsortorder), ''
FROM pg_type t JOIN pg_enum e ON e.enumtypid = t.oid
WHERE t.typnamespace = 'public'::regnamespace GROUP BY t.typname
UNION ALL SELECT 'function ' || quote_ident(p.proname), pg_get_function_arguments(p.oid), E'\\n' || pg_get_functiondef(p.oid)
FROM pg_proc p WHERE p.pronamespace = 'public'::regnamespace AND p.prokind IN ('f', 'p') AND NOT EXISTS (
  SELECT FROM pg_depend WHERE classid = 'pg_proc'::regclass AND objid = p.oid AND deptype = 'e'
)
UNION ALL SELECT 'trigger ' || quote_ident(t.tgname), '', ' ' || pg_get_triggerdef(t.oid)
FROM pg_trigger t JOIN pg_class c ON c.oid = t.tgrelid
WHERE c.relnamespace = 'public'::regnamespace AND NOT t.tgisinternal
ORDER BY name`;
/** The model pays for the columns of a large database in each request, and reads them in the code. */
const maxColumnsLength = 12_000;

/**
 * The project, the branches and the tables are requested at the same time, and the first of them
 * to fail rejects the whole context.
 */
export async function getNeonContext(branch: NeonBranch): Promise<string> {
  // Returns before any client is created, so an end-to-end build needs neither an account nor a
  // database.
  if (isEndToEndBuild()) return "[[TEST_BUILD_NEON_CONTEXT]]";
  const [{ project }, branches, tables] = await Promise.all([
    getNeonClient().then((client) => client.getProject(branch.projectId)),
    listNeonBranches(branch.projectId),
    getNeonConnectionUri(branch).then((uri) => queryNeon(uri, [tablesQuery])),
  ]).catch(failWith("Failed to get Neon project info"));

  const described = tables.map(({ name, columns }) => `${String(name)} (${String(columns)})`);
  // Also a chat that did not write a view or a function may have to change it, and can't ask the database.
  const whole = described.map((text, at) => text + String(tables[at]?.query));
  const names = tables.map(({ name }) => String(name)).join(", ");
  // Ordered from the fullest text to the shortest, and the first that fits the limit is used. With
  // 15,000 characters including definitions and 9,000 without them, the model gets the columns but
  // no view or function bodies. If even the columns are too long, the bare names are used,
  // whatever their length. An empty database gives an empty text, which fits and turns into "None
  // yet."
  const texts = [whole.join("\n"), described.join("\n"), names];
  // The array given to JSON.stringify is a list of permitted keys, so other fields of a branch
  // stay out of the prompt.
  return `# Neon Project Info

## Project ID
${branch.projectId}

## Project Name
${project?.name}

## Branches
${JSON.stringify(branches, ["id", "name", "default"], 2)}

## Active Branch
${branch.branchId}

## Tables
${(texts.find((text) => text.length <= maxColumnsLength) ?? names) || "None yet."}
`;
}

const driverImport = "import { neon } from '@neondatabase/serverless';";
/**
 * Kept without `export`, since the framework templates put that word in front of it and the plain
 * one uses it as it stands.
 */
const queryFunction = "const sql = neon(process.env.DATABASE_URL!);";
const queryAdvice = "// Prefer tagged sql`...` queries or Drizzle over SQL built from strings.";

/**
 * A framework without an entry here gets `plainClientTemplate`. Both entries are for projects that
 * also ship browser code, hence their warnings about where the driver may be imported.
 */
const clientTemplates: Partial<Record<AppFrameworkType, string>> = {
  nextjs: `// Neon Database Client (server-side only)
// File: src/db/index.ts
${driverImport}

export ${queryFunction}

// Use it only in server-side code: API routes, server actions, server components.
// Never import @neondatabase/serverless in client-side React components.
${queryAdvice}`,
  "vite-nitro": `// Neon Database Client (server-side only)
// File: server/utils/db.ts
// In handlers, import it explicitly instead of relying on Nitro's automatic imports:
// import { sql } from '../../utils/db';
${driverImport}

export ${queryFunction}

// Use it only from server/: Nitro routes, middleware, utils.
// Never import @neondatabase/serverless from src/, whose bundle ships to the browser.
${queryAdvice}`,
};

/**
 * The backticks in the usage line are escaped so that they end up in the generated text instead of
 * closing this template.
 */
const plainClientTemplate = `// Neon Database Connection
${driverImport}

${queryFunction}

// Usage: const rows = await sql\`SELECT * FROM table_name\`;`;

/**
 * A null framework and one without a template both end at the `??`, so the caller always gets
 * usable text.
 */
export function neonDbClientTemplate(framework: AppFrameworkType | null): string {
  return (framework && clientTemplates[framework]) ?? plainClientTemplate;
}
