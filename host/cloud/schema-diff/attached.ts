/*
 * Plans the statements that bring the owner, grants and comments of an object from their old state
 * to the wanted one. `plan` compares one object with its predecessor, and `planDefaults` compares
 * the default privileges of two whole catalogs. Both send their grants through the same
 * comparison, which revokes before it grants and throws if production lacks a role. What a new
 * object gets by itself is worked out from production's old defaults, so the statements of
 * `planDefaults` must run after those that create objects.
 */
import type { Catalog } from "./catalog/read-catalog.ts";
import { NotImplementedMigrationError } from "./errors.ts";
import type { DefaultPrivileges, Grant, SchemaObject } from "./model.ts";
import { describeObject, keywords, quoteIdentifier, quoteLiteral, roleName } from "./names.ts";
import { type MigrationStatement, risky, safe } from "./statement.ts";

const everybody = (privilege: string): Grant[] => [
  { privilege, grantee: null, isGrantable: false },
];

/** What a new object lets others do, and how ALTER DEFAULT PRIVILEGES calls its kind. */
const newObjects: Partial<Record<SchemaObject["kind"], [objects: string, grants: Grant[]]>> = {
  schema: ["SCHEMAS", []],
  table: ["TABLES", []],
  view: ["TABLES", []],
  materializedView: ["TABLES", []],
  sequence: ["SEQUENCES", []],
  identitySequence: ["SEQUENCES", []],
  function: ["FUNCTIONS", everybody("EXECUTE")],
  procedure: ["FUNCTIONS", everybody("EXECUTE")],
  enum: ["TYPES", everybody("USAGE")],
  composite: ["TYPES", everybody("USAGE")],
  domain: ["TYPES", everybody("USAGE")],
};

interface Server {
  user: string;
  roles: string[];
}

/** Plans what any object can have: an owner, privileges of other roles, and a comment. */
export class AttachedChanges {
  readonly #server: Server;
  readonly #defaults: DefaultPrivileges[];

