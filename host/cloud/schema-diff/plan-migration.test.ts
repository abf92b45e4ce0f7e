import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { newestPostgres, TestPostgres } from "#testing/postgres.ts";
import { applyInTransaction } from "./apply-migration.ts";
import { assertSupportedVersion } from "./catalog/rows.ts";
import { withNotedChanges } from "./data-changes.ts";
import { NotImplementedMigrationError } from "./errors.ts";
import {
  planSchemaMigration,
  rememberMigration,
  type SchemaMigrationRequest,
} from "./plan-migration.ts";
import {
  keptRows,
  knownRenames,
  refusedChanges,
  replacedValues,
  schemaPairs,
  swap,
} from "./test-support/cases.ts";
import { randomSchema } from "./test-support/random-schema.ts";

const versions = [...new Set(["system", newestPostgres] as const)];

// The versions beside each other, with one test at a time in each.
describe.concurrent.each(versions)("on PostgreSQL %s", (version) => {
  let postgres: TestPostgres;
  let current: string;
  let desired: string;

  /** Production and development. */
  async function setUp(currentSql: string, desiredSql: string) {
    const empty =
      "DROP SCHEMA IF EXISTS public, extra, morvint_studio CASCADE; CREATE SCHEMA public;";
    await Promise.all([
      postgres.query(current, empty + currentSql),
      postgres.query(desired, empty + desiredSql),
    ]);
  }

  const databases = () => ({
    currentDatabaseUrl: postgres.url(current),
    desiredDatabaseUrl: postgres.url(desired),
    excludeSchemas: ["morvint_studio"],
  });

  function plan(options: Partial<SchemaMigrationRequest> = {}) {
    return planSchemaMigration({ ...databases(), ...options });
  }

  /** The oracle is PostgreSQL itself. */
  async function expectExactMigration() {
    const planned = await plan();
    const { statements, committedFirst } = planned;
    const sql = statements.map((statement) => statement.sql);
    await postgres.withClient(current, async (client) => {
      await applyInTransaction(client, sql.slice(0, committedFirst));
      await applyInTransaction(client, sql.slice(committedFirst));
    });
    const [migrated, wanted, again] = await Promise.all([dump(current), dump(desired), plan()]);
    expect(migrated).toEqual(wanted);
    expect(again.statements).toEqual([]);
    return planned;
  }

  /** Grants are dumped in the order in which they were given. */
  const dump = async (database: string) => (await postgres.dumpSchema(database)).toSorted();

  beforeAll(async () => {
    postgres = await new TestPostgres(version).start();
    await postgres.query("postgres", "CREATE ROLE reader; CREATE ROLE writer");
    // Databases of users may be anywhere.
    await postgres.query("postgres", "ALTER ROLE postgres SET timezone TO 'Indian/Maldives'");
    // Each dump would read all of this, and then leave it out.
    await postgres.query(
      "template1",
      "DELETE FROM pg_description; DELETE FROM pg_collation WHERE collname LIKE '%-x-icu'; DROP SCHEMA information_schema CASCADE",
    );
    current = await postgres.createDatabase();
    desired = await postgres.createDatabase();
  });
  afterAll(() => postgres.stop());

  describe("a plan", { concurrent: false }, () => {
    test.each(Object.entries(schemaPairs))(
      "migrates %s",
      async (_, { shared = "", a = "", b, oneWay }) => {
        await setUp(shared + a, shared + b);
        await expectExactMigration();
        if (oneWay) return;
        await setUp(shared + b, shared + a);
        await expectExactMigration();
      },
    );

    test.runIf(version === "18")(
      "migrates virtual columns, and what is set for a column",
      async () => {
        const virtual = "CREATE TABLE t (a int, b int GENERATED ALWAYS AS (a * 2) VIRTUAL)";
        const stored = "CREATE TABLE t (a int, b int GENERATED ALWAYS AS (a * 2) STORED)";
        await setUp(stored, `${virtual}; ALTER TABLE t ALTER a SET (n_distinct = 5)`);
        await expectExactMigration();
        expect(
          await postgres.query(
            current,
            "SELECT attgenerated FROM pg_attribute WHERE attrelid = 't'::regclass AND attname = 'b'",
          ),
        ).toEqual([{ attgenerated: "v" }]);
      },
    );

    test.runIf(version === "18")("compares the times that rows refer to", async () => {
      const tables = `CREATE EXTENSION btree_gist;
        CREATE TABLE rooms (id int, open int4range, UNIQUE (id, open WITHOUT OVERLAPS)); CREATE TABLE bookings (room int, at int4range);`;
      const key =
        "ALTER TABLE bookings ADD FOREIGN KEY (room, PERIOD at) REFERENCES rooms (id, PERIOD open);";
      const rows =
        "INSERT INTO rooms VALUES (1, '[1,5)'), (1, '[5,9)'); INSERT INTO bookings VALUES (1, '[4,6)');";
      await setUp(tables + rows, tables + key);
      await expectExactMigration();
      await setUp(`${tables + rows} INSERT INTO bookings VALUES (1, '[8,10)')`, tables + key);
      await expect(plan()).rejects.toThrow("1 row in production would point to nothing");
    });

    const seeds = Array.from({ length: Number(process.env.SCHEMA_DIFF_RUNS ?? 8) }, (_, n) => n);
    test.each(seeds)("random schemas %i, whose rows survive", async (seed) => {
      await setUp(randomSchema(`${seed}a`), randomSchema(`${seed}b`));
      const { statements } = await expectExactMigration();
      expect(
        await postgres.query(current, "SELECT id, amount::int FROM first ORDER BY id"),
      ).toEqual([
        { id: 1, amount: 10 },
        { id: 2, amount: 20 },
      ]);
      const unmarked = statements.filter(({ type }) => type === "additive").map(({ sql }) => sql);
      expect(unmarked.filter((sql) => /\bDROP\b|SET DATA TYPE/.test(sql))).toEqual([]);
    });

    test("finds nothing to do after migrating what the server then writes differently", async () => {
      const list = "a IN ('x', 'it''s')";
      await setUp(
        "",
        `CREATE TABLE t (a varchar(9) CHECK (${list}), b boolean GENERATED ALWAYS AS (${list}) STORED);
        CREATE INDEX ON t (a) WHERE ${list}; CREATE VIEW v AS SELECT a FROM t WHERE ${list};
        CREATE POLICY p ON t USING (${list}); CREATE DOMAIN d AS varchar CHECK (VALUE IN ('x', 'y'))`,
      );
      const { statements } = await plan();
      await postgres.withClient(current, (client) =>
        applyInTransaction(
          client,
          statements.map(({ sql }) => sql),
        ),
      );
      expect((await plan()).statements).toEqual([]);
    });

    test.each(keptRows)("keeps %s", async (_, before, change, query, rows, own = "") => {
      await setUp(before + own, before);
      // Later than the tables themselves, as it is in development.
      await postgres.query(desired, change);
      await expectExactMigration();
      expect(JSON.stringify(await postgres.query(current, query))).toBe(rows);
    });

    test.each(knownRenames)("knows %s", async (_, before, changes, query, rows, byHand = "") => {
      await setUp("", "");
      for (const change of [before, ...changes]) {
        await postgres.query(desired, change);
        await rememberMigration(databases(), await expectExactMigration());
        if (change === before)
          await postgres.query(current, `INSERT INTO t VALUES (1, 'a', 'b'); ${byHand}`);
      }
      expect(JSON.stringify(await postgres.query(current, query))).toBe(rows);
    });

    test("knows what was renamed where production takes no list of names", async () => {
      const taken = "CREATE SCHEMA morvint_studio; CREATE TABLE morvint_studio.last_migration ()";
      await setUp(taken, "CREATE TABLE t (a text, b text)");
      await expect(rememberMigration(databases(), await expectExactMigration())).rejects.toThrow();
      await postgres.query(current, "INSERT INTO t VALUES ('a', 'b')");
      await postgres.query(desired, swap);
      await expectExactMigration();
      expect(await postgres.query(current, "TABLE t")).toEqual([{ a: "b", b: "a" }]);
    });

    test("keeps the foreign keys of what is renamed", async () => {
      await setUp(
        "",
        `CREATE TABLE owners (id int PRIMARY KEY);
        CREATE TABLE horses (id int PRIMARY KEY, owner int REFERENCES owners ON DELETE CASCADE, dam int REFERENCES horses)`,
      );
      await rememberMigration(databases(), await expectExactMigration());
      await postgres.query(
        desired,
        `ALTER TABLE owners RENAME TO clients; ALTER TABLE clients RENAME id TO no;
        ALTER TABLE horses RENAME TO ponies; ALTER TABLE ponies RENAME owner TO client`,
      );
      const { statements } = await expectExactMigration();
      expect(statements.filter(({ sql }) => !sql.includes(" RENAME "))).toEqual([]);
    });

    test("leaves names alone that were exchanged in production by hand", async () => {
      await setUp("", "CREATE TABLE t (a int, b int)");
      await rememberMigration(databases(), await expectExactMigration());
      await postgres.query(current, swap);
      expect((await plan()).statements).toEqual([]);
    });

    test("refuses a table's new name that an index of production still has", async () => {
      await setUp("", "CREATE TABLE t (a int); CREATE INDEX u ON t (a)");
      await rememberMigration(databases(), await expectExactMigration());
      await postgres.query(desired, "DROP INDEX u; ALTER TABLE t RENAME TO u");
      await expect(plan()).rejects.toThrow("an index or type has that name in production");
    });

    const prices = "CREATE TABLE products (price numeric(10,2), paid boolean, city text);";
    test.each<[change: string[], rows: object, examples: [string, string][]]>([
      [
        [
          "ALTER TABLE products ALTER price TYPE integer USING round(price * 100)",
          "ALTER TABLE products RENAME price TO cents",
        ],
        { cents: 3000, paid: true, city: "Rom" },
        [["30.00", "3000"]],
      ],
      [
        [
          `ALTER TABLE products ALTER paid TYPE text USING CASE WHEN products.paid THEN city || ', "yes"' ELSE 'no' END, ALTER price TYPE int`,
          "ALTER TABLE products ALTER paid TYPE varchar(50) USING upper(paid), ALTER price TYPE bigint USING price + 1",
        ],
        { price: "31", paid: 'ROM, "YES"', city: "Rom" },
        [
          ["30.00", "31"],
          ["true", 'ROM, "YES"'],
        ],
      ],
      [
        [
          "CREATE TYPE size AS ENUM ('small', 'large')",
          "ALTER TABLE products ALTER price TYPE size USING CASE WHEN price > 9 THEN 'large'::size ELSE 'small' END",
        ],
        { price: "large", paid: true, city: "Rom" },
        [["30.00", "large"]],
      ],
      [
        [
          "ALTER TABLE products ALTER price TYPE text USING coalesce(price, 0)",
          "ALTER TABLE products ALTER price SET NOT NULL",
          "ALTER TABLE products ALTER price TYPE text[] USING string_to_array(price, '.')",
        ],
        { price: ["30", "00"], paid: true, city: "Rom" },
        [["30.00", "{30,00}"]],
      ],
      // Into a column of its own, which gets the name of the old one.
      [
        [
          "ALTER TABLE products ADD cities text[]",
          "UPDATE products AS p SET cities = ARRAY[p.city, 'x'], paid = false WHERE city IS NOT NULL",
          "ALTER TABLE products DROP city",
          "ALTER TABLE products RENAME cities TO city",
        ],
        { price: "30.00", paid: true, city: ["Rom", "x"] },
        [["Rom", "{Rom,x}"]],
      ],
    ])("converts values as development did by %j", async (change, rows, examples) => {
      await setUp("", prices);
      await rememberMigration(databases(), await expectExactMigration());
      await postgres.query(current, "INSERT INTO products VALUES (30, true, 'Rom')");
      await postgres.query(desired, (await withNotedChanges(change)).join("; "));
      const { effects } = await expectExactMigration();
      expect(effects).toEqual(
        examples.map((example) => expect.objectContaining({ isKnown: true, examples: [example] })),
      );
      expect(await postgres.query(current, "TABLE products")).toEqual([rows]);
    });

    test.each(replacedValues)("replaces %s", async (_, before, value, change, after) => {
      await setUp(`${before} INSERT INTO t VALUES (${value})`, before);
      await postgres.query(desired, (await withNotedChanges(change)).join("; "));
      const { statements, notes, effects } = await expectExactMigration();
      expect(notes).toEqual([]);
      // Filling empty values drops nothing, and converts nothing.
      expect(statements.some(({ type }) => type === "destructive")).toBe(value !== "NULL");
      // The user sees it before.
      const examples = [[value === "NULL" ? null : value.slice(1, -1), after]];
      expect(effects).toMatchObject([{ kind: "converts", isKnown: true, examples }]);
      expect(await postgres.query(current, "TABLE t")).toEqual([{ v: after }]);
    });

    test("tells which counters production does not set, unless it is further on", async () => {
      const sequences =
        "CREATE SEQUENCE bills; CREATE SEQUENCE orders; CREATE TABLE t (id serial);";
      await setUp(`${sequences} SELECT setval('orders', 80)`, sequences);
      const statements = [
        "ALTER SEQUENCE bills RESTART WITH 5000",
        "SELECT setval('public.orders', 3)",
        "SELECT setval(pg_get_serial_sequence('t', 'id'), 9)",
      ];
      await postgres.query(desired, (await withNotedChanges(statements)).join("; "));
      const needed = [statements[0]!, statements[2]!];
      expect((await plan()).notes).toEqual(needed.map((sql) => expect.stringContaining(sql)));
      await postgres.query(current, needed.join("; "));
      expect((await plan()).notes).toEqual([]);

      const orders = 'CREATE TABLE "Orders" (id int GENERATED ALWAYS AS IDENTITY);';
      await setUp(orders, orders);
      const restart = 'ALTER TABLE "Orders" ALTER id RESTART WITH 1000';
      const missing = "ALTER TABLE IF EXISTS missing ALTER id RESTART WITH 5";
      await postgres.query(desired, (await withNotedChanges([missing, restart])).join("; "));
      expect((await plan()).notes).toEqual([expect.stringContaining(restart)]);
    });

    test("gives rows what they had in development from the start, and sequences their first number", async () => {
      const table = "CREATE TABLE t (id int, name text); INSERT INTO t VALUES (1, 'Ada');";
      await setUp(table, table);
      const statements = [
        "ALTER TABLE t ADD joined date NOT NULL DEFAULT '2026-07-01', ADD note text, ADD at date DEFAULT current_date",
        // Writes all rows anew, so the server forgets what they had.
        "ALTER TABLE t ADD token uuid DEFAULT gen_random_uuid()",
        "ALTER TABLE t ALTER joined SET DEFAULT current_date, ALTER note SET DEFAULT 'New'",
        "ALTER TABLE t ADD level text DEFAULT 'high', ADD points int DEFAULT 5",
        "ALTER TABLE t ALTER level DROP DEFAULT, ALTER level TYPE int USING length(level), ALTER points TYPE bigint",
        "ALTER TABLE t ALTER points SET DEFAULT 0",
        "CREATE TYPE rank AS ENUM ('old', 'new')",
        "ALTER TABLE t ADD rank rank DEFAULT 'old'",
        "ALTER TABLE t ALTER rank SET DEFAULT 'new'",
        "ALTER TYPE rank RENAME VALUE 'old' TO 'former'",
        "ALTER TABLE t ADD is_active boolean, ADD plan text, ADD code text",
        "UPDATE t SET is_active = true, plan = 'basic' WHERE plan IS NULL",
        "ALTER TABLE t ALTER is_active SET NOT NULL, ALTER plan SET DEFAULT 'premium'",
        "ALTER TABLE t ADD label text",
        "UPDATE t SET label = left(name, 1) || id",
        "ALTER TABLE t ALTER label SET NOT NULL, ADD UNIQUE (label), DROP name",
        "CREATE FUNCTION make() RETURNS text LANGUAGE sql AS $$ SELECT 'new' $$",
        "UPDATE t SET code = make()",
        "DROP FUNCTION make",
        "CREATE TABLE bills (number serial, id int GENERATED ALWAYS AS IDENTITY)",
        "SELECT setval('bills_number_seq', 5000)",
        "ALTER TABLE bills ALTER id RESTART WITH 700",
      ];
      await postgres.query(desired, (await withNotedChanges(statements)).join("; "));
      const { notes } = await expectExactMigration();
      expect(notes).toEqual([
        expect.stringContaining("If note is that column"),
        // Nobody can calculate that any more.
        expect.stringContaining("UPDATE t SET code = make()"),
      ]);
      const query = `INSERT INTO bills DEFAULT VALUES;
        SELECT joined::text, note, at = current_date AS "isToday", rank, level, is_active, plan, points::int, label, number, bills.id
        FROM t, bills`;
      expect(await postgres.query(current, query)).toEqual([
        {
          joined: "2026-07-01",
          note: null,
          isToday: true,
          rank: "former",
          level: 4,
          is_active: true,
          plan: "basic",
          points: 5,
          label: "A1",
          number: 5001,
          id: 700,
        },
      ]);
    });

    test.each([
      // Examples by the numbers of rows.
      ["UPDATE t SET plan = 'gold' WHERE id <= 2"],
      ["UPDATE t SET plan = CASE id WHEN 1 THEN 'gold' ELSE 'basic' END"],
      ["UPDATE t SET plan = repeat('*', 1 + id % 5)"],
      ["UPDATE t SET plan = floor(random() * 100)"],
      // Made from what was hidden from development.
      ["UPDATE t SET email = 'user' || id || '@example.com'", "UPDATE t SET plan = lower(email)"],
      // Another owner's number in production, and a table that comes without its rows.
      ["UPDATE t SET owner_id = 'x1'"],
      ["UPDATE t SET city = split_part(email, '@', 2)"],
    ])(
      "leaves new columns empty that only suit the rows of development: %s",
      async (...changes) => {
        const table = "CREATE TABLE t (id int PRIMARY KEY, email text);";
        await setUp(`${table} INSERT INTO t VALUES (1, 'Ada@x.org')`, table);
        const add = [
          "CREATE TABLE cities (name text PRIMARY KEY)",
          "ALTER TABLE t ADD plan text, ADD owner_id text, ADD city text REFERENCES cities",
        ];
        await postgres.query(desired, (await withNotedChanges([...add, ...changes])).join("; "));
        const { notes } = await expectExactMigration();
        expect(notes).toEqual(changes.map((sql) => expect.stringContaining(sql)));
        expect(await postgres.query(current, "TABLE t")).toEqual([
          { id: 1, email: "Ada@x.org", plan: null, owner_id: null, city: null },
        ]);
      },
    );

    test("fills new columns from a value before that is converted", async () => {
      const table = "CREATE TABLE t (address jsonb);";
      const row = `INSERT INTO t VALUES ('{"city": "Ulm", "street": "Weg 2"}');`;
      await setUp(table + row, table);
      const changes = [
        "ALTER TABLE t ADD city text",
        "UPDATE t SET city = address ->> 'city'",
        "ALTER TABLE t ALTER address TYPE text USING address ->> 'street'",
        "ALTER TABLE t ADD area text, ADD letters int GENERATED ALWAYS AS (length(address)) STORED",
        "UPDATE t SET area = left(address, 3)",
      ];
      await postgres.query(desired, (await withNotedChanges(changes)).join("; "));
      await expectExactMigration();
      const filled = { address: "Weg 2", city: "Ulm", letters: 5, area: "Weg" };
      expect(await postgres.query(current, "TABLE t")).toMatchObject([filled]);
    });

    test("shows the value that all rows get in a new column", async () => {
      const table = "CREATE TABLE t (id int); INSERT INTO t VALUES (1);";
      await setUp(table, table);
      const changes = ["ALTER TABLE t ADD password text", "UPDATE t SET password = 'test'"];
      await postgres.query(desired, (await withNotedChanges(changes)).join("; "));
      expect((await plan()).effects).toMatchObject([{ examples: [[null, "test"]] }]);
    });

    test("shows how values change that are calculated otherwise", async () => {
      const table = (percent: number) =>
        `CREATE TABLE t (fare int, fee int GENERATED ALWAYS AS (fare * ${percent} / 100) STORED);`;
      await setUp(`${table(5)} INSERT INTO t VALUES (1000)`, table(7));
      expect((await plan()).effects).toMatchObject([{ isKnown: true, examples: [["50", "70"]] }]);
    });

    test.each([
      "ALTER TABLE t ADD CHECK (state = '1')",
      "ALTER TABLE t ALTER state TYPE int USING state::int",
      "ALTER TABLE t ALTER state TYPE varchar(1)",
    ])("names the updates by which development has made its rows fit %s", async (change) => {
      const table = "CREATE TABLE t (state text); INSERT INTO t VALUES ('ok');";
      await setUp(table, table);
      const update = "UPDATE t SET state = '1' WHERE state = 'ok'";
      await postgres.query(desired, (await withNotedChanges([update, change])).join("; "));
      await expect(plan()).rejects.toThrow(`:\n${update}`);
    });

    test("refuses to judge by the rows that a policy shows", async () => {
      const table = "CREATE TABLE t (a int, b int);";
      await setUp(`${table} INSERT INTO t VALUES (1, 2)`, "CREATE TABLE t (a int)");
      await postgres.query(
        current,
        `DROP ROLE IF EXISTS owner; CREATE ROLE owner LOGIN; GRANT ALL ON SCHEMA public TO owner;
          ALTER TABLE t OWNER TO owner, ENABLE ROW LEVEL SECURITY, FORCE ROW LEVEL SECURITY`,
      );
      const currentDatabaseUrl = postgres.url(current).replace("postgres@", "owner@");
      await expect(plan({ currentDatabaseUrl })).rejects.toThrow("NO FORCE ROW LEVEL SECURITY");
      await postgres.query(current, "ALTER TABLE t NO FORCE ROW LEVEL SECURITY");
      expect((await plan({ currentDatabaseUrl })).effects).toMatchObject([{ rows: 1 }]);
      await postgres.query(current, "DROP OWNED BY owner; DROP ROLE owner");
    });

    test("tells what it takes for renamed, as production may have a column of its own", async () => {
      const table = "CREATE TABLE t (id int);";
      await setUp(table, table);
      await postgres.query(current, "ALTER TABLE t ADD phone text; INSERT INTO t VALUES (1, '5')");
      await postgres.query(desired, "ALTER TABLE t ADD brand text");
      expect((await plan()).notes).toEqual([expect.stringContaining("add phone to development")]);
      await postgres.query(desired, "ALTER TABLE t ADD phone text");
      await expect(plan()).rejects.toThrow("brand of public.t is new in development, and may be");
      await postgres.query(current, "ALTER TABLE t ADD brand text");
      expect(await plan()).toMatchObject({ statements: [], notes: [] });
    });

    test("tells of a trigger that belongs to the table of a service", async () => {
      const table = "CREATE TABLE morvint_studio.users (id int)";
      await setUp("", "");
      for (const database of [current, desired])
        await postgres.query(database, `CREATE SCHEMA morvint_studio; ${table}`);
      const trigger =
        "CREATE TRIGGER welcome AFTER INSERT ON morvint_studio.users FOR EACH ROW EXECUTE FUNCTION public.welcome()";
      const make = "CREATE FUNCTION welcome() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN END'";
      await postgres.query(desired, `${make}; ${trigger}`);
      expect((await expectExactMigration()).leftOut).toMatchObject([
        { text: expect.stringContaining(trigger) },
      ]);
      await postgres.query(current, trigger);
      expect((await plan()).notes).toEqual([]);
    });

    test("tells of a time zone that only development has, and finds the same times", async () => {
      const table =
        "CREATE TABLE t (at timestamptz DEFAULT '2026-01-01 00:00-05') PARTITION BY RANGE (at);";
      const part =
        "CREATE TABLE p PARTITION OF t FOR VALUES FROM ('2026-01-01 00:00-05') TO (MAXVALUE)";
      await setUp(table + part, table + part);
      const { desiredDatabaseUrl } = databases();
      const inLima = `${desiredDatabaseUrl}?options=-c%20TimeZone%3DAmerica/Lima`;
      expect(await plan({ desiredDatabaseUrl: inLima })).toMatchObject({
        statements: [],
        notes: [expect.stringContaining("SET timezone TO 'America/Lima'")],
      });
      expect((await plan()).notes).toEqual([]);
    });

    test("asks whether a label was renamed, as its type may have been made anew", async () => {
      const table = "CREATE TABLE t (a role, b role[]);";
      const production = `CREATE TYPE role AS ENUM ('user', 'editor'); ${table}`;
      await setUp(
        `${production} INSERT INTO t VALUES ('editor')`,
        "CREATE TYPE role AS ENUM ('user')",
      );
      await postgres.query(desired, "ALTER TYPE role ADD VALUE 'admin'");
      await postgres.query(desired, table);
      const examples = [["editor", "admin"]];
      expect((await plan()).effects).toEqual([
        { kind: "converts", object: '"a" of "t", "b" of "t"', isKnown: false, examples },
      ]);
    });

    test("asks whether values are right whose conversion nobody knows", async () => {
      await setUp(`${prices} INSERT INTO products VALUES (30), (80)`, prices);
      const convert = "ALTER TABLE products ALTER price TYPE integer USING round(price * 100)";
      await postgres.query(desired, convert);
      const examples = [
        ["30.00", "30"],
        ["80.00", "80"],
      ];
      const effect = {
        kind: "converts",
        object: '"price" of "products"',
        isKnown: false,
        examples,
      };
      expect((await plan()).effects).toEqual([effect]);

      // Here it would apply, but the values were already others.
      await setUp(`${prices} INSERT INTO products VALUES (30), (80)`, prices);
      const statements = ["UPDATE products SET price = price * 2", convert];
      await postgres.query(desired, (await withNotedChanges(statements)).join("; "));
      expect((await plan()).effects).toMatchObject([
        { isKnown: false, examples: [["30.00", "3000"], {}] },
      ]);

      // Of several values, those that change tell most.
      const states =
        "CREATE TYPE state AS ENUM ('asked', 'new', 'old'); CREATE TABLE orders (state state);";
      await setUp(`${states} INSERT INTO orders VALUES ('asked'), ('new'), ('old')`, states);
      const withoutNew = [
        "ALTER TYPE state RENAME TO former",
        "CREATE TYPE state AS ENUM ('asked', 'old')",
        "ALTER TABLE orders ALTER state TYPE state USING replace(state::text, 'new', 'asked')::state",
        "DROP TYPE former",
      ];
      await postgres.query(desired, (await withNotedChanges(withoutNew)).join("; "));
      expect((await plan()).effects).toMatchObject([
        { isKnown: false, examples: [["new", "asked"]] },
      ]);

      // The user was told to run the first one in production, too, and nobody knows whether he did.
      await setUp(`${prices} INSERT INTO products VALUES (30)`, prices);
      const toCents = "ALTER TABLE products ALTER price TYPE numeric(10,2) USING price * 100";
      await postgres.query(desired, (await withNotedChanges([toCents])).join("; "));
      expect((await plan()).notes).toEqual([expect.stringContaining("run it there")]);
      const toInteger = "ALTER TABLE products ALTER price TYPE integer";
      await postgres.query(desired, (await withNotedChanges([toInteger])).join("; "));
      expect((await plan()).effects).toMatchObject([
        { isKnown: false, examples: [["30.00", "3000"]] },
      ]);

      // Production reads 05/12 as a day in May.
      const days = "CREATE TABLE days (at text, n text);";
      await setUp(`${days} INSERT INTO days VALUES ('05/12/2026', '1')`, days);
      const toDates = [
        "SET LOCAL datestyle TO DMY",
        "ALTER TABLE days ALTER at TYPE date USING at::date, ALTER n TYPE int USING n::int * 2",
      ];
      await postgres.query(desired, (await withNotedChanges(toDates)).join("; "));
      expect((await plan()).effects).toMatchObject([
        { isKnown: false, examples: [["05/12/2026", "2026-05-12"]] },
        { isKnown: true, examples: [["1", "2"]] },
      ]);

      // A table that is made anew may be another thing, of the same name.
      await setUp("", prices);
      await rememberMigration(databases(), await expectExactMigration());
      await postgres.query(current, "INSERT INTO products VALUES (30)");
      const anew = ["ALTER TABLE products DROP price", "ALTER TABLE products ADD price int"];
      await postgres.query(
        desired,
        (await withNotedChanges([...anew, "UPDATE products SET price = 0"])).join("; "),
      );
      expect((await plan()).effects).toMatchObject([
        { isKnown: false, examples: [["30.00", "30"]] },
      ]);

      // The last conversion is one that nobody has noted.
      await setUp(`${prices} INSERT INTO products VALUES (30)`, prices);
      await postgres.query(desired, (await withNotedChanges([convert])).join("; "));
      await postgres.query(
        desired,
        "ALTER TABLE products ALTER price TYPE numeric USING price / 100.0",
      );
      expect((await plan()).effects).toMatchObject([
        { isKnown: false, examples: [["30.00", "30.00"]] },
      ]);
    });

    test.each([
      ["price / 100.0", []],
      [
        "price / 10.0",
        [expect.stringContaining('SET "price" = (round("price" * 100))::integer / 10.0\nIf')],
      ],
    ])("says what %s leaves of a conversion in the former type", async (back, notes) => {
      await setUp(`${prices} INSERT INTO products VALUES (30)`, prices);
      const change = [
        "ALTER TABLE products ALTER price TYPE integer USING round(price * 100)",
        `ALTER TABLE products ALTER price TYPE numeric(10,2) USING ${back}`,
      ];
      await postgres.query(desired, (await withNotedChanges(change)).join("; "));
      expect(await plan()).toMatchObject({ statements: [], notes });
    });

    test("says which changes of rows a migration leaves out", async () => {
      const people = "CREATE TABLE people (id int, name text);";
      await setUp(`${people} INSERT INTO people VALUES (1, 'Ada Lovelace')`, people);
      const split = "UPDATE people SET first = (SELECT split_part(name, ' ', 1))";
      const choose = "UPDATE people SET is_member = true WHERE name IN (SELECT name FROM people)";
      const statements = [
        "INSERT INTO people VALUES (1, 'Example')",
        "INSERT INTO people VALUES ((SELECT max(id) FROM people), 'Example')",
        "CREATE TABLE backup AS SELECT * FROM people",
        "DROP TABLE backup",
        "UPDATE people SET name = 'Example 2' WHERE id = 1",
        "ALTER TABLE people ADD first text",
        split,
        "ALTER TABLE people ADD is_member bool",
        choose,
        "ALTER TABLE people ALTER id TYPE int USING id * 10",
        "ALTER TABLE people DROP name",
      ];
      await postgres.query(desired, (await withNotedChanges(statements)).join("; "));
      const planned = await plan();
      expect(planned.notes).toHaveLength(3);
      for (const filling of [split, choose]) {
        expect(planned.notes).toContainEqual(
          expect.stringContaining(
            `will be empty in production. A migration does not repeat the statement that has filled the rows of development:\n${filling}\nIt needs "name"`,
          ),
        );
      }
      const anew = 'UPDATE "public"."people" SET "id" = "id" * 10\nIf the rows';
      expect(planned.notes).toContainEqual(expect.stringContaining(anew));
      expect(planned.effects).toEqual([{ kind: "drops", object: '"name" of "people"', rows: 1 }]);
    });

    test.each([
      ["UPDATE orders SET state = 'paid' WHERE state = 'ok'", true],
      ["UPDATE orders SET state = 'paid' WHERE state = 'ok' AND id > 0 RETURNING id", true],
      ["UPDATE orders SET total = 9 WHERE code = 'A'", true],
      ["UPDATE settings SET fee = 7 WHERE id = 1", true],
      // For the triggers.
      ["UPDATE orders SET total = total", true],
      ["UPDATE settings SET fee = 7 WHERE id = 1; UPDATE settings SET fee = 5 WHERE id = 1", false],
      ["INSERT INTO orders VALUES (3, 'A', 9) ON CONFLICT (code) DO UPDATE SET total = 9", true],
      // Production has none of these, or others with these numbers.
      ["UPDATE orders SET state = 'paid' WHERE state = 'open'", false],
      ["UPDATE orders SET total = 5 WHERE code = 'A'", false],
      ["UPDATE orders SET total = 9 WHERE id = 1", false],
      ["INSERT INTO orders VALUES (1, 'B', 9) ON CONFLICT (id) DO UPDATE SET total = 9", false],
      ["INSERT INTO orders VALUES (1, 'B', 9) ON CONFLICT DO NOTHING", false],
      [
        "WITH listed (id) AS (VALUES (3), (4)) INSERT INTO orders SELECT id FROM listed RETURNING id",
        false,
      ],
    ])("says whether production needs %s: %s", async (change, isNeeded) => {
      const table = `CREATE TABLE orders (id int PRIMARY KEY, code text UNIQUE, total int, state text DEFAULT 'ok');
        INSERT INTO orders VALUES (1, 'A', 5), (2, 'C', 5);
        CREATE TABLE settings (id int PRIMARY KEY, fee int); INSERT INTO settings VALUES (1, 5);`;
      await setUp(table, table);
      await postgres.query(desired, (await withNotedChanges(change.split("; "))).join("; "));
      expect((await plan()).notes).toEqual(isNeeded ? [expect.stringContaining(change)] : []);
    });

    test.each([
      [
        `ALTER TABLE cards ADD bio text;
         UPDATE cards SET bio = people.bio FROM people WHERE people.id = cards.id`,
        "ALTER TABLE people DROP bio",
        ['It needs "bio"'],
      ],
      [
        `/* New */ CREATE TABLE teams AS SELECT DISTINCT team AS name FROM people;
         CREATE TABLE members (team text, id int);
         INSERT INTO members SELECT t.name, p.id FROM teams t JOIN people p ON p.team = t.name;
         UPDATE teams SET name = upper(name)`,
        "ALTER TABLE people DROP team, DROP bio",
        [
          'INSERT INTO "teams" SELECT DISTINCT',
          'p.team = t.name\nIt needs "team", which',
          "UPDATE teams",
        ],
      ],
      [
        "ALTER TABLE people ALTER bio TYPE text USING coalesce(bio, team)",
        "ALTER TABLE people DROP team",
        ["coalesce(bio, team)\nIf the rows of production need it too, run it there before"],
      ],
      [
        `ALTER TABLE people ADD half numeric;
         UPDATE people SET half = (SELECT id / 2)`,
        "ALTER TABLE people ALTER id TYPE numeric USING id / 100.0",
        ['half = (SELECT id / 2)\nLater, "id" got another name or type'],
      ],
      [
        `CREATE FUNCTION shout() RETURNS void LANGUAGE sql AS 'UPDATE cards SET id = id * 2';
         CREATE PROCEDURE tidy() LANGUAGE plpgsql AS 'BEGIN UPDATE people SET id = id * 2, bio = upper(bio) WHERE id > 0; END';
         SELECT now(), shout();
         CALL public.tidy()`,
        "ALTER TABLE people DROP team",
        ["SELECT now(), shout()", "CALL public.tidy()"],
      ],
      [
        `CREATE TABLE authors (id serial);
         DO $$ BEGIN INSERT INTO authors SELECT id FROM people; END $$;
         SELECT setval('authors_id_seq', max(id)) FROM authors`,
        "DROP TABLE people",
        ['It needs "people"', "SELECT setval"],
      ],
      [
        `ALTER TABLE people RENAME bio TO about;
         CREATE TABLE texts (id int, about text);
         INSERT INTO texts SELECT id, about FROM people`,
        "ALTER TABLE people DROP about",
        ['It needs "bio"'],
      ],
      [
        `ALTER TABLE people ADD about text;
         UPDATE people SET about = bio;
         CREATE TABLE texts (id int, about text);
         INSERT INTO texts SELECT id, about FROM people`,
        "ALTER TABLE people DROP bio, DROP about",
        ['It needs "bio"'],
      ],
      // What a statement overwrites may be needed until after the migration.
      [
        `ALTER TABLE people ADD initial text;
         UPDATE people SET initial = left(bio, 1);
         UPDATE people SET bio = substr(bio, 2)`,
        "ALTER TABLE people RENAME bio TO rest",
        ['substr(bio, 2)\nLater, "rest" got another name'],
      ],
      [
        `CREATE TABLE initials (text text);
         INSERT INTO initials SELECT left(bio, 1) FROM people;
         UPDATE people SET bio = substr(bio, 2)`,
        "ALTER TABLE people RENAME bio TO rest",
        ["INSERT INTO initials", 'substr(bio, 2)\nLater, "rest" got another name'],
      ],
      [
        `UPDATE people SET id = id + 1;
         ALTER TABLE people ALTER id TYPE int USING id * 10`,
        "ALTER TABLE people DROP team",
        ["id = id + 1", '"id" = "id" * 10'],
      ],
    ])("tells how rows of development got their values by %s", async (move, drop, texts) => {
      const tables =
        "CREATE TABLE people (id int, bio text, team text); CREATE TABLE cards (id int);";
      const rows = "INSERT INTO people VALUES (1, 'Poet', 'a'); INSERT INTO cards VALUES (1);";
      await setUp(tables + rows, tables);
      await rememberMigration(databases(), await plan());
      const statements = [...move.split(/;\n\s+/), drop];
      await postgres.query(desired, (await withNotedChanges(statements)).join("; "));
      const { notes } = await plan();
      expect(notes).toEqual(texts.map((text) => expect.stringContaining(text)));
    });

    test("counts what is lost with a part of a type, which a generated column uses, too", async () => {
      const table =
        "CREATE TABLE t (size size, width int GENERATED ALWAYS AS ((size).width) STORED);";
      await setUp(
        `CREATE TYPE size AS (width int, unit text); ${table} INSERT INTO t VALUES ((1, 'm'))`,
        `CREATE TYPE size AS (width int); ${table}`,
      );
      expect((await plan()).effects).toEqual([
        { kind: "drops", object: '"unit" of "size"', rows: 1 },
      ]);
    });

    const fresh = "CREATE TABLE fresh (price numeric(10,2), paid boolean, city text)";
    const replace = "DROP TABLE products; ALTER TABLE fresh RENAME TO products";
    test.each([
      `${fresh}; INSERT INTO fresh SELECT price * 2, paid, city FROM products; ${replace}`,
      `CREATE TABLE fresh AS SELECT price * 2 AS price, paid, city FROM products; ${replace}`,
      `ALTER TABLE products RENAME TO former; ${fresh}; ALTER TABLE fresh RENAME TO products;
        INSERT INTO products SELECT price * 2, paid, city FROM former; DROP TABLE former`,
      `MERGE INTO products p USING products o ON o.city = p.city WHEN MATCHED THEN UPDATE SET price = p.price * 2;
        ${fresh}; INSERT INTO fresh TABLE products; ${replace}`,
    ])("tells how values changed on the way into a new table, by %s", async (change) => {
      await setUp("", prices);
      await rememberMigration(databases(), await expectExactMigration());
      await postgres.query(current, "INSERT INTO products VALUES (30, true, 'Rom')");
      await postgres.query(desired, (await withNotedChanges(change.split(/;\s+/))).join("; "));
      const note = /rows of development:\n.*price \* 2.*\n/;
      expect((await plan()).notes).toEqual([expect.stringMatching(note)]);
    });

    test.each([
      "CREATE TABLE fresh AS SELECT price, paid, upper(city) AS town FROM products",
      `ALTER TABLE products ADD town text; UPDATE products SET town = upper(city); ALTER TABLE products DROP city;
        CREATE TABLE fresh AS SELECT price, paid, town FROM products`,
    ])("tells to keep what the rows of a new table were made of by %s", async (make) => {
      await setUp(`${prices} INSERT INTO products VALUES (30, true, 'Rom')`, prices);
      const change = [...make.split(/;\s+/), ...replace.split("; ")];
      await postgres.query(desired, (await withNotedChanges(change)).join("; "));
      const { notes, leftOut } = await plan();
      expect(notes).toContainEqual(expect.stringContaining('It needs "city", which'));
      expect(leftOut).toMatchObject([{ isTooLate: true }]);
    });

    test("does not name what was also done in production", async () => {
      await setUp(`${prices} INSERT INTO products VALUES (30, true, 'Rom')`, prices);
      const raise = (await withNotedChanges(["UPDATE products SET price = price * 2"])).join("; ");
      await postgres.query(desired, `${raise}; ${raise}`);
      expect((await plan()).notes).toHaveLength(2);
      await postgres.query(current, raise);
      expect((await plan()).notes).toHaveLength(1);
      await postgres.query(current, raise);
      expect((await plan()).notes).toEqual([]);
    });

    test("names no change of a former migration again after an undo in development, or a redo", async () => {
      await setUp(`${prices} INSERT INTO products VALUES (30, true, 'Rom')`, prices);
      await rememberMigration(databases(), await expectExactMigration());
      const [before, newest] = [await postgres.createDatabase(desired), desired];
      const statements = [
        "UPDATE products SET price = price * 2",
        "ALTER TABLE products ALTER price TYPE numeric(10,2) USING price * 100",
      ];
      const raise = (await withNotedChanges(statements)).join("; ");
      await postgres.query(desired, raise);
      const raised = await postgres.createDatabase(desired);
      await postgres.query(desired, "ALTER TABLE products ADD note text");
      const planned = await expectExactMigration();
      expect(planned.notes).toHaveLength(2);
      await rememberMigration(databases(), planned);

      desired = raised;
      expect((await plan()).notes).toEqual([]);
      desired = before;
      await postgres.query(desired, raise);
      expect((await plan()).notes).toEqual([]);
      await postgres.query(desired, raise);
      expect((await plan()).notes).toHaveLength(2);
      desired = newest;
      await postgres.query(desired, raise);
      expect((await plan()).notes).toHaveLength(2);
    });

    test("still knows a change of a former migration when it was reviewed between undo and redo", async () => {
      await setUp(`${prices} INSERT INTO products VALUES (30, true, 'Rom')`, prices);
      await rememberMigration(databases(), await expectExactMigration());
      await postgres.query(desired, "ALTER TABLE products ADD note text");
      const before = await postgres.createDatabase(desired);
      const raise = (await withNotedChanges(["UPDATE products SET price = price * 2"])).join("; ");
      await postgres.query(desired, raise);
      const planned = await expectExactMigration();
      expect(planned.notes).toHaveLength(1);
      await rememberMigration(databases(), planned);
      desired = before;
      const review = await plan();
      expect([review.statements, review.notes]).toEqual([[], []]);
      await rememberMigration(databases(), review);
      await postgres.query(desired, raise);
      const redone = await plan();
      expect(redone.notes).toEqual([]);
      await rememberMigration(databases(), redone);
      expect((await plan()).notes).toEqual([]);
    });

    test("leaves to the next migration what development has changed while one ran", async () => {
      await setUp(`${prices} INSERT INTO products VALUES (30, true, 'Rom')`, prices);
      await rememberMigration(databases(), await expectExactMigration());
      await postgres.query(desired, "ALTER TABLE products ADD note text");
      const planned = await expectExactMigration();
      const fill = [
        "ALTER TABLE products ADD cents int",
        "UPDATE products SET cents = price * 100",
      ];
      await postgres.query(desired, (await withNotedChanges(fill)).join("; "));
      await rememberMigration(databases(), planned);
      await expectExactMigration();
      expect(await postgres.query(current, "SELECT cents FROM products")).toEqual([
        { cents: 3000 },
      ]);
    });

    test("knows what to rename back after an undo in development while a migration ran", async () => {
      await setUp("", prices);
      await rememberMigration(databases(), await expectExactMigration());
      await postgres.query(current, "INSERT INTO products VALUES (30, true, 'Rom')");
      const before = await postgres.createDatabase(desired);
      const raise = (await withNotedChanges(["UPDATE products SET price = price * 2"])).join("; ");
      const rename = "ALTER TABLE products RENAME TO goods; ALTER TABLE goods RENAME city TO town";
      await postgres.query(desired, `${raise}; ${rename}`);
      const planned = await expectExactMigration();
      expect(planned.notes).toHaveLength(1);
      desired = before;
      await rememberMigration(databases(), planned);
      await expectExactMigration();
      expect(await postgres.query(current, "SELECT city FROM products")).toEqual([{ city: "Rom" }]);
      // A redo. Production has had that change.
      await postgres.query(desired, raise);
      expect((await plan()).notes).toEqual([]);
    });

    test.each(refusedChanges)("refuses %#: %s", async (currentSql, desiredSql, reason) => {
      await setUp(currentSql, desiredSql);
      const error = await plan().catch((thrown: unknown) => thrown);
      expect(error).toBeInstanceOf(NotImplementedMigrationError);
      expect((error as Error).message).toContain(reason);
    });

    test("does not ask to run a limit before amounts are converted", async () => {
      const products = "CREATE TABLE products (price numeric(10,2));";
      await setUp(`${products} INSERT INTO products VALUES (30)`, products);
      const statements = [
        "ALTER TABLE products ALTER price TYPE numeric(10,2) USING price * 100",
        "UPDATE products SET price = 10000 WHERE price < 10000",
        "ALTER TABLE products ALTER price TYPE integer",
      ];
      await postgres.query(desired, (await withNotedChanges(statements)).join("; "));
      expect((await plan()).notes).toEqual([expect.stringContaining("run it after the migration")]);
    });

    const cents = "ALTER TABLE products ALTER price TYPE integer USING round(price * 100)";
    test.each([
      ["integer", "price", [], "Run it in production, too"],
      ["numeric(10,2)", "price", [cents], "Do not run it in production yet"],
      ["integer", "price", [cents], "Do not run it in production yet"],
      [
        "integer",
        "cost",
        ["ALTER TABLE products RENAME price TO cost"],
        "Do not run it in production yet",
      ],
    ])(
      "tells for an %s %s after %j what to do about a new limit",
      async (type, name, before, advice) => {
        const products = `CREATE TABLE products (price ${type});`;
        await setUp(`${products} INSERT INTO products VALUES (30)`, products);
        const limit = [
          `UPDATE products SET ${name} = 10000 WHERE ${name} < 10000`,
          `ALTER TABLE products ADD CHECK (${name} >= 10000)`,
        ];
        await postgres.query(desired, (await withNotedChanges([...before, ...limit])).join("; "));
        await expect(plan()).rejects.toThrow(advice);
      },
    );

    const anew = "ALTER TABLE t DROP b; ALTER TABLE t ADD b text;";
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
      await setUp(`CREATE TABLE t (${inProduction || columns})`, `CREATE TABLE t (${columns})`);
      await postgres.query(desired, change);
      expect((await plan()).notes).toEqual(note ? [expect.stringContaining(note)] : []);
    });

    test.each([
      ["b int, a text", "ALTER TABLE t DROP a; ALTER TABLE t ADD c text; ALTER TABLE t ADD a text"],
      // In development, a was replaced before.
      ["a text, b int", "ALTER TABLE t RENAME a TO c; ALTER TABLE t ADD a text"],
    ])("refuses to guess which column of %s has the values after %s", async (columns, change) => {
      await setUp(`CREATE TABLE t (${columns})`, "CREATE TABLE t (b int, a text)");
      await postgres.query(desired, change);
      await expect(plan()).rejects.toThrow(
        "Column c of public.t is new in development, and may be",
      );
      await postgres.query(current, "ALTER TABLE t RENAME a TO c");
      expect((await plan()).notes).toEqual([]);
    });

    test("converts epoch milliseconds to timestamps, and marks the conversion", async () => {
      await setUp(
        "CREATE TABLE t (at bigint); INSERT INTO t VALUES (1700000000123)",
        "CREATE TABLE t (at timestamptz DEFAULT now())",
      );
      const { statements } = await expectExactMigration();
      expect(statements.map(({ type }) => type)).toEqual(["destructive", "additive", "additive"]);
      expect(await postgres.query(current, "TABLE t")).toEqual([{ at: new Date(1700000000123) }]);
    });

    const identity = "GENERATED BY DEFAULT AS IDENTITY";
    test.each([
      ["serial", `int ${identity}`, 4],
      [`int ${identity}`, "serial", 4],
      [`int ${identity}`, `bigint ${identity}`, 1],
      ["int", "bigserial", 4],
      ["text", `int ${identity} (START 100)`, 100],
      ["int", `int ${identity} (INCREMENT -1 MAXVALUE 9)`, 1],
    ])("a column that turns from %s into %s counts on at %i", async (from, to, id) => {
      await setUp(
        `CREATE TABLE "it's" ("Id" ${from}); INSERT INTO "it's" VALUES (2), (3)`,
        `CREATE TABLE "it's" ("Id" ${to})`,
      );
      await expectExactMigration();
      const insert = `INSERT INTO "it's" DEFAULT VALUES RETURNING "Id"::int AS id`;
      expect(await postgres.query(current, insert)).toEqual([{ id }]);
    });

    test("leaves schemas alone that are not selected", async () => {
      await setUp("CREATE SCHEMA extra; CREATE TABLE extra.t (id serial)", "");
      expect((await plan({ includeSchemas: ["public"] })).statements).toEqual([]);
      expect((await plan({ excludeSchemas: ["extra"] })).statements).toEqual([]);
      await postgres.query(desired, "CREATE SCHEMA other; CREATE TABLE other.t ()");
      await postgres.query(desired, "CREATE SCHEMA neon_auth; CREATE TABLE neon_auth.t ()");
      expect(await plan({ includeSchemas: ["public"] })).toMatchObject({
        statements: [],
        notes: [expect.stringContaining("Production does not get other.t:")],
      });

      // Not even a rename: the tables may belong to a service, such as that of the sign-in.
      const table = "CREATE SCHEMA extra; CREATE TABLE extra.t (id int, a int, b int);";
      const index = "CREATE INDEX i ON extra.t (b);";
      await setUp(table + index, `${table + index} ALTER TABLE extra.t RENAME a TO c`);
      expect((await plan({ includeSchemas: ["public"] })).statements).toEqual([]);
      await setUp(table + index, `${table + index} ALTER INDEX extra.i RENAME TO j`);
      expect((await plan({ includeSchemas: ["public"] })).statements).toEqual([]);
    });

    test("finds rows that would refer to nothing in a schema that is not selected", async () => {
      const users = "CREATE SCHEMA extra; CREATE TABLE extra.users (id text PRIMARY KEY);";
      await setUp(
        `${users} CREATE TABLE t (a text); INSERT INTO t VALUES ('gone')`,
        `${users} CREATE TABLE t (a text CONSTRAINT c REFERENCES extra.users)`,
      );
      await expect(plan({ includeSchemas: ["public"] })).rejects.toThrow(
        'Constraint "c" of "t" refers to rows that production does not have',
      );
    });

    test("names the side that could not be read", async () => {
      await setUp("", "");
      await expect(plan({ desiredDatabaseUrl: postgres.url("missing") })).rejects.toMatchObject({
        message: "Failed to introspect desired database schema",
        cause: { message: 'database "missing" does not exist' },
      });
    });
  });
});

test("requires PostgreSQL 14", () => {
  assertSupportedVersion(140_000);
  expect(() => assertSupportedVersion(139_999)).toThrow("server version 139999 is not supported");
});
