/*
 * Builds the statements that create, drop and replace views and materialized views from one shared
 * rendering of their definition. Two changes are refused with an error: replacing a view whose
 * existing output columns would differ, and recreating a materialized view that another view still
 * reads. The second check returns nothing, so it has to be called before the recreation is
 * planned.
 */
import { canonicallyEqual, type Pair } from "../diff/list-diff.ts";
import { NotImplementedMigrationError } from "../errors.ts";
import type { MaterializedView, PostgresSchema, View } from "../model.ts";
import { localeOrder, qualifiedName, quoteIdentifier } from "../names.ts";
import { type MigrationStatement, statement } from "./statement.ts";

type AnyView = View | MaterializedView;

const keywords = { view: "VIEW", materializedView: "MATERIALIZED VIEW" };

export function createView(view: AnyView): MigrationStatement {
  return statement(`CREATE ${definition(view)}`);
}

export function dropView({ kind, name }: AnyView): MigrationStatement {
  return statement(`DROP ${keywords[kind]} ${qualifiedName(name)}`);
}

/** The server lets a view gain columns at its end, and nothing else. */
export function replaceView({ old, next }: Pair<View>): MigrationStatement {
  // Old columns a, b and new columns a, b, c pass, because the first two agree. New columns a
  // alone, or b, a, are refused, since length and order count as well.
  if (!canonicallyEqual(old.outputColumns, next.outputColumns.slice(0, old.outputColumns.length))) {
    throw new NotImplementedMigrationError(
      `changing the output columns of view ${qualifiedName(next.name)} is not supported`,
    );
  }
  return statement(`CREATE OR REPLACE ${definition(next)}`);
}

export function refuseRecreatingReadView(
  { name }: MaterializedView,
  desired: PostgresSchema,
): void {
  // Readers are searched in the desired schema, so a view that is going away does not block the
  // recreation.
  const reader = [...desired.views, ...desired.materializedViews].find(({ tableDependencies }) =>
    tableDependencies.some((source) => canonicallyEqual(source.name, name)),
  );
  if (!reader) return;
  throw new NotImplementedMigrationError(
    `recreating materialized view ${qualifiedName(name)} is not supported because it is referenced by ${keywords[reader.kind].toLowerCase()} ${qualifiedName(reader.name)}`,
  );
}

function definition(view: AnyView): string {
  // Sorting makes the text independent of the order in which the options are stored.
  const options = Object.entries(view.options)
    .map(([name, value]) => `${name}=${value}`)
    .toSorted(localeOrder)
    .join(", ");
  const tablespace = view.kind === "materializedView" ? view.tablespace : "";
  // Empty options and an empty tablespace leave falsy entries, which are filtered out before
  // joining. A plain view without options becomes just `VIEW`, its name and the query.
  const head = [
    `${keywords[view.kind]} ${qualifiedName(view.name)}`,
    options && `WITH (${options})`,
    tablespace && `TABLESPACE ${quoteIdentifier(tablespace)}`,
  ];
  return `${head.filter(Boolean).join(" ")} AS\n${view.viewDefinition}`;
}
