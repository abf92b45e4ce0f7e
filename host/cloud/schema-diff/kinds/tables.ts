/*
 * Plans the statements for tables, partitions, constraints and indexes. A new table is written
 * with its inlined columns and then brought to its settings by the same comparison that alters an
 * existing one. Statements that the server would refuse because of existing rows carry a check
 * from production, which is left out where the table is new. Partitions and indexes have no alter,
 * so a difference in them means drop and create.
 */
import { isDeepStrictEqual } from "node:util";
import { NotImplementedMigrationError } from "../errors.ts";
import type { Column, Constraint, Index, IndexPartition, Partition, Table } from "../model.ts";
import { describeObject, idOf } from "../names.ts";
import { rowsInProduction } from "../production-rows.ts";
import { type MigrationStatement, risky, type RowCheck, safe } from "../statement.ts";
import { columnDefinition } from "./columns.ts";
import { type Changes, isKept, type KindRules } from "./context.ts";

type Storage = Pick<
  Table,
  "options" | "hasRowSecurity" | "forcesRowSecurity" | "replicaIdentity" | "isUnlogged"
>;

/**
 * What a plain CREATE TABLE leaves behind. Comparing with it yields only the settings that differ
 * from the server's defaults.
 */
const newTable: Storage = {
  options: [],
  hasRowSecurity: false,
  forcesRowSecurity: false,
  replicaIdentity: "DEFAULT",
  isUnlogged: false,
};

export const tableRules: KindRules<Table> = {
  create(table, changes) {
    if (table.inheritsFrom.length > 0) {
      throw new NotImplementedMigrationError(
        `${describeObject(table)} inherits from another table, which cannot be migrated. Make it a table of its own, or a partition.`,
      );
    }
    // Columns that are not inlined are skipped here and added by their own rules.
    const columns = table.columns
      .map((id) => changes.next.get(id))
      .filter(
        (object): object is Column =>
          object?.kind === "column" && changes.inlined.has(idOf(object)),
      )
      .map((column) => `\t${columnDefinition(column, changes)}`);
    const key = table.partitionKey === null ? "" : ` PARTITION BY ${table.partitionKey}`;
    const unlogged = table.isUnlogged ? "UNLOGGED " : "";
    // CREATE has already applied UNLOGGED, so the starting point takes it over. Otherwise
    // changeStorage would set it a second time.
    return [
      safe(`CREATE ${unlogged}TABLE ${table.target} (\n${columns.join(",\n")}\n)${key}`),
      ...changeStorage({ ...newTable, isUnlogged: table.isUnlogged }, table),
    ];
  },

  drop(table, changes) {
    const { production, next } = changes;
    const check = production.find(
      production.tableNow(table.target),
      "true",
      "''",
      (count) =>
        `${describeObject(table)} has to be created anew, because it is partitioned differently in development, and that would lose ${rowsInProduction(count)}. Give the new table another name, and copy the rows in your app.`,
    );
    // The check is attached only if the table also exists in development, where dropping is a mere
    // step of creating it anew. A table that is gone there is dropped with just its loss reported.
    return [
      risky(
        `DROP TABLE ${table.target}`,
        next.has(idOf(table)) ? check : undefined,
        production.lossOf(table),
      ),
    ];
  },

  alter(old, next) {
    // The server cannot change how an existing table is partitioned.
    if (old.partitionKey !== next.partitionKey) return null;
    if (old.inheritsFrom.join() !== next.inheritsFrom.join()) {
      throw new NotImplementedMigrationError(
        `${describeObject(next)} inherits from other tables in development than in production, which cannot be migrated.`,
      );
    }
    return changeStorage(old, next);
  },
};

function changeStorage(old: Storage, next: Table): MigrationStatement[] {
  // Options are compared by name, so fillfactor=70 to fillfactor=90 needs no RESET, just SET. The
  // equals sign keeps a name from matching a longer one that starts with it.
  const removed = old.options
    .map((option) => option.split("=")[0])
    .filter((name) => !next.options.some((option) => option.startsWith(`${name}=`)));
  const changesOptions = next.options.some((option) => !old.options.includes(option));
  const alter = (action: string) => `ALTER TABLE ${next.target} ${action}`;
  const forces = old.forcesRowSecurity !== next.forcesRowSecurity;
  // A replica identity of INDEX gets no statement, because the server wants the name of the index
  // with it, and Storage does not hold that.
  return [
    ...(old.isUnlogged === next.isUnlogged
      ? []
      : [risky(alter(next.isUnlogged ? "SET UNLOGGED" : "SET LOGGED"))]),
    ...(removed.length > 0 ? [safe(alter(`RESET (${removed.join(", ")})`))] : []),
    ...(changesOptions ? [safe(alter(`SET (${next.options.join(", ")})`))] : []),
    ...(old.hasRowSecurity === next.hasRowSecurity
      ? []
      : [risky(alter(`${next.hasRowSecurity ? "ENABLE" : "DISABLE"} ROW LEVEL SECURITY`))]),
    ...(forces
      ? [risky(alter(`${next.forcesRowSecurity ? "" : "NO "}FORCE ROW LEVEL SECURITY`))]
      : []),
    ...(old.replicaIdentity === next.replicaIdentity || next.replicaIdentity === "INDEX"
      ? []
      : [risky(alter(`REPLICA IDENTITY ${next.replicaIdentity}`))]),
  ];
}

