/*
 * Turns the rows of tables, columns, sequences and views into schema objects and adds them to the
 * shared Reading. Each selected relation goes down one path: a sequence, a view, or a table
 * followed by its columns, and a column may bring a default or an identity sequence with it.
 * Objects refer to each other by id in `uses`, where true means that the dependent is deleted
 * along with what it uses. Most are added with their catalog address, and toCatalog must run
 * `connect` after this, because that is how the remaining dependencies find them. Objects added
 * without an address have to state all their uses here.
 */
import type { Identity, Sequence } from "../model.ts";
import { columnId, idOf, quoteIdentifier, quoteLiteral } from "../names.ts";
import type { Reading, Relation } from "./reading.ts";
import type { ColumnRow, SequenceRow } from "./rows.ts";

/**
 * `as const` keeps the words as literal types, so a lookup gives one of four words and not just a
 * string.
 */
const replicaIdentities = { d: "DEFAULT", n: "NOTHING", f: "FULL", i: "INDEX" } as const;
const storages = { p: "PLAIN", e: "EXTERNAL", m: "MAIN", x: "EXTENDED" };
/**
 * A column without a method of its own has an empty code, which is not in this table: `readColumn`
 * turns it into DEFAULT before looking here.
 */
const compressions = { p: "pglz", l: "lz4" };

/**
 * Both lookups are built from the sequences of all schemas, while the loop visits selected
 * relations only.
 */
export function readRelations(reading: Reading): void {
  const sequences = new Map(reading.rows.sequences.map((row) => [row.relation, row]));
  // The key joins the table's oid and the column's number: the identity sequence of column 1 in
  // table 16390 is found under "16390 1". A sequence without an owner has null for `isIdentity`
  // and drops out.
  const identities = new Map(
    reading.rows.sequences
      .filter(({ isIdentity }) => isIdentity)
      .map((row) => [`${row.ownerTable} ${row.ownerColumn}`, row]),
  );
  for (const relation of reading.relations.values()) {
    const { kind, oid } = relation.row;
    const sequence = sequences.get(oid);
    if (sequence) {
      // The sequence of an identity column is passed over because `readColumn` adds it, under the
      // same address. Adding it here too would give one address two objects.
      if (!sequence.isIdentity) readSequence(reading, relation, sequence);
    } else if (kind === "v" || kind === "m") {
      // Columns of a view do not become objects: `readView` keeps them in the view itself.
      readView(reading, relation);
    } else {
      readTable(reading, relation);
      for (const column of relation.columns)
        readColumn(reading, relation, column, identities.get(`${oid} ${column.position}`));
    }
  }
}

/**
 * A partition gives two objects with the same target: the table, and its attachment to the parent.
 * A table that inherits in the ordinary way gives one, with its parents in `inheritsFrom`.
 */
function readTable(reading: Reading, { row, target, columns }: Relation): void {
  // A parent in a schema that is not selected is represented by its oid, such as "16390", so the
  // list keeps its length and order.
  const parents = row.parents.map((oid) => reading.relations.get(oid)?.target ?? String(oid));
  const isPartition = row.bound !== null;
  // `uses` starts empty and is filled by `connect`. The options are sorted so that the order in
  // which they were set makes no difference.
  reading.add(
    {
      kind: "table",
      target,
      uses: new Map(),
      names: [target],
      owner: row.owner,
      grants: row.grants,
      isUnlogged: row.isUnlogged,
      options: row.options.toSorted(),
      hasRowSecurity: row.hasRowSecurity,
      forcesRowSecurity: row.forcesRowSecurity,
      replicaIdentity: replicaIdentities[row.replicaIdentity],
      partitionKey: row.partitionKey,
      partitionRule: row.partitionRule,
      inheritsFrom: isPartition ? [] : parents,
      columns: columns.map(({ name }) => columnId(target, name)),
    },
    reading.address("class", row.oid),
  );
  // A partition has exactly one parent, so the first is enough.
  const [parent] = parents;
  if (!isPartition || !parent) return;
  const table = idOf({ kind: "table", target });
  // The attachment goes when its own table goes, but is not marked as going with the parent.
  const uses = new Map([
    [idOf({ kind: "table", target: parent }), false],
    [table, true],
  ]);
  const bound = row.bound ?? "";
  // There is no address here, since the table already has it. `connect` therefore never adds to
  // this object, and passes over dependencies between two tables.
  reading.add({ kind: "partition", target, uses, parent, bound, parts: [] });
}

