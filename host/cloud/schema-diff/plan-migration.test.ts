/*
 * Runs migrations between two real databases, `db.current` as production and `db.desired` as
 * development, and asks PostgreSQL whether both then agree. `setUp` fills the two sides,
 * `development` and `production` change one of them later, and `plan` or `expectExactMigration`
 * judges the result. Some cases compare whole schemas, others check rows, notes, effects or
 * refusals. The tests of one subject share a pair of databases and must run one after the other,
 * while the subjects run beside each other.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { newestPostgres } from "#testing/postgres.ts";
import { assertSupportedVersion } from "./catalog/rows.ts";
import { NotImplementedMigrationError } from "./errors.ts";
import { rememberMigration } from "./plan-migration.ts";
import { keptRows, knownRenames, refusedChanges, schemaPairs, swap } from "./test-support/cases.ts";
import { randomSchema } from "./test-support/random-schema.ts";
import { TwoDatabases } from "./test-support/two-databases.ts";

// What servers write in their catalogs differs by version, and what becomes of the rows does not.
const subjects = [
  ...[...new Set(["system", newestPostgres] as const)].map(
    (version) => ["schemas", version] as const,
  ),
  ["rows", newestPostgres] as const,
];

// Beside each other, with one test at a time in each.
describe.concurrent.each(subjects)("%s on PostgreSQL %s", (subject, version) => {
  // Made once for each subject and version, so concurrent subjects cannot disturb each other's
  // databases. The tests within share it, which is why they begin with `setUp`.
  const db = new TwoDatabases(version);
  beforeAll(() => db.start());
  afterAll(() => db.postgres.stop());

  /** The oracle is PostgreSQL itself. */
  async function expectExactMigration() {
    // The migration has to be through before the dumps and the second plan are taken, as these
    // look at its result. They can then run together.
    const planned = await db.migrate();
    const [migrated, wanted, again] = await Promise.all([
      dump(db.current),
      dump(db.desired),
      db.plan(),
    ]);
    // Equal dumps show that production became what development is. The empty second plan shows
    // more: that the planner itself sees no difference left and would not repeat statements at the
    // next run.
    expect(migrated).toEqual(wanted);
    expect(again.statements).toEqual([]);
    return planned;
  }

  /** Grants are dumped in the order in which they were given. */
  const dump = async (database: string) => (await db.postgres.dumpSchema(database)).toSorted();

  // The callback of `describe.concurrent.each` runs for each subject, so this registers only the
  // group that fits. `concurrent: false` undoes what the outer block would pass on: two tests at
  // once would overwrite each other's databases.
  const describeSubject = (name: typeof subject, addTests: () => void) => {
    if (name === subject) describe("a plan", { concurrent: false }, addTests);
  };

  describeSubject("schemas", () => {
    // The key of a pair is its title. `shared` goes in front of both sides, and a missing `a` or
    // `shared` counts as empty SQL. Unless `oneWay` is set, the same pair is then migrated
    // backwards, from `b` to `a`, on databases set up anew.
    test.each(Object.entries(schemaPairs))(
      "migrates %s",
      async (_, { shared = "", a = "", b, oneWay }) => {
        await db.setUp(shared + a, shared + b);
        await expectExactMigration();
        if (oneWay) return;
        await db.setUp(shared + b, shared + a);
        await expectExactMigration();
      },
    );

    // Compares the label of the subject, not what a server reports: the run called "system" skips
    // this even if its server is an 18.
    test.runIf(version === "18")(
      "migrates virtual columns, and what is set for a column",
      async () => {
        const virtual = "CREATE TABLE t (a int, b int GENERATED ALWAYS AS (a * 2) VIRTUAL)";
        const stored = "CREATE TABLE t (a int, b int GENERATED ALWAYS AS (a * 2) STORED)";
        await db.setUp(stored, `${virtual}; ALTER TABLE t ALTER a SET (n_distinct = 5)`);
        await expectExactMigration();
        // In this catalog column `s` stands for stored and `v` for virtual, so the kind of
        // production's column is checked without relying on the dumps.
        expect(
          await db.production(
            "SELECT attgenerated FROM pg_attribute WHERE attrelid = 't'::regclass AND attname = 'b'",
          ),
        ).toEqual([{ attgenerated: "v" }]);
      },
    );

    // Needs btree_gist because the unique constraint puts a plain int beside a range in one GiST
    // index.
    test.runIf(version === "18")("compares the times that rows refer to", async () => {
      const tables = `CREATE EXTENSION btree_gist;
        CREATE TABLE rooms (id int, open int4range, UNIQUE (id, open WITHOUT OVERLAPS)); CREATE TABLE bookings (room int, at int4range);`;
      const key =
        "ALTER TABLE bookings ADD FOREIGN KEY (room, PERIOD at) REFERENCES rooms (id, PERIOD open);";
      const rows =
        "INSERT INTO rooms VALUES (1, '[1,5)'), (1, '[5,9)'); INSERT INTO bookings VALUES (1, '[4,6)');";
      // The booking `[4,6)` lies in neither row of room 1, but `[1,5)` and `[5,9)` cover it
      // together, so the key can be added. In the second setup `[8,10)` reaches beyond 9, where
      // the room has no row, and the plan has to refuse that one booking.
      await db.setUp(tables + rows, tables + key);
      await expectExactMigration();
      await db.setUp(`${tables + rows} INSERT INTO bookings VALUES (1, '[8,10)')`, tables + key);
      await expect(db.plan()).rejects.toThrow("1 row in production would point to nothing");
    });

    // The server stores a parsed condition and prints it in its own words: an IN list comes back
    // as a comparison with an array, with casts for varchar. The same list stands in a check, a
    // generated column, an index, a view and a policy, since each is read back separately. The
    // doubled quote tests the escaping on that way.
    test("finds nothing to do after migrating what the server then writes differently", async () => {
      const list = "a IN ('x', 'it''s')";
      await db.setUp(
        "",
        `CREATE TABLE t (a varchar(9) CHECK (${list}), b boolean GENERATED ALWAYS AS (${list}) STORED);
        CREATE INDEX ON t (a) WHERE ${list}; CREATE VIEW v AS SELECT a FROM t WHERE ${list};
        CREATE POLICY p ON t USING (${list}); CREATE DOMAIN d AS varchar CHECK (VALUE IN ('x', 'y'))`,
      );
      // Calls `migrate` without comparing dumps, as here the wording may differ. What counts is
      // that the planner does not take another wording for a change.
      await db.migrate();
      expect((await db.plan()).statements).toEqual([]);
    });

    test.each(refusedChanges)("refuses %#: %s", async (currentSql, desiredSql, reason) => {
      await db.setUp(currentSql, desiredSql);
      // Turns the rejection into a value, so that both its class and its message can be checked.
      // If the plan succeeds, the plan itself lands here and fails the check of the class.
      const error = await db.plan().catch((thrown: unknown) => thrown);
      expect(error).toBeInstanceOf(NotImplementedMigrationError);
      expect((error as Error).message).toContain(reason);
    });
  });

  describeSubject("rows", () => {
    // Numbers from 0 up, 8 of them unless the environment says otherwise. Seed 3, for example,
    // migrates from `randomSchema("3a")` to `randomSchema("3b")`.
    const seeds = Array.from({ length: Number(process.env.SCHEMA_DIFF_RUNS ?? 8) }, (_, n) => n);
    test.each(seeds)("random schemas %i, whose rows survive", async (seed) => {
      await db.setUp(randomSchema(`${seed}a`), randomSchema(`${seed}b`));
      const { statements } = await expectExactMigration();
      // Relies on `randomSchema` giving production a table `first` with these two rows. The cast
      // makes the check independent of the type that `amount` has in the schema migrated to.
      expect(await db.production("SELECT id, amount::int FROM first ORDER BY id")).toEqual([
        { id: 1, amount: 10 },
        { id: 2, amount: 20 },
      ]);
      // Whoever reads a plan relies on the marks: a statement that drops something or converts a
      // column must not pass as additive.
      const unmarked = statements.filter(({ type }) => type === "additive").map(({ sql }) => sql);
      expect(unmarked.filter((sql) => /\bDROP\b|SET DATA TYPE/.test(sql))).toEqual([]);
    });

    // `own` is SQL for production alone, such as rows, while `change` runs in development alone.
    test.each(keptRows)("keeps %s", async (_, before, change, query, rows, own = "") => {
      await db.setUp(before + own, before);
      // Later than the tables themselves, as it is in development.
      await db.development(change);
      await expectExactMigration();
      // Compares JSON texts, so the order of the rows and of their columns counts, too.
      expect(JSON.stringify(await db.production(query))).toBe(rows);
    });

    // Both sides start empty, and each change goes the whole way: into development, through a
    // migration, into the memory of the last one. A later round can thus build on what an earlier
    // one has remembered.
    test.each(knownRenames)("knows %s", async (_, before, changes, query, rows, byHand = "") => {
      await db.setUp("", "");
      for (const change of [before, ...changes]) {
        await db.development(change);
        // The argument is awaited first, so the migration is finished and checked before it is
        // remembered.
        await rememberMigration(db.request(), await expectExactMigration());
        // Rows are added after the first round, since production has no table before. They must
        // then survive the renames of the later rounds.
        if (change === before) await db.production(`INSERT INTO t VALUES (1, 'a', 'b'); ${byHand}`);
      }
      expect(JSON.stringify(await db.production(query))).toBe(rows);
    });

    // A table without columns already occupies the name `last_migration`, so remembering fails.
    test("knows what was renamed where production takes no list of names", async () => {
      const taken = "CREATE SCHEMA morvint_studio; CREATE TABLE morvint_studio.last_migration ()";
      await db.setUp(taken, "CREATE TABLE t (a text, b text)");
      // Only `rememberMigration` is expected to reject. An error of the migration would be thrown
      // while the argument is awaited and would fail the test.
      await expect(rememberMigration(db.request(), await expectExactMigration())).rejects.toThrow();
      await db.production("INSERT INTO t VALUES ('a', 'b')");
      await db.development(swap);
      await expectExactMigration();
      // The value `a` was inserted into column a and is now in b: the columns were renamed, and
      // not merely found to be the same two names.
      expect(await db.production("TABLE t")).toEqual([{ a: "b", b: "a" }]);
    });

    test("keeps the foreign keys of what is renamed", async () => {
      await db.setUp(
        "",
        `CREATE TABLE owners (id int PRIMARY KEY);
        CREATE TABLE horses (id int PRIMARY KEY, owner int REFERENCES owners ON DELETE CASCADE, dam int REFERENCES horses)`,
      );
      await rememberMigration(db.request(), await expectExactMigration());
      await db.development(`ALTER TABLE owners RENAME TO clients; ALTER TABLE clients RENAME id TO no;
        ALTER TABLE horses RENAME TO ponies; ALTER TABLE ponies RENAME owner TO client`);
      const { statements } = await expectExactMigration();
      // A foreign key that was dropped and added again would show up here as a statement without
      // RENAME. Covered are a renamed target table, a renamed key column and a table that refers
      // to itself.
      expect(statements.filter(({ sql }) => !sql.includes(" RENAME "))).toEqual([]);
    });

    // Development has not changed since the last migration, so names that differ only in
    // production are no reason to change them back.
    test("leaves names alone that were exchanged in production by hand", async () => {
      await db.setUp("", "CREATE TABLE t (a int, b int)");
      await rememberMigration(db.request(), await expectExactMigration());
      await db.production(swap);
      expect((await db.plan()).statements).toEqual([]);
    });

    test("refuses a table's new name that an index of production still has", async () => {
      await db.setUp("", "CREATE TABLE t (a int); CREATE INDEX u ON t (a)");
      await rememberMigration(db.request(), await expectExactMigration());
      // In PostgreSQL tables and indexes of a schema share their names. Development frees `u`
      // before the table takes it, but in production the index still holds it.
      await db.development("DROP INDEX u; ALTER TABLE t RENAME TO u");
      await expect(db.plan()).rejects.toThrow("an index or type has that name in production");
    });

    // For a fare of 1000 the fee goes from 1000 * 5 / 100 = 50 to 1000 * 7 / 100 = 70, and the
    // plan has to give this pair as its example.
    test("shows how values change that are calculated otherwise", async () => {
      const table = (percent: number) =>
        `CREATE TABLE t (fare int, fee int GENERATED ALWAYS AS (fare * ${percent} / 100) STORED);`;
      await db.setUp(`${table(5)} INSERT INTO t VALUES (1000)`, table(7));
      expect((await db.plan()).effects).toMatchObject([
        { isKnown: true, examples: [["50", "70"]] },
      ]);
    });

    // With FORCE, policies hold for the owner of a table, too, and without any policy he sees no
    // rows. The plan would count no lost values of `b` although there is one, so it has to refuse.
    // Without FORCE the owner sees the row, and the effect counts 1.
    test("refuses to judge by the rows that a policy shows", async () => {
      const table = "CREATE TABLE t (a int, b int);";
      await db.setUp(`${table} INSERT INTO t VALUES (1, 2)`, "CREATE TABLE t (a int)");
      await db.production(`DROP ROLE IF EXISTS owner; CREATE ROLE owner LOGIN; GRANT ALL ON SCHEMA public TO owner;
          ALTER TABLE t OWNER TO owner, ENABLE ROW LEVEL SECURITY, FORCE ROW LEVEL SECURITY`);
      const currentDatabaseUrl = db.postgres.url(db.current).replace("postgres@", "owner@");
      await expect(db.plan({ currentDatabaseUrl })).rejects.toThrow("NO FORCE ROW LEVEL SECURITY");
      await db.production("ALTER TABLE t NO FORCE ROW LEVEL SECURITY");
      expect((await db.plan({ currentDatabaseUrl })).effects).toMatchObject([{ rows: 1 }]);
      // Roles belong to the whole server and not to one database, so this one would outlast the
      // next `setUp`. It can be dropped only once it owns nothing.
      await db.production("DROP OWNED BY owner; DROP ROLE owner");
    });

    test("tells what it takes for renamed, as production may have a column of its own", async () => {
      const table = "CREATE TABLE t (id int);";
      await db.setUp(table, table);
      await db.production("ALTER TABLE t ADD phone text; INSERT INTO t VALUES (1, '5')");
      await db.development("ALTER TABLE t ADD brand text");
      // Production alone has `phone` and development alone has `brand`, which looks like a rename.
      // The plan goes through, but its note says what to do if they are two columns.
      expect((await db.plan()).notes).toEqual([
        expect.stringContaining("add phone to development"),
      ]);
      await db.development("ALTER TABLE t ADD phone text");
      await expect(db.plan()).rejects.toThrow(
        "brand of public.t is new in development, and may be",
      );
      await db.production("ALTER TABLE t ADD brand text");
      // The columns now stand in another order on the two sides, phone before brand in production
      // and after it in development. That alone calls for no statement.
      expect(await db.plan()).toMatchObject({ statements: [], notes: [] });
    });

    test("tells of a trigger that belongs to the table of a service", async () => {
      const table = "CREATE TABLE morvint_studio.users (id int)";
      await db.setUp("", "");
      for (const database of [db.current, db.desired])
        await db.postgres.query(database, `CREATE SCHEMA morvint_studio; ${table}`);
      const trigger =
        "CREATE TRIGGER welcome AFTER INSERT ON morvint_studio.users FOR EACH ROW EXECUTE FUNCTION public.welcome()";
      const make = "CREATE FUNCTION welcome() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN END'";
      await db.development(`${make}; ${trigger}`);
      // The migration brings the function but leaves the trigger out and returns its text.
      // Production can run that text by hand afterwards, because `public.welcome()` exists there
      // by then.
      expect((await expectExactMigration()).leftOut).toMatchObject([
        { text: expect.stringContaining(trigger) },
      ]);
      await db.production(trigger);
      expect((await db.plan()).notes).toEqual([]);
    });

    // Lima is five hours behind UTC, so its sessions print the bound of the partition as midnight,
    // and sessions in UTC print it as 05:00. Both are the same moment, so the plan may contain a
    // note but no statement.
    test("tells of a time zone that only development has, and finds the same times", async () => {
      const table =
        "CREATE TABLE t (at timestamptz DEFAULT '2026-01-01 00:00-05') PARTITION BY RANGE (at);";
      const part =
        "CREATE TABLE p PARTITION OF t FOR VALUES FROM ('2026-01-01 00:00-05') TO (MAXVALUE)";
      await db.setUp(table + part, table + part);
      const { desiredDatabaseUrl } = db.request();
      const inLima = `${desiredDatabaseUrl}?options=-c%20TimeZone%3DAmerica/Lima`;
      expect(await db.plan({ desiredDatabaseUrl: inLima })).toMatchObject({
        statements: [],
        notes: [expect.stringContaining("SET timezone TO 'America/Lima'")],
      });
      expect((await db.plan()).notes).toEqual([]);
    });

    // Production's `editor` has no counterpart in development, which has `admin` instead. Whether
    // that is a rename cannot be told, hence `isKnown: false`. The two columns of the type share
    // one effect, and its example comes from `a`, as `b` is null.
    test("asks whether a label was renamed, as its type may have been made anew", async () => {
      const table = "CREATE TABLE t (a role, b role[]);";
      const production = `CREATE TYPE role AS ENUM ('user', 'editor'); ${table}`;
      await db.setUp(
        `${production} INSERT INTO t VALUES ('editor')`,
        "CREATE TYPE role AS ENUM ('user')",
      );
      await db.development("ALTER TYPE role ADD VALUE 'admin'");
      await db.development(table);
      const examples = [["editor", "admin"]];
      expect((await db.plan()).effects).toEqual([
        { kind: "converts", object: '"a" of "t", "b" of "t"', isKnown: false, examples },
      ]);
    });

    test("counts what is lost with a part of a type, which a generated column uses, too", async () => {
      const table =
        "CREATE TABLE t (size size, width int GENERATED ALWAYS AS ((size).width) STORED);";
      await db.setUp(
        `CREATE TYPE size AS (width int, unit text); ${table} INSERT INTO t VALUES ((1, 'm'))`,
        `CREATE TYPE size AS (width int); ${table}`,
      );
      // One row loses its `m`. The generated column reads only `width`, which stays, so it must
      // not add an effect of its own.
      expect((await db.plan()).effects).toEqual([
        { kind: "drops", object: '"unit" of "size"', rows: 1 },
      ]);
    });

    const anew = "ALTER TABLE t DROP b; ALTER TABLE t ADD b text;";
    // Each case gives the change in development, a part of the one note expected, and production's
    // columns if they differ from the usual ones. `undefined` asks for no note at all: a column
    // made anew under its old name, or one calculated from others, is not taken for a renamed one.
    test.each([
      [
        swap,
        "public.t seem to have taken each other's names in development: a is b now, b is a now",
      ],
      [anew, undefined],
      [
        `${anew} ALTER TABLE t RENAME b TO d`,
        "Column b of public.t is dropped with its values. If d is that column",
      ],
      ["ALTER TABLE t DROP b; ALTER TABLE t ADD d text GENERATED ALWAYS AS (a) STORED", undefined],
      // Here a was replaced before.
      [
        "ALTER TABLE t RENAME b TO d",
        "Column b of public.t is dropped with its values. If d is that column",
        "id int, b text, a text",
      ],
      ["ALTER TABLE t DROP a; ALTER TABLE t RENAME b TO a", "If a is that column"],
      [
        "ALTER TABLE t DROP a; ALTER TABLE t RENAME b TO a; ALTER TABLE t ADD c text",
        "Column b of public.t is dropped with its values. If c or a is that column",
      ],
      // A column that was replaced and then renamed, before one that was not.
      [
        "ALTER TABLE t DROP a; ALTER TABLE t ADD d text; ALTER TABLE t ADD c text",
        "Column a of public.t is dropped with its values. If d is that column",
        "id int, a text, b text, c text",
      ],
    ])("notes what may be renamed after %s", async (change, note, inProduction = "") => {
      const columns = "id int, a text, b text";
      await db.setUp(`CREATE TABLE t (${inProduction || columns})`, `CREATE TABLE t (${columns})`);
      await db.development(change);
      expect((await db.plan()).notes).toEqual(note ? [expect.stringContaining(note)] : []);
    });

    test.each([
      ["b int, a text", "ALTER TABLE t DROP a; ALTER TABLE t ADD c text; ALTER TABLE t ADD a text"],
      // In development, a was replaced before.
      ["a text, b int", "ALTER TABLE t RENAME a TO c; ALTER TABLE t ADD a text"],
    ])("refuses to guess which column of %s has the values after %s", async (columns, change) => {
      // Development's `a` is a later column than the one it began with, and `c` is new as well.
      // Production's values of `a` could belong to either, and a wrong guess would put them into
      // the wrong column.
      await db.setUp(`CREATE TABLE t (${columns})`, "CREATE TABLE t (b int, a text)");
      await db.development(change);
      await expect(db.plan()).rejects.toThrow(
        "Column c of public.t is new in development, and may be",
      );
      // Renaming by hand answers the question: `c` now exists on both sides, and `a` is simply
      // new.
      await db.production("ALTER TABLE t RENAME a TO c");
      expect((await db.plan()).notes).toEqual([]);
    });

    test("converts epoch milliseconds to timestamps, and marks the conversion", async () => {
      await db.setUp(
        "CREATE TABLE t (at bigint); INSERT INTO t VALUES (1700000000123)",
        "CREATE TABLE t (at timestamptz DEFAULT now())",
      );
      const { statements } = await expectExactMigration();
      expect(statements.map(({ type }) => type)).toEqual(["destructive", "additive", "additive"]);
      // `Date` counts in milliseconds, too, so the 123 at the end shows that no fraction of a
      // second is lost.
      expect(await db.production("TABLE t")).toEqual([{ at: new Date(1700000000123) }]);
    });

    const identity = "GENERATED BY DEFAULT AS IDENTITY";
    // The rows hold 2 and 3, given explicitly, so no sequence of production has advanced. A new
    // sequence goes on after the highest value, at 4, or at its own START of 100 if that is
    // beyond. One that counts down goes on below the lowest, at 1. From int to bigint the identity
    // stays and with it its unused sequence, which still begins at 1.
    test.each([
      ["serial", `int ${identity}`, 4],
      [`int ${identity}`, "serial", 4],
      [`int ${identity}`, `bigint ${identity}`, 1],
      ["int", "bigserial", 4],
      ["text", `int ${identity} (START 100)`, 100],
      ["int", `int ${identity} (INCREMENT -1 MAXVALUE 9)`, 1],
    ])("a column that turns from %s into %s counts on at %i", async (from, to, id) => {
      // The apostrophe and the capital letter fail wherever a name gets into SQL without being
      // quoted, be it as an identifier or within a text.
      await db.setUp(
        `CREATE TABLE "it's" ("Id" ${from}); INSERT INTO "it's" VALUES (2), (3)`,
        `CREATE TABLE "it's" ("Id" ${to})`,
      );
      await expectExactMigration();
      const insert = `INSERT INTO "it's" DEFAULT VALUES RETURNING "Id"::int AS id`;
      expect(await db.production(insert)).toEqual([{ id }]);
    });

    test("leaves schemas alone that are not selected", async () => {
      await db.setUp("CREATE SCHEMA extra; CREATE TABLE extra.t (id serial)", "");
      expect((await db.plan({ includeSchemas: ["public"] })).statements).toEqual([]);
      expect((await db.plan({ excludeSchemas: ["extra"] })).statements).toEqual([]);
      await db.development("CREATE SCHEMA other; CREATE TABLE other.t ()");
      await db.development("CREATE SCHEMA neon_auth; CREATE TABLE neon_auth.t ()");
      // The list of notes must have exactly this one entry: `other.t` is reported, and
      // `neon_auth.t` is passed over silently.
      expect(await db.plan({ includeSchemas: ["public"] })).toMatchObject({
        statements: [],
        notes: [expect.stringContaining("Production does not get other.t:")],
      });

      // Not even a rename: the tables may belong to a service, such as that of the sign-in.
      const table = "CREATE SCHEMA extra; CREATE TABLE extra.t (id int, a int, b int);";
      const index = "CREATE INDEX i ON extra.t (b);";
      await db.setUp(table + index, `${table + index} ALTER TABLE extra.t RENAME a TO c`);
      expect((await db.plan({ includeSchemas: ["public"] })).statements).toEqual([]);
      await db.setUp(table + index, `${table + index} ALTER INDEX extra.i RENAME TO j`);
      expect((await db.plan({ includeSchemas: ["public"] })).statements).toEqual([]);
    });

    test("finds rows that would refer to nothing in a schema that is not selected", async () => {
      const users = "CREATE SCHEMA extra; CREATE TABLE extra.users (id text PRIMARY KEY);";
      // The missing row can be found only by reading `extra.users`, so leaving a schema out of the
      // migration must not keep the check of the rows from looking into it.
      await db.setUp(
        `${users} CREATE TABLE t (a text); INSERT INTO t VALUES ('gone')`,
        `${users} CREATE TABLE t (a text CONSTRAINT c REFERENCES extra.users)`,
      );
      await expect(db.plan({ includeSchemas: ["public"] })).rejects.toThrow(
        'Constraint "c" of "t" refers to rows that production does not have',
      );
    });

    test("names the side that could not be read", async () => {
      await db.setUp("", "");
      // The message names the side, and the server's own error is kept as the cause.
      await expect(
        db.plan({ desiredDatabaseUrl: db.postgres.url("missing") }),
      ).rejects.toMatchObject({
        message: "Failed to introspect desired database schema",
        cause: { message: 'database "missing" does not exist' },
      });
    });
  });
});

// The server gives its version as a number in which 140000 is 14.0, so the two values lie on
// either side of the limit. No database is needed, which is why this stands outside the subjects.
test("requires PostgreSQL 14", () => {
  assertSupportedVersion(140_000);
  expect(() => assertSupportedVersion(139_999)).toThrow("server version 139999 is not supported");
});