export const partitionRules: KindRules<Partition> = {
  create: (partition, changes) => [
    {
      ...safe(
        `ALTER TABLE ${partition.parent} ATTACH PARTITION ${partition.target} ${partition.bound}`,
      ),
      check: requireNoOtherPlace(partition, changes),
    },
  ],
  // Detaching leaves the table and its rows in place, so a changed bound becomes DETACH and then
  // ATTACH without loss.
  drop: ({ target, parent }) => [risky(`ALTER TABLE ${parent} DETACH PARTITION ${target}`)],
};

/** The server moves no rows out of the default partition. */
function requireNoOtherPlace(
  { target, parent }: Partition,
  changes: Changes,
): RowCheck | undefined {
  const { next, production } = changes;
  const table = next.get(idOf({ kind: "table", target }));
  const byDefault = [...next.values()].find(
    (one) => one.kind === "partition" && one.parent === parent && one.bound === "DEFAULT",
  );
  // Only a default partition that stays attached can hold rows that belong to the new one, and
  // ATTACH PARTITION fails if it does.
  if (!byDefault || !isKept(changes, idOf(byDefault)) || table?.kind !== "table") return undefined;
  const name = describeObject(table);
  // Without a partition rule, the condition is false and finds no rows. The third argument
  // supplies the example for the message.
  return production.find(
    `${production.rowsAfter(byDefault.target)} AS row`,
    table.partitionRule ?? "false",
    "row",
    (count, example) =>
      `${name} is a new partition for ${rowsInProduction(count)} that the default partition has, for example ${example}. Move those rows to a table of their own there, migrate, and insert them again.`,
  );
}

export const indexPartitionRules: KindRules<IndexPartition> = {
  create: ({ target, parent }) => [safe(`ALTER INDEX ${parent} ATTACH PARTITION ${target}`)],
  // The attachment ends with one of the two indexes.
  drop: () => [],
};

export const constraintRules: KindRules<Constraint> = {
  create(constraint, changes) {
    const { table, isInherited, check, definition } = constraint;
    const partition = idOf({ kind: "partition", target: table });
    // The server adds the check to a kept partition when the parent gets it.
    if (isInherited && check !== null && isKept(changes, partition)) return [];
    const [add, ...others] = definition.map(safe);
    // The row check belongs to the first statement, which adds the constraint. The others follow
    // it unchanged.
    return add ? [{ ...add, check: rowCheck(constraint, changes) }, ...others] : [];
  },

  drop(constraint) {
    // The target reads as the constraint's name, then ON and its table, and DROP CONSTRAINT wants
    // only the name.
    const [name] = constraint.target.split(" ON ");
    return [risky(`ALTER TABLE ${constraint.table} DROP CONSTRAINT ${name}`)];
  },

  alter(old, next, changes) {
    if (isSameForeignKey(old, next)) return [];
    const valid = next.definition[0] ?? "";
    // The one change made in place is from NOT VALID to valid with otherwise the same text.
    // Anything else gives null, which alterObject takes as no change if the two are equal.
    if (old.isValid || !next.isValid || old.definition[0] !== `${valid} NOT VALID`) return null;
    const [name] = next.target.split(" ON ");
    const sql = `ALTER TABLE ${next.table} VALIDATE CONSTRAINT ${name}`;
    return [{ ...safe(sql), check: rowCheck(next, changes) }];
  },
};

/** Where tables or columns were renamed, the server has renamed them in a foreign key, too. */
function isSameForeignKey(old: Constraint, next: Constraint): boolean {
  // Takes the run of option words at the end, such as ON DELETE CASCADE, and an empty text if
  // there is none. Names in the text before may differ after a rename, so they are compared
  // through foreignKey instead.
  const optionsOf = ({ definition: [text = ""] }: Constraint) =>
    /(?: (?:MATCH|ON|NOT|DEFERRABLE|INITIALLY)\b[A-Z ]*)*$/.exec(text)?.[0];
  // A column list after SET NULL ends in a parenthesis, where the pattern finds no options, so
  // such keys are not treated as the same here.
  return (
    old.foreignKey !== null &&
    isDeepStrictEqual(old.foreignKey, next.foreignKey) &&
    old.isInherited === next.isInherited &&
    optionsOf(old) === optionsOf(next) &&
    // Here the options name columns.
    !/ SET (NULL|DEFAULT) \(/.test(`${old.definition[0]}${next.definition[0]}`)
  );
}

function rowCheck(constraint: Constraint, { old, production }: Changes) {
  const { table, foreignKey, check, uniqueness, isValid } = constraint;
  // A constraint that is NOT VALID does not look at existing rows, and a table that is new has
  // none.
  if (!isValid || !old.has(idOf({ kind: "table", target: table }))) return undefined;
  const name = describeObject(constraint);
  if (foreignKey) return production.orphans(table, foreignKey, name);
  if (check !== null) return production.violations(table, check, name);
  return uniqueness ? production.duplicates(uniqueness, name) : undefined;
}

export const indexRules: KindRules<Index> = {
  create(index, { old, production }) {
    const { uniqueness, definition } = index;
    // Only a unique index on a table that production already has can meet duplicates.
    const isChecked = uniqueness && old.has(idOf({ kind: "table", target: uniqueness.table }));
    const [create, ...others] = definition.map(safe);
    if (!create) return [];
    const check = isChecked ? production.duplicates(uniqueness, describeObject(index)) : undefined;
    return [{ ...create, check }, ...others];
  },
};
