/*
 * Turns the server's rows about parts of tables and views into objects that hold the SQL to create
 * them, and adds these to the shared `reading`. The relations and partitions must be in it before,
 * since rows of an unknown relation are skipped and a partition collects the ids of its parts.
 * Constraints come before indexes, because the index pass looks up the objects that stand for an
 * index by its address. Settings that need a statement of their own follow the main one in the
 * same `definition`.
 */
import type { Constraint, DefinedObject, Index, SchemaObject, Uniqueness } from "../model.ts";
import { idOf, qualifiedName, quoteIdentifier, roleName } from "../names.ts";
import type { Reading, Relation } from "./reading.ts";
import type { ConstraintRow, IndexRow, PolicyRow } from "./rows.ts";

/**
 * O is the state in which a new trigger or rule starts, so its empty text adds no statement.
 */
const states = { O: "", D: "DISABLE", R: "ENABLE REPLICA", A: "ENABLE ALWAYS" };
const commands = { "*": "ALL", r: "SELECT", a: "INSERT", w: "UPDATE", d: "DELETE" };

/** Reads what belongs to a table or view: constraints, indexes, triggers, rules, policies. */
export function readParts(reading: Reading): void {
  const { constraints, indexes, triggers, rules, policies, statistics } = reading.rows;
  const indexRows = new Map(indexes.map((row) => [row.oid, row]));
  // Primary keys, unique and exclusion constraints own their index. A foreign key can name one
  // too, that of the table it refers to, and without the filter it could take the place of the
  // real owner.
  const constraintsByIndex = new Map(
    constraints.filter(({ kind }) => "pux".includes(kind)).map((row) => [row.index, row]),
  );
  const eachOf = <Row extends { relation: number }>(
    rows: Row[],
    read: (row: Row, relation: Relation) => void,
  ) => {
    for (const row of rows) {
      const relation = reading.relations.get(row.relation);
      if (relation) read(row, relation);
    }
  };

  // A partition brings its own constraints and indexes, which the server then matches.
  const addPart = (relation: Relation, object: SchemaObject, ...addresses: string[]) => {
    reading.add(object, ...addresses);
    const partition = reading.objects.get(idOf({ kind: "partition", target: relation.target }));
    if (partition?.kind === "partition") partition.parts.push(idOf(object));
  };

  eachOf(constraints, (row, relation) => {
    // The server makes those of a partition itself.
    if (row.isInherited && row.kind === "f") return;
    const index = "pux".includes(row.kind) ? indexRows.get(row.index) : undefined;
    // A constraint with an index is registered under both addresses, so whatever refers to the
    // index finds the constraint.
    const addresses = [reading.address("constraint", row.oid)];
    if (index) addresses.push(reading.address("class", index.oid));
    const constraint = toConstraint(reading, row, relation, index);
    // A check that a table inherits has the same name on the parent, so the parent's id can be
    // built from it: `positive ON public.orders_2024` uses `positive ON public.orders`.
    for (const parent of row.isInherited ? relation.row.parents : []) {
      const target = `${quoteIdentifier(row.name)} ON ${reading.relations.get(parent)?.target}`;
      if (row.kind === "c") constraint.uses.set(idOf({ kind: "constraint", target }), true);
    }
    addPart(relation, constraint, ...addresses);
  });

  eachOf(indexes, (row, relation) => {
    // The index of a constraint was added with it and is created by it. An object of its own would
    // create it twice.
    const constraint = constraintsByIndex.get(row.oid);
    if (!constraint) addPart(relation, toIndex(row, relation), reading.address("class", row.oid));
    if (row.parent === null) return;
    const nameOf = (index: IndexRow | undefined) =>
      index && qualifiedName(relation.row.schema, index.name);
    // Gives the id of the index, or of the constraint that owns it.
    const idOfIndex = (oid: number) => reading.idsByAddress.get(reading.address("class", oid));
    const parent = nameOf(indexRows.get(row.parent));
    const target = nameOf(row);
    const [index, parentIndex] = [idOfIndex(row.oid), idOfIndex(row.parent)];
    if (!target || !parent || !index) return;
    // An index can be attached to its parent only when it exists and its table is a partition, so
    // the object uses both, and also the parent index where that is found.
    const uses = new Map([
      [index, true],
      [idOf({ kind: "partition", target: relation.target }), true],
    ]);
    if (parentIndex) uses.set(parentIndex, true);
    reading.add({ kind: "indexPartition", target, parent, uses });
  });

  // Triggers and rules differ only in their rows and keywords. A disabled trigger `audit` gets a
  // second statement, ALTER TABLE public.orders DISABLE TRIGGER audit. The final semicolon is cut
  // off, so that definitions look alike whether the server prints one or not.
  const switchable = (kind: "trigger" | "rule", catalog: "trigger" | "rewrite") =>
    eachOf(kind === "trigger" ? triggers : rules, (row, { target: table }) => {
      const name = quoteIdentifier(row.name);
      const state = states[row.state];
      const definition = [row.definition.replace(/;$/, "")];
      if (state) definition.push(`ALTER TABLE ${table} ${state} ${kind.toUpperCase()} ${name}`);
      reading.add(partOf(table, kind, name, definition), reading.address(catalog, row.oid));
    });
  switchable("trigger", "trigger");
  switchable("rule", "rewrite");

  eachOf(policies, (row, { target: table }) => {
    const name = quoteIdentifier(row.name);
    const definition = [policyDefinition(row, table)];
    reading.add(partOf(table, "policy", name, definition), reading.address("policy", row.oid));
  });

  eachOf(statistics, (row) => {
    // Statistics have a schema and a name of their own, unlike triggers and policies, whose target
    // needs the table.
    const target = qualifiedName(row.schema, row.name);
    const definition = [sortColumns(row.definition)];
    // A negative number stands for the server's default and needs no statement.
    if (row.target >= 0) definition.push(`ALTER STATISTICS ${target} SET STATISTICS ${row.target}`);
    const { owner } = row;
    reading.add(
      { kind: "statistics", target, uses: new Map(), owner, definition },
      reading.address("statistic_ext", row.oid),
    );
  });
}

