/*
 * Plans the statements for enums, composite types, domains, routines, extensions and objects of
 * other kinds. Where a type can be altered in place, the rules compare the old and next parts and
 * keep what is common, and null asks for creating it again. Changes that touch stored values look
 * up the columns through columnsThatKeep, so that production can check them or report effects.
 * Objects of other kinds stop the migration if only one side has them.
 */
import { NotImplementedMigrationError } from "../errors.ts";
import type {
  Column,
  CompositeType,
  Domain,
  EnumType,
  Extension,
  OtherObject,
  Routine,
} from "../model.ts";
import { idOf, quoteIdentifier, quoteLiteral } from "../names.ts";
import { type EffectQuery, type MigrationStatement, risky, safe } from "../statement.ts";
import type { Changes, KindRules } from "./context.ts";

export const enumRules: KindRules<EnumType> = {
  create: ({ target, labels }) => [
    safe(`CREATE TYPE ${target} AS ENUM (${labels.map(quoteLiteral).join(", ")})`),
  ],
  alter(old, next, changes) {
    const renamed = renamedLabels(old, next);
    const columns = columnsThatKeep(old, changes);
    const before = old.labels.map((label) => renamed.get(label) ?? label);
    const kept = next.labels.filter((label) => before.includes(label));
    // The old labels, under their new names, must all remain in the same order. From a, b, c to a,
    // x, b, c is possible, but a, c, b or a missing label gives null, as the server can neither
    // move nor remove one.
    if (kept.join("\n") !== before.join("\n")) return null;
    const renames = [...renamed].map(([from, to]) => ({
      ...safe(
        `ALTER TYPE ${next.target} RENAME VALUE ${quoteLiteral(from)} TO ${quoteLiteral(to)}`,
      ),
      // The value may also have been added to a type that was created anew.
      effect: changes.production.relabelling(columns, from, to),
    }));
    // Additions come before renames, which is why addLabels refers to neighbours by their old
    // names.
    return [...addLabels(next, before, old.labels), ...renames];
  },
};

/**
 * Labels are never removed, so the oldest are those that there were, perhaps by other names. But a type
 * that was created anew may have others in their places: an editor must not become an admin.
 */
function renamedLabels(old: EnumType, next: EnumType): Map<string, string> {
  // Ages count from the oldest label, so with two old labels, those of age 1 and 2 are taken, in
  // the order of the type.
  const oldest = next.labels.filter(
    (_, position) => next.labelAges[position]! <= old.labels.length,
  );
  if (oldest.length < old.labels.length) return new Map();
  return new Map(
    old.labels.flatMap((label, position) => {
      const now = oldest[position] ?? label;
      const isRenamed = next.changedLabels.includes(now) && !old.labels.includes(now);
      // Old draft, live and next draft, public pair up by position. If changedLabels has public,
      // live becomes public. A label that still exists, or whose partner is an old name, is not
      // renamed.
      return isRenamed && !next.labels.includes(label) ? [[label, now]] : [];
    }),
  );
}

/** From the last label to the first, so that the label after BEFORE always exists. */
function addLabels(next: EnumType, before: string[], oldLabels: string[]): MigrationStatement[] {
  // A label that was not there before has index -1 and keeps its name.
  const nameNow = (label: string) => oldLabels[before.indexOf(label)] ?? label;
  return next.labels
    .flatMap((label, position) => {
      if (before.includes(label)) return [];
      const following = next.labels[position + 1];
      const place = following === undefined ? "" : ` BEFORE ${quoteLiteral(nameNow(following))}`;
      const sql = `ALTER TYPE ${next.target} ADD VALUE IF NOT EXISTS ${quoteLiteral(label)}${place}`;
      // The server does not let a transaction use an enum value that it has just added, so the
      // addition is committed ahead of the rest. For a, d to a, b, c, d, the reversed order adds c
      // before d, then b before c.
      return { ...safe(sql), isCommittedFirst: true };
    })
    .toReversed();
}

export const compositeRules: KindRules<CompositeType> = {
  create({ target, attributes }) {
    const list = attributes.map(({ name, type }) => `${quoteIdentifier(name)} ${type}`);
    return [safe(`CREATE TYPE ${target} AS (${list.join(", ")})`)];
  },
  alter(old, next, changes) {
    const { production } = changes;
    // A generated one may only use the type in its expression.
    const columns = columnsThatKeep(old, changes).filter(
      (column) => isSingle(column) && column.generated === null,
    );
    const key = ({ name, type }: { name: string; type: string }) =>
      `${quoteIdentifier(name)} ${type}`;
    const [before, after] = [old.attributes.map(key), next.attributes.map(key)];
    const kept = before.filter((attribute) => after.includes(attribute));
    // New attributes can only go to the end. From a, b, c to a, c, d drops b and adds d, but a, d,
    // c gives null, because d would stand between kept ones.
    if (after.slice(0, kept.length).join() !== kept.join()) return null;
    const dropped = old.attributes.filter((attribute) => !after.includes(key(attribute)));
    const alter = (action: string, effect?: EffectQuery) =>
      risky(`ALTER TYPE ${next.target} ${action}`, undefined, effect);
    // Dropping goes first: an attribute with another type counts as dropped and added, and its
    // name must be free by then.
    return [
      ...dropped.map(({ name }) =>
        alter(`DROP ATTRIBUTE ${quoteIdentifier(name)}`, production.lossWithin(old, name, columns)),
      ),
      ...after.slice(kept.length).map((attribute) => alter(`ADD ATTRIBUTE ${attribute}`)),
    ];
  },
};

