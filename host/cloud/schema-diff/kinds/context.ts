import type { Catalog } from "../catalog/read-catalog.ts";
import type { SchemaObject } from "../model.ts";
import type { ProductionRows } from "../production-rows.ts";
import type { MigrationStatement } from "../statement.ts";

/** What the plan has decided about all objects. */
export interface Changes {
  old: Catalog;
  next: Catalog;
  production: ProductionRows;
  /** Old objects that are dropped, also if they are created again. */
  dropped: Set<string>;
  /** Columns whose values get another type. */
  converted: Set<string>;
  /** Columns and defaults that are created together with their table or column. */
  inlined: Set<string>;
}

export interface KindRules<T extends SchemaObject> {
  create(object: T, changes: Changes): MigrationStatement[];
  /** DROP when absent. */
  drop?(object: T, changes: Changes): MigrationStatement[];
  /** Returns null if it has to be created again. When absent, every difference means that. */
  alter?(old: T, next: T, changes: Changes): MigrationStatement[] | null;
}

/** Whether the table, or another object, is there before and after, and not dropped in between. */
export function isKept({ old, next, dropped }: Changes, id: string): boolean {
  return old.has(id) && next.has(id) && !dropped.has(id);
}