/** The server prints the columns of statistics by their places, which differ between databases. */
function sortColumns(definition: string): string {
  // Matches a plain name, or a quoted one in which quotes are doubled. `ON b, a FROM` becomes `ON
  // a, b FROM`. A list with an expression in it doesn't match and stays as it is.
  const name = '(?:"(?:[^"]|"")+"|\\w+)';
  return definition.replace(
    new RegExp(`(?<= ON )${name}(?:, ${name})+(?= FROM )`),
    (list) => list.match(new RegExp(name, "g"))?.toSorted().join(", ") ?? list,
  );
}

function partOf(
  table: string,
  kind: "trigger" | "rule" | "policy",
  name: string,
  definition: string[],
): DefinedObject {
  // Names of triggers, rules and policies are unique only within their table, so the table is part
  // of the target.
  return { kind, target: `${name} ON ${table}`, uses: new Map(), definition };
}

function policyDefinition(row: PolicyRow, table: string): string {
  // An expression that is null gives `false`, which the filter drops together with its clause.
  // Without roles, the policy is for PUBLIC.
  return [
    `CREATE POLICY ${quoteIdentifier(row.name)} ON ${table}`,
    `AS ${row.isPermissive ? "PERMISSIVE" : "RESTRICTIVE"} FOR ${commands[row.command]}`,
    `TO ${row.roles.map(roleName).join(", ") || "PUBLIC"}`,
    row.using !== null && `USING (${row.using})`,
    row.check !== null && `WITH CHECK (${row.check})`,
  ]
    .filter(Boolean)
    .join(" ");
}

function toConstraint(
  reading: Reading,
  row: ConstraintRow,
  { row: relation, target: table }: Relation,
  index: IndexRow | undefined,
): Constraint {
  const name = quoteIdentifier(row.name);
  // Without ONLY, the server would also create the index on each partition. Those bring their own,
  // which are attached afterwards as `indexPartition`. A check has no index and passes to the
  // partitions as usual.
  const only = relation.kind === "p" && index ? "ONLY " : "";
  const definition = [`ALTER TABLE ${only}${table} ADD CONSTRAINT ${name} ${row.definition}`];
  const indexName = index && qualifiedName(relation.schema, index.name);
  // The storage options and marks name the index, so they come after the statement that creates
  // it.
  if (index && indexName) {
    if (index.options.length > 0)
      definition.push(`ALTER INDEX ${indexName} SET (${index.options.join(", ")})`);
    definition.push(...markIndex(index, table));
  }
  // An exclusion constraint has an index too, but compares with operators of its own. So it has no
  // `uniqueness` and never counts as plain.
  return {
    kind: "constraint",
    target: `${name} ON ${table}`,
    uses: new Map(),
    names: indexName ? [indexName] : [],
    definition,
    table,
    isValid: row.isValid,
    isInherited: row.isInherited,
    isPlain: index?.isPlain === true && row.kind !== "x",
    uniqueness: index && row.kind !== "x" ? uniquenessOf(index, table) : null,
    check: row.expression,
    foreignKey:
      row.kind === "f"
        ? {
            columns: reading.columnNames(row.relation, row.columns),
            endsWithPeriod: row.definition.includes(", PERIOD "),
            foreignTable: reading.nameOf(row.foreignRelation),
            foreignColumns: reading.columnNames(row.foreignRelation, row.foreignColumns),
          }
        : null,
  };
}

function toIndex(row: IndexRow, { row: relation, target: table }: Relation): Index {
  const target = qualifiedName(relation.schema, row.name);
  return {
    kind: "index",
    target,
    uses: new Map(),
    names: [target],
    definition: [row.definition, ...markIndex(row, table)],
    table,
    isPlain: row.isPlain,
    uniqueness: row.isUnique ? uniquenessOf(row, table) : null,
  };
}

function markIndex(row: IndexRow, table: string): string[] {
  const name = quoteIdentifier(row.name);
  // Both are settings of the table that name an index, so they must run once it exists. That is
  // why they are part of the index's definition and not of the table's.
  return [
    ...(row.isClustered ? [`ALTER TABLE ${table} CLUSTER ON ${name}`] : []),
    ...(row.isReplicaIdentity ? [`ALTER TABLE ${table} REPLICA IDENTITY USING INDEX ${name}`] : []),
  ];
}

function uniquenessOf({ keys, condition, definition }: IndexRow, table: string): Uniqueness {
  // Read from the printed definition, where the words follow the closing bracket of the columns.
  // With them, two rows with a null in the same key are duplicates. Without them, they are not.
  const comparesNulls = definition.includes(") NULLS NOT DISTINCT");
  return { table, keys: keys ?? [], comparesNulls, condition };
}