export const domainRules: KindRules<Domain> = {
  create(domain) {
    const clauses = [
      `CREATE DOMAIN ${domain.target} AS ${domain.baseType}`,
      domain.default !== null && `DEFAULT ${domain.default}`,
      domain.isRequired && "NOT NULL",
      ...checksOf(domain),
    ];
    return [safe(clauses.filter(Boolean).join(" "))];
  },
  alter(old, next, changes) {
    if (old.baseType !== next.baseType) return null;
    const columns = columnsThatKeep(old, changes).filter(isSingle);
    const alter = (action: string, newRules: Partial<Domain> = {}) => {
      // The rules start out empty and take only what this statement introduces, so its check does
      // not blame it for another one. Dropping a constraint or default thus looks for no misfits.
      const rules = { ...next, isRequired: false, checks: {}, ...newRules };
      const check = changes.production.misfits(rules, columns);
      return { ...safe(`ALTER DOMAIN ${next.target} ${action}`), check };
    };
    const [before, after] = [checksOf(old), checksOf(next)];
    const { isRequired } = next;
    // A check whose text changed is dropped and added under the same name, so the drops must stay
    // first. Positions in before and after match the order of the checks in each domain.
    const statements = [
      ...Object.keys(old.checks)
        .filter((name, position) => !after.includes(before[position] ?? name))
        .map((name) => alter(`DROP CONSTRAINT ${quoteIdentifier(name)}`)),
      old.default !== next.default &&
        alter(next.default === null ? "DROP DEFAULT" : `SET DEFAULT ${next.default}`),
      old.isRequired !== isRequired &&
        alter(`${isRequired ? "SET" : "DROP"} NOT NULL`, { isRequired }),
      ...Object.entries(next.checks).flatMap(([name, check], position) => {
        const text = after[position] ?? "";
        return before.includes(text) ? [] : alter(`ADD ${text}`, { checks: { [name]: check } });
      }),
    ];
    return statements.filter((statement) => statement !== false);
  },
};

function columnsThatKeep(
  type: Domain | CompositeType | EnumType,
  { old, dropped, converted }: Changes,
): Column[] {
  return [...old].flatMap(([id, object]) => {
    if (object.kind !== "column" || dropped.has(id) || converted.has(id)) return [];
    const hasType = object.uses.has(idOf(type));
    // Inherited columns are left out, since a query on the parent table reads the rows of its
    // partitions too.
    return hasType && !object.isInherited ? [object] : [];
  });
}

const isSingle = ({ type }: Column) => !type.endsWith("[]");

function checksOf({ checks }: Domain): string[] {
  return Object.entries(checks).map(
    ([name, definition]) => `CONSTRAINT ${quoteIdentifier(name)} ${definition}`,
  );
}

export const routineRules: KindRules<Routine> = {
  create: (routine) => [writeRoutine(routine)],
  alter(old, next) {
    // The server cannot replace a function by a procedure, and under other argument types it would
    // create a second routine beside the first.
    if (old.signature !== next.signature || old.kind !== next.kind) return null;
    return old.definition === next.definition && !old.isOutdated ? [] : [writeRoutine(next)];
  },
};

/** The server prints it as CREATE OR REPLACE. */
function writeRoutine({ definition, language, kind }: Routine): MigrationStatement {
  // Only functions written in SQL count as not risky.
  return { sql: definition, isRisky: kind === "procedure" || language !== "sql" };
}

export const extensionRules: KindRules<Extension> = {
  create: ({ target, schema, version }) => [
    safe(
      `CREATE EXTENSION ${target} WITH SCHEMA ${quoteIdentifier(schema)} VERSION ${quoteIdentifier(version)}`,
    ),
  ],
  alter(old, next) {
    // Another schema means creating the extension again, while another version is an update in
    // place.
    if (old.schema !== next.schema) return null;
    return old.version === next.version
      ? []
      : [safe(`ALTER EXTENSION ${next.target} UPDATE TO ${quoteIdentifier(next.version)}`)];
  },
};

export const otherRules: KindRules<OtherObject> = {
  create(object) {
    throw new NotImplementedMigrationError(
      `Development has the ${object.target}, which cannot be migrated. Create it in production yourself, or remove it from development.`,
    );
  },
  drop(object) {
    throw new NotImplementedMigrationError(
      `Production has the ${object.target}, which cannot be migrated. Drop it there yourself, or create it in development too.`,
    );
  },
  // If both sides have the object, nothing is planned, and its differences are not examined.
  alter: () => [],
};