/** A default may have been dropped since, or may be another one for new rows. */
function readValueBefore({ valueBefore, expression, type }: ColumnRow): string | null {
  // Null is the usual case: the server stores such a value only for a column that was added to an
  // existing table with a default.
  if (valueBefore === null) return null;
  // Accepts one constant, with or without parentheses and a cast: `'it''s'::text` gives the quoted
  // text in the first group, `(1.5)::numeric` the number in the second. A missing default is read
  // as an empty text only to get past the check below; it still counts as different from the
  // stored value.
  const constant = /^\(?(?:'((?:[^']|'')*)'|(-?[\d.]+|true|false))\)?(::.*)?$/s.exec(
    expression ?? "''",
  );
  // One that is calculated, such as the time, is meant for each row.
  if (!constant) return null;
  // The server prints a stored boolean as `t`, but writes `true` in an expression.
  const words: Record<string, string> = { t: "true", f: "false" };
  const value = constant[1]?.replaceAll("''", "'") ?? constant[2] ?? "";
  // Numbers may be written differently and still be equal: a default of `1.0` matches a stored
  // `1`. For other texts `Number` gives NaN, which equals nothing, so the comparison of the texts
  // decides.
  const isSame =
    expression !== null &&
    (value === (words[valueBefore] ?? valueBefore) || Number(value) === Number(valueBefore));
  // With a default of 5 and a stored 3, older rows show 3, so that is returned, cast to the type
  // of the column. With 3 in both places the default says enough and the result is null.
  return isSame ? null : `${quoteLiteral(valueBefore)}::${type}`;
}

/**
 * Adds the column, then its identity sequence if it has one, then its default if that is an
 * ordinary one. The last two go with the column.
 */
function readColumn(
  reading: Reading,
  { row: { oid, parents, partitionKey }, target: table }: Relation,
  row: ColumnRow,
  identity: SequenceRow | undefined,
): void {
  const target = `${table}.${quoteIdentifier(row.name)}`;
  // The catalogs name a column by the oid of its table and its number. Its comment and its
  // dependencies are found by this address.
  const address = reading.address("class", oid, row.position);
  const uses = new Map([[idOf({ kind: "table", target: table }), true]]);
  // An inherited column goes with the column of the same name in the parent. Parents outside the
  // selected schemas have no objects, so they are left out.
  for (const parent of row.isInherited ? parents : []) {
    const parentTable = reading.relations.get(parent)?.target;
    if (parentTable) uses.set(columnId(parentTable, row.name), true);
  }
  // Undefined when there is no identity, or when its sequence is in a schema that is not selected.
  // The column then gets a null identity and no extra name.
  const sequence = identity && reading.relations.get(identity.relation)?.target;
  // The server keeps defaults and generation expressions in the same catalog; only `generation`
  // tells them apart. A generated column also takes the address of its expression, so what the
  // expression uses becomes a dependency of the column.
  const generated = row.generation ? row.expression : null;
  reading.add(
    {
      kind: "column",
      target,
      uses,
      names: sequence ? [sequence] : [],
      grants: row.grants ?? [],
      table,
      name: row.name,
      position: row.position,
      type: row.type,
      collation: row.collation,
      isRequired: row.isRequired,
      identity: identity && sequence ? toIdentity(row, identity, sequence) : null,
      valueBefore: readValueBefore(row),
      generated,
      isVirtual: row.generation === "v",
      isInherited: row.isInherited,
      isPartitionKey: isInKey(partitionKey, row.name),
      settings: {
        storage: storages[row.storage],
        usualStorage: storages[row.usualStorage],
        compression: row.compression ? compressions[row.compression] : "DEFAULT",
        statistics: row.statistics,
        options: row.options.toSorted(),
      },
    },
    address,
    ...(generated !== null && row.defaultOid ? [reading.address("attrdef", row.defaultOid)] : []),
  );
  const counter = identity && reading.relations.get(identity.relation);
  if (counter) {
    const {
      target: name,
      row: { grants },
    } = counter;
    // This takes the address of the sequence that `readRelations` passed over, so dependencies on
    // it lead here.
    reading.add(
      {
        kind: "identitySequence",
        target: name,
        uses: new Map([[columnId(table, row.name), true]]),
        grants,
      },
      reading.address("class", identity.relation),
    );
  }
  // Generation expressions are part of the column already and must not appear again as defaults.
  if (row.expression === null || row.generation || !row.defaultOid) return;
  // The default has its own address, so a function or sequence in its expression is needed by the
  // default and not by the column.
  reading.add(
    {
      kind: "default",
      target,
      uses: new Map([[columnId(table, row.name), true]]),
      table,
      name: row.name,
      expression: row.expression,
    },
    reading.address("attrdef", row.defaultOid),
  );
}