  /** Production and its objects: new ones get what its default privileges say. */
  constructor(server: Server, production: Catalog) {
    this.#server = server;
    // PostgreSQL applies the default privileges of the role that creates an object, so those of
    // other roles don't matter here.
    this.#defaults = [...production.values()].filter(
      (object) => object.kind === "defaultPrivileges" && object.role === server.user,
    ) as DefaultPrivileges[];
  }

  /** Without an old object for one that is created. */
  plan(old: SchemaObject | undefined, next: SchemaObject): MigrationStatement[] {
    // These have no owner or comment to plan, and their grants are left to `planDefaults`.
    if (next.kind === "defaultPrivileges") return [];
    // A created object starts with what the server grants by itself. If a new function should have
    // no grants, the EXECUTE that everybody gets is revoked.
    return [
      ...this.#changeOwner(old, next),
      ...this.#changeGrants(
        next,
        this.#grantsOf(old) ?? this.#initialGrants(next),
        this.#grantsOf(next) ?? [],
      ),
      ...changeComments(old?.comments ?? {}, next.comments ?? {}),
    ];
  }

  /** Comes last, since new objects get what the old defaults say. */
  planDefaults(old: Catalog, next: Catalog): MigrationStatement[] {
    const defaultsOf = (catalog: Catalog, id: string) => {
      const object = catalog.get(id);
      return object?.kind === "defaultPrivileges" ? object : undefined;
    };
    // Goes through the ids of both sides, so that defaults which exist on one side only are also
    // added or taken back.
    return [...new Set([...old.keys(), ...next.keys()])].flatMap((id) => {
      const [before, after] = [defaultsOf(old, id), defaultsOf(next, id)];
      const object = after ?? before;
      if (!object) return [];
      const usual = Object.values(newObjects).find(([name]) => name === object.objects)?.[1] ?? [];
      // Defaults for all schemas replace the built-in ones, so where they are missing, the
      // built-in ones apply: EXECUTE for everybody on FUNCTIONS. Those of a single schema only add
      // to them, so a missing entry there means no grants.
      const unchanged = object.schema === null ? usual : [];
      return this.#changeGrants(object, before?.grants ?? unchanged, after?.grants ?? unchanged);
    });
  }

  #changeOwner(old: SchemaObject | undefined, next: SchemaObject): MigrationStatement[] {
    // A new object belongs to the role that migrates, so it needs a statement only if another role
    // should own it.
    if (!next.owner || next.owner === (old ? old.owner : this.#server.user)) return [];
    // PostgreSQL refuses to change the owner of such a sequence by itself. It follows its table.
    if (old?.kind === "sequence" && old.isOwned) return [];
    this.#requireRole(next, next.owner);
    const owner = quoteIdentifier(next.owner);
    return [risky(`ALTER ${keywords[next.kind]} ${next.target} OWNER TO ${owner}`)];
  }

  #grantsOf(object: SchemaObject | undefined): Grant[] | undefined {
    // Undefined means that there is no object, and makes `plan` ask for the initial grants. An
    // object without recorded grants has the built-in ones instead.
    if (!object) return undefined;
    return object.grants ?? newObjects[object.kind]?.[1] ?? [];
  }

  #initialGrants(object: SchemaObject): Grant[] {
    const [objects, usual] = newObjects[object.kind] ?? [];
    if (!objects || !usual) return [];
    const defaults = this.#defaults.filter((one) => one.objects === objects);
    // Defaults without a schema take the place of the built-in grants, and those of the object's
    // own schema are added. The dot after the schema keeps `app` from matching `app2.users`.
    // Grants that occur twice are merged later by their key.
    const everywhere = defaults.find(({ schema }) => schema === null)?.grants ?? usual;
    const here = defaults.filter(
      ({ schema }) => schema !== null && object.target.startsWith(`${quoteIdentifier(schema)}.`),
    );
    return [...everywhere, ...here.flatMap(({ grants }) => grants ?? [])];
  }

  #changeGrants(object: SchemaObject, from: Grant[], to: Grant[]): MigrationStatement[] {
    // The grant option is part of the key. If bob may SELECT and should now also pass it on, the
    // plan is REVOKE SELECT, then GRANT SELECT WITH GRANT OPTION. In the other order, the REVOKE
    // would take away what was just granted.
    const [before, after] = [from, to].map(
      (grants) => new Map(grants.map((grant) => [keyOf(grant), grant])),
    );
    const change = (verb: string, { privilege, grantee, isGrantable }: Grant) => {
      const option = verb === "GRANT" && isGrantable ? " WITH GRANT OPTION" : "";
      const direction = verb === "GRANT" ? "TO" : "FROM";
      const [scope, place] = placeOf(object);
      return risky(
        `${scope}${verb} ${privilege}${place} ${direction} ${roleName(grantee)}${option}`,
      );
    };
    const revoked = [...before!].filter(([key]) => !after!.has(key)).map(([, grant]) => grant);
    const granted = [...after!].filter(([key]) => !before!.has(key)).map(([, grant]) => grant);
    // A null grantee is everybody, which is no role that could be missing.
    for (const { grantee } of granted) if (grantee !== null) this.#requireRole(object, grantee);
    return [
      ...revoked.map((grant) => change("REVOKE", grant)),
      ...granted.map((grant) => change("GRANT", grant)),
    ];
  }

  #requireRole(object: SchemaObject, role: string): void {
    if (this.#server.roles.includes(role)) return;
    throw new NotImplementedMigrationError(
      `${describeObject(object)} is shared with the role ${quoteIdentifier(role)}, which production does not have. Create the role there first.`,
    );
  }
}

/**
 * JSON keeps the null of everybody apart from a role that is named "null".
 */
const keyOf = ({ privilege, grantee, isGrantable }: Grant) =>
  JSON.stringify([privilege, grantee, isGrantable]);

/** What is written before the verb, and after the privilege. */
function placeOf(object: SchemaObject): [scope: string, place: string] {
  switch (object.kind) {
    case "defaultPrivileges": {
      // What stands before the last " ON " of the target goes before the verb, as in ALTER DEFAULT
      // PRIVILEGES ... GRANT SELECT ON TABLES TO bob.
      const scope = object.target.slice(0, object.target.lastIndexOf(" ON "));
      return [`ALTER DEFAULT PRIVILEGES ${scope} `, ` ON ${object.objects}`];
    }
    case "column":
      // Gives GRANT SELECT (email) ON public.users TO bob: the column belongs to the privilege,
      // and the table is the object.
      return ["", ` (${quoteIdentifier(object.name)}) ON ${object.table}`];
    case "table":
    case "view":
    case "materializedView":
      // GRANT knows no keyword for views or materialized views. They are named like tables.
      return ["", ` ON ${object.target}`];
    default:
      return ["", ` ON ${keywords[object.kind]} ${object.target}`];
  }
}

function changeComments(
  old: Record<string, string>,
  next: Record<string, string>,
): MigrationStatement[] {
  // The keys are what follows COMMENT ON, so one object can bring several comments. One that is
  // missing from `next` is set to NULL, which removes it.
  const names = new Set([...Object.keys(old), ...Object.keys(next)]);
  return [...names]
    .filter((name) => old[name] !== next[name])
    .map((name) => {
      const text = next[name];
      return safe(`COMMENT ON ${name} IS ${text === undefined ? "NULL" : quoteLiteral(text)}`);
    });
}