/** The key is printed as `RANGE (day, lower(name))`. */
function isInKey(partitionKey: string | null, column: string): boolean {
  // `RANGE (day, lower(name))` gives RANGE, day, lower and name. A quoted name is taken whole with
  // its quotes, spaces included, which is why the column is also compared in its quoted form.
  // Without a key the list is empty.
  const names: string[] = partitionKey?.match(/"(?:[^"]|"")+"|[^\s(),"]+/g) ?? [];
  return names.includes(column) || names.includes(quoteIdentifier(column));
}

/**
 * The increment is in the options as text and also by itself as a BigInt, because a bigint may be
 * too large for an exact number.
 */
function toIdentity(column: ColumnRow, row: SequenceRow, sequenceName: string): Identity {
  return {
    generation: column.identity === "a" ? "ALWAYS" : "BY DEFAULT",
    sequenceName,
    options: optionsOf(row),
    increment: BigInt(row.increment),
  };
}

/**
 * Every setting is written out, even one that has its usual value, and in a fixed order, so equal
 * sequences give equal lists. The type is missing because an identity sequence has that of its
 * column; `readSequence` puts it in front for the others.
 */
function optionsOf({ start, increment, min, max, cache, isCycle }: SequenceRow): string[] {
  return [
    `INCREMENT BY ${increment}`,
    `MINVALUE ${min}`,
    `MAXVALUE ${max}`,
    `START WITH ${start}`,
    `CACHE ${cache}`,
    isCycle ? "CYCLE" : "NO CYCLE",
  ];
}

/**
 * Adds the sequence, and its owner as a second object when the owning column is among the selected
 * relations. `isOwned` is true in either case.
 */
function readSequence(reading: Reading, { row, target }: Relation, sequence: SequenceRow): void {
  const object: Sequence = {
    kind: "sequence",
    target,
    uses: new Map(),
    names: [target],
    owner: row.owner,
    grants: row.grants,
    options: [`AS ${sequence.type}`, ...optionsOf(sequence)],
    increment: BigInt(sequence.increment),
    isUnlogged: row.isUnlogged,
    isOwned: sequence.ownerTable !== null,
  };
  reading.add(object, reading.address("class", row.oid));

  const owner = sequence.ownerTable && reading.relations.get(sequence.ownerTable);
  // The number must be compared, not used as an index: after column 2 was dropped, the columns
  // left have the numbers 1 and 3.
  const column = owner && owner.columns.find(({ position }) => position === sequence.ownerColumn);
  if (!column) return;
  // Ownership is kept apart, so the sequence itself needs neither the table nor the column;
  // `connect` skips that dependency for the same reason. The uses are complete here because there
  // is no address through which others could be added.
  reading.add({
    kind: "sequenceOwner",
    target,
    uses: new Map([
      [idOf(object), true],
      [columnId(owner.target, column.name), true],
      [idOf({ kind: "table", target: owner.target }), true],
    ]),
    table: owner.target,
    column: column.name,
  });
}

function readView(reading: Reading, { row, target, columns }: Relation): void {
  // The server ends the query with a semicolon. It has to go, because `WITH NO DATA` may follow.
  const query = (row.query ?? "").trimEnd().replace(/;$/, "");
  // Sorted options give the same text whatever order they were set in: `security_barrier=true` and
  // `check_option=local` become ` WITH (check_option=local, security_barrier=true)`.
  const options = row.options.length > 0 ? ` WITH (${row.options.toSorted().join(", ")})` : "";
  const common = {
    target,
    uses: new Map<string, boolean>(),
    names: [target],
    owner: row.owner,
    grants: row.grants,
    comments: Object.fromEntries(
      columns.flatMap(({ name, position }) => {
        // `reading.add` looks up the comment of the first address only, which is the view's own,
        // and merges it with these. Comments on the columns have to be collected here.
        const comment = reading.comment(reading.address("class", row.oid, position));
        return comment ? [[columnId(target, name), comment]] : [];
      }),
    ),
  };
  // One address is enough: for a column such as "… 3" `connect` finds nothing and falls back to "…
  // 0", the view. What the query reads is recorded under the view's internal rule, from which
  // `connect` also gets to the view.
  const address = reading.address("class", row.oid);
  if (row.kind === "v") {
    // This definition starts at VIEW, without a CREATE, while that of a materialized view is a
    // list with one whole statement.
    reading.add(
      {
        ...common,
        kind: "view",
        definition: `VIEW ${target}${options} AS\n${query}`,
        columns: columns.map(({ name, type }) => ({ name, type })),
      },
      address,
    );
    return;
  }
  // A materialized view that was never filled, or was emptied, is described as such, so its
  // definition differs from that of a filled one.
  const filling = row.isPopulated ? "" : "\nWITH NO DATA";
  const definition = [`CREATE MATERIALIZED VIEW ${target}${options} AS\n${query}${filling}`];
  reading.add({ ...common, kind: "materializedView", definition }, address);
}
