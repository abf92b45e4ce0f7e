import { afterAll, beforeAll, expect, test } from "vitest";
import { newestPostgres } from "#testing/postgres.ts";
import { withNotedChanges } from "./data-changes.ts";
import { rememberMigration } from "./plan-migration.ts";
import { replacedValues } from "./test-support/cases.ts";
import { TwoDatabases } from "./test-support/two-databases.ts";

const db = new TwoDatabases(newestPostgres);
beforeAll(() => db.start());
afterAll(() => db.postgres.stop());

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
  await db.setUp("", prices);
  await rememberMigration(db.request(), await db.migrate());
  await db.production("INSERT INTO products VALUES (30, true, 'Rom')");
  await db.develop(change);
  const { effects } = await db.migrate();
  expect(effects).toEqual(
    examples.map((example) => expect.objectContaining({ isKnown: true, examples: [example] })),
  );
  expect(await db.production("TABLE products")).toEqual([rows]);
});

test.each(replacedValues)("replaces %s", async (_, before, value, change, after) => {
  await db.setUp(`${before} INSERT INTO t VALUES (${value})`, before);
  await db.develop(change);
  const { statements, notes, effects } = await db.migrate();
  expect(notes).toEqual([]);
  // Filling empty values drops nothing, and converts nothing.
  expect(statements.some(({ type }) => type === "destructive")).toBe(value !== "NULL");
  // The user sees it before.
  const examples = [[value === "NULL" ? null : value.slice(1, -1), after]];
  expect(effects).toMatchObject([{ kind: "converts", isKnown: true, examples }]);
  expect(await db.production("TABLE t")).toEqual([{ v: after }]);
});

test("tells which counters production does not set, unless it is further on", async () => {
  const sequences = "CREATE SEQUENCE bills; CREATE SEQUENCE orders; CREATE TABLE t (id serial);";
  await db.setUp(`${sequences} SELECT setval('orders', 80)`, sequences);
  const statements = [
    "ALTER SEQUENCE bills RESTART WITH 5000",
    "SELECT setval('public.orders', 3)",
    "SELECT setval(pg_get_serial_sequence('t', 'id'), 9)",
  ];
  await db.develop(statements);
  const needed = [statements[0]!, statements[2]!];
  expect((await db.plan()).notes).toEqual(needed.map((sql) => expect.stringContaining(sql)));
  await db.production(needed.join("; "));
  expect((await db.plan()).notes).toEqual([]);

  const orders = 'CREATE TABLE "Orders" (id int GENERATED ALWAYS AS IDENTITY);';
  await db.setUp(orders, orders);
  const restart = 'ALTER TABLE "Orders" ALTER id RESTART WITH 1000';
  const missing = "ALTER TABLE IF EXISTS missing ALTER id RESTART WITH 5";
  await db.develop([missing, restart]);
  expect((await db.plan()).notes).toEqual([expect.stringContaining(restart)]);
});

test("gives rows what they had in development from the start, and sequences their first number", async () => {
  const table = "CREATE TABLE t (id int, name text); INSERT INTO t VALUES (1, 'Ada');";
  await db.setUp(table, table);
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
  await db.develop(statements);
  const { notes } = await db.migrate();
  expect(notes).toEqual([
    expect.stringContaining("If note is that column"),
    // Nobody can calculate that any more.
    expect.stringContaining("UPDATE t SET code = make()"),
  ]);
  const query = `INSERT INTO bills DEFAULT VALUES;
    SELECT joined::text, note, at = current_date AS "isToday", rank, level, is_active, plan, points::int, label, number, bills.id
    FROM t, bills`;
  expect(await db.production(query)).toEqual([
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
  ["UPDATE t SET plan = 'admin' WHERE email = 'Ada@x.org'"],
  // Made from what was hidden from development.
  ["UPDATE t SET email = 'user' || id || '@example.com'", "UPDATE t SET plan = lower(email)"],
  // Another owner's number in production, and a table that comes without its rows.
  ["UPDATE t SET owner_id = 'x1'"],
  ["UPDATE t SET city = split_part(email, '@', 2)"],
])("leaves new columns empty that only suit the rows of development: %s", async (...changes) => {
  const table = "CREATE TABLE t (id int PRIMARY KEY, email text UNIQUE);";
  await db.setUp(`${table} INSERT INTO t VALUES (1, 'Ada@x.org')`, table);
  const add = [
    "CREATE TABLE cities (name text PRIMARY KEY)",
    "ALTER TABLE t ADD plan text, ADD owner_id text, ADD city text REFERENCES cities",
  ];
  await db.develop([...add, ...changes]);
  const { notes } = await db.migrate();
  expect(notes).toEqual(changes.map((sql) => expect.stringContaining(sql)));
  expect(await db.production("TABLE t")).toEqual([
    { id: 1, email: "Ada@x.org", plan: null, owner_id: null, city: null },
  ]);
});

test("gives rows what their state decides, and nothing that was meant for a name", async () => {
  const table = "CREATE TABLE t (nom text, state text, role text);";
  const rows =
    "('Ada', 'ok', 'user'), ('Ada', 'new', NULL), ('Eve', 'ok', NULL), ('Tom', 'new', NULL)";
  await db.setUp(`${table} INSERT INTO t VALUES ${rows}`, table);
  const meant = [
    "UPDATE t SET is_chief = CASE WHEN lower(nom) = 'ada' THEN true ELSE false END",
    "UPDATE t SET role = 'admin' WHERE nom = 'Ada'",
    "UPDATE t SET is_owner = true WHERE nom ILIKE 'ada%' OR split_part(nom, ' ', 1) = 'Ada'",
  ];
  await db.develop([
    "ALTER TABLE t ADD is_active boolean, ADD is_chief boolean, ADD is_owner boolean, ADD kind text",
    "UPDATE t SET is_active = (state = 'ok')",
    "UPDATE t SET kind = CASE WHEN nom IS NULL THEN 'guest' ELSE 'member' END",
    ...meant,
    "UPDATE t SET role = 'user' WHERE role IS NULL",
    "ALTER TABLE t ALTER role SET NOT NULL",
  ]);
  const { notes } = await db.migrate();
  expect(notes).toEqual(expect.arrayContaining(meant));
  const others = { is_chief: null, is_owner: null, kind: "member", role: "user" };
  const query = `SELECT DISTINCT is_active, ${Object.keys(others).join(", ")} FROM t ORDER BY 1`;
  expect(await db.production(query)).toEqual([
    { is_active: false, ...others },
    { is_active: true, ...others },
  ]);
});

test("fills new columns from a value before that is converted", async () => {
  const table = "CREATE TABLE t (address jsonb);";
  const row = `INSERT INTO t VALUES ('{"city": "Ulm", "street": "Weg 2"}');`;
  await db.setUp(table + row, table);
  const changes = [
    "ALTER TABLE t ADD city text",
    "UPDATE t SET city = address ->> 'city'",
    "ALTER TABLE t ALTER address TYPE text USING address ->> 'street'",
    "ALTER TABLE t ADD area text, ADD letters int GENERATED ALWAYS AS (length(address)) STORED",
    "UPDATE t SET area = left(address, 3)",
  ];
  await db.develop(changes);
  await db.migrate();
  const filled = { address: "Weg 2", city: "Ulm", letters: 5, area: "Weg" };
  expect(await db.production("TABLE t")).toMatchObject([filled]);
});

test("fills new columns from a value before that is filled itself", async () => {
  const table = "CREATE TABLE t (note text);";
  await db.setUp(`${table} INSERT INTO t VALUES (NULL)`, table);
  await db.develop([
    "ALTER TABLE t ADD title text",
    "UPDATE t SET title = upper(note)",
    "UPDATE t SET note = 'none' WHERE note IS NULL",
    "ALTER TABLE t ALTER note SET NOT NULL",
  ]);
  await db.migrate();
  expect(await db.production("TABLE t")).toEqual([{ note: "none", title: null }]);
});

test("makes no code of another random one than the row has", async () => {
  const table = "CREATE TABLE t (id int);";
  await db.setUp(`${table} INSERT INTO t VALUES (1)`, table);
  const shorten = "UPDATE t SET code = left(token::text, 8)";
  await db.develop([
    "ALTER TABLE t ADD token uuid, ADD code text",
    "UPDATE t SET token = gen_random_uuid()",
    shorten,
  ]);
  expect((await db.migrate()).notes).toEqual([expect.stringContaining(shorten)]);
  const query = "SELECT token IS NULL AS token, code IS NULL AS code FROM t";
  expect(await db.production(query)).toEqual([{ token: false, code: true }]);
});

test.each([
  ["ALTER TABLE t ADD code varchar(4)", "UPDATE t SET code = upper(name)"],
  ["ALTER TABLE t ALTER name TYPE varchar(4) USING upper(name)"],
])("cuts off nothing that is too long: %s", async (...changes) => {
  const table = "CREATE TABLE t (name text);";
  await db.setUp(`${table} INSERT INTO t VALUES ('Ada'), ('Grace')`, table);
  await db.develop(changes);
  await expect(db.plan()).rejects.toThrow("too long in 1 row in production, for example 'GRACE'");
});

test.each(["ALTER TABLE t ADD UNIQUE (slug)", "CREATE UNIQUE INDEX ON t (lower(slug))"])(
  "asks for no row to be deleted where a new column has the same value twice: %s",
  async (rule) => {
    const table = "CREATE TABLE t (title text);";
    await db.setUp(`${table} INSERT INTO t VALUES ('Tea'), ('Tea')`, table);
    await db.develop(["ALTER TABLE t ADD slug text", "UPDATE t SET slug = lower(title)", rule]);
    await expect(db.plan()).rejects.toThrow('for example "tea". Fill the new column');
  },
);

test("tells of a column that was dropped and added anew, and filled with examples", async () => {
  const table = "CREATE TABLE t (id int, stock int);";
  await db.setUp("", table);
  await rememberMigration(db.request(), await db.migrate());
  await db.production("INSERT INTO t VALUES (1, 5), (2, 6)");
  await db.develop([
    "ALTER TABLE t DROP stock",
    "ALTER TABLE t ADD stock int",
    "UPDATE t SET stock = 100 WHERE id = 1",
  ]);
  expect((await db.plan()).notes).toEqual([expect.stringContaining("keeps the former values")]);
});

test("shows the value that all rows get in a new column", async () => {
  const table = "CREATE TABLE t (id int); INSERT INTO t VALUES (1);";
  await db.setUp(table, table);
  const changes = ["ALTER TABLE t ADD password text", "UPDATE t SET password = 'test'"];
  await db.develop(changes);
  expect((await db.plan()).effects).toMatchObject([{ examples: [[null, "test"]] }]);
});

test.each([
  ["UPDATE t SET state = '1' WHERE state = 'ok'", "ALTER TABLE t ADD CHECK (state = '1')"],
  ["UPDATE t SET state = '1'", "ALTER TABLE t ALTER state TYPE int USING state::int"],
  ["UPDATE t SET state = '1'", "ALTER TABLE t ALTER state TYPE varchar(1)"],
  ["UPDATE t SET kind = (SELECT max(state) FROM t)", "ALTER TABLE t ALTER kind SET NOT NULL"],
  // Production still has the addresses that were hidden here.
  [
    "UPDATE t SET mail = 'x';\nUPDATE t SET reply = mail WHERE reply IS NULL",
    "ALTER TABLE t ALTER reply SET NOT NULL",
  ],
])("names the statements %s by which development has made its rows fit %s", async (sql, change) => {
  const table = "CREATE TABLE t (state text, mail text, reply text);";
  await db.setUp(`${table} INSERT INTO t VALUES ('ok', 'ada@x.org')`, table);
  await db.develop(["ALTER TABLE t ADD kind text", ...sql.split(";\n"), change]);
  await expect(db.plan()).rejects.toThrow(`:\n${sql}`);
});

test("asks whether values are right whose conversion nobody knows", async () => {
  await db.setUp(`${prices} INSERT INTO products VALUES (30), (80)`, prices);
  const convert = "ALTER TABLE products ALTER price TYPE integer USING round(price * 100)";
  await db.development(convert);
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
  expect((await db.plan()).effects).toEqual([effect]);

  // Here it would apply, but the values were already others.
  await db.setUp(`${prices} INSERT INTO products VALUES (30), (80)`, prices);
  const statements = ["UPDATE products SET price = price * 2", convert];
  await db.develop(statements);
  expect((await db.plan()).effects).toMatchObject([
    { isKnown: false, examples: [["30.00", "3000"], {}] },
  ]);

  // Of several values, those that change tell most.
  const states =
    "CREATE TYPE state AS ENUM ('asked', 'new', 'old'); CREATE TABLE orders (state state);";
  await db.setUp(`${states} INSERT INTO orders VALUES ('asked'), ('new'), ('old')`, states);
  const withoutNew = [
    "ALTER TYPE state RENAME TO former",
    "CREATE TYPE state AS ENUM ('asked', 'old')",
    "ALTER TABLE orders ALTER state TYPE state USING replace(state::text, 'new', 'asked')::state",
    "DROP TYPE former",
  ];
  await db.develop(withoutNew);
  expect((await db.plan()).effects).toMatchObject([
    { isKnown: true, examples: [["new", "asked"]] },
  ]);

  // The user was told to run the first one in production, too, and nobody knows whether he did.
  await db.setUp(`${prices} INSERT INTO products VALUES (30)`, prices);
  const toCents = "ALTER TABLE products ALTER price TYPE numeric(10,2) USING price * 100";
  await db.develop([toCents]);
  expect((await db.plan()).notes).toEqual([expect.stringContaining(toCents)]);
  const toInteger = "ALTER TABLE products ALTER price TYPE integer";
  await db.develop([toInteger]);
  expect((await db.plan()).effects).toMatchObject([
    { isKnown: false, examples: [["30.00", "30"]] },
  ]);

  // Production reads 05/12 as a day in May.
  const days = "CREATE TABLE days (at text, n text);";
  await db.setUp(`${days} INSERT INTO days VALUES ('05/12/2026', '1')`, days);
  const toDates = [
    "SET LOCAL datestyle TO DMY",
    "ALTER TABLE days ALTER at TYPE date USING at::date, ALTER n TYPE int USING n::int * 2",
  ];
  await db.develop(toDates);
  expect((await db.plan()).effects).toMatchObject([
    { isKnown: false, examples: [["05/12/2026", "2026-05-12"]] },
    { isKnown: true, examples: [["1", "2"]] },
  ]);

  // A table that is made anew may be another thing, of the same name.
  await db.setUp("", prices);
  await rememberMigration(db.request(), await db.migrate());
  await db.production("INSERT INTO products VALUES (30)");
  const anew = ["ALTER TABLE products DROP price", "ALTER TABLE products ADD price int"];
  await db.develop([...anew, "UPDATE products SET price = 0"]);
  expect((await db.plan()).effects).toMatchObject([
    { isKnown: false, examples: [["30.00", "30"]] },
  ]);

  // The last conversion is one that nobody has noted.
  await db.setUp(`${prices} INSERT INTO products VALUES (30)`, prices);
  await db.develop([convert]);
  await db.development("ALTER TABLE products ALTER price TYPE numeric USING price / 100.0");
  expect((await db.plan()).effects).toMatchObject([
    { isKnown: false, examples: [["30.00", "30.00"]] },
  ]);
});

test.each([
  ["price / 100.0", []],
  ["price / 10.0", ["round(price * 100)", "price / 10.0"]],
])("says what %s leaves of a conversion in the former type", async (back, notes) => {
  await db.setUp(`${prices} INSERT INTO products VALUES (30)`, prices);
  await db.develop([
    "ALTER TABLE products ALTER price TYPE integer USING round(price * 100)",
    `ALTER TABLE products ALTER price TYPE numeric(10,2) USING ${back}`,
  ]);
  expect(await db.plan()).toMatchObject({
    statements: [],
    notes: notes.map((using) => expect.stringContaining(using)),
  });
});

test("says which changes of rows a migration leaves out", async () => {
  const people = "CREATE TABLE people (id int, name text);";
  await db.setUp(
    `${people} INSERT INTO people VALUES (1, 'Ada Lovelace'), (2, 'Grace Hopper')`,
    people,
  );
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
  await db.develop(statements);
  const planned = await db.plan();
  expect(planned.notes).toEqual(
    [split, choose, "USING id * 10"].map((sql) => expect.stringContaining(sql)),
  );
  expect(planned.leftOut.map(({ lost }) => lost)).toEqual([['"name"'], ['"name"'], []]);
  expect(planned.effects).toEqual([{ kind: "drops", object: '"name" of "people"', rows: 2 }]);
});

test.each([
  ["UPDATE orders SET state = 'paid' WHERE state = 'ok'", true],
  ["UPDATE orders SET state = 'paid' WHERE state = 'ok' AND id > 0 RETURNING id", true],
  ["UPDATE orders SET total = 9 WHERE code = 'A'", true],
  ["UPDATE settings SET fee = 7 WHERE id = 1", true],
  // For the triggers.
  ["UPDATE orders SET total = total", true],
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
  await db.setUp(table, table);
  await db.develop([change]);
  expect((await db.plan()).notes).toEqual(isNeeded ? [expect.stringContaining(change)] : []);
});

test.each([
  [
    `ALTER TABLE cards ADD bio text;
     UPDATE cards SET bio = people.bio FROM people WHERE people.id = cards.id;
     ALTER TABLE people DROP bio`,
    ["UPDATE cards"],
  ],
  // A new table that has its rows from another new one.
  [
    `/* New */ CREATE TABLE teams AS SELECT DISTINCT team AS name FROM people;
     CREATE TABLE members (team text, id int);
     INSERT INTO members SELECT t.name, p.id FROM teams t JOIN people p ON p.team = t.name;
     UPDATE teams SET name = upper(name);
     ALTER TABLE people DROP team, DROP bio`,
    ['INSERT INTO "teams" SELECT DISTINCT', "INSERT INTO members", "UPDATE teams"],
  ],
  [
    `CREATE FUNCTION shout() RETURNS void LANGUAGE sql AS 'UPDATE cards SET id = id * 2';
     CREATE PROCEDURE tidy() LANGUAGE plpgsql AS 'BEGIN UPDATE people SET id = id * 2, bio = upper(bio) WHERE id > 0; END';
     SELECT now(), shout();
     CALL public.tidy()`,
    ["SELECT now(), shout()", "CALL public.tidy()"],
  ],
  [
    `CREATE TABLE authors (id serial);
     DO $$ BEGIN INSERT INTO authors SELECT id FROM people; END $$;
     SELECT setval('authors_id_seq', max(id)) FROM authors;
     DROP TABLE people`,
    ["DO $$", "SELECT setval"],
  ],
  // What another table got was prepared in a column that is gone, too.
  [
    `ALTER TABLE people ADD about text;
     UPDATE people SET about = upper(bio);
     CREATE TABLE texts (id int, about text);
     INSERT INTO texts SELECT id, about FROM people;
     ALTER TABLE people DROP bio, DROP about`,
    ["UPDATE people", "INSERT INTO texts"],
  ],
])("tells how rows of development got their values by %s", async (statements, texts) => {
  const tables = "CREATE TABLE people (id int, bio text, team text); CREATE TABLE cards (id int);";
  const rows = "INSERT INTO people VALUES (1, 'Poet', 'a'); INSERT INTO cards VALUES (1);";
  await db.setUp(tables + rows, tables);
  await rememberMigration(db.request(), await db.plan());
  await db.develop(statements.split(/;\n\s+/));
  const { notes } = await db.plan();
  expect(notes).toEqual(texts.map((text) => expect.stringContaining(text)));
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
  await db.setUp("", prices);
  await rememberMigration(db.request(), await db.migrate());
  await db.production("INSERT INTO products VALUES (30, true, 'Rom')");
  await db.develop(change.split(/;\s+/));
  expect((await db.plan()).notes).toContainEqual(expect.stringContaining("price * 2"));
});

test("does not name what was also done in production", async () => {
  await db.setUp(`${prices} INSERT INTO products VALUES (30, true, 'Rom')`, prices);
  const raise = (await withNotedChanges(["UPDATE products SET price = price * 2"])).join("; ");
  await db.development(`${raise}; ${raise}`);
  expect((await db.plan()).notes).toHaveLength(2);
  await db.production(raise);
  expect((await db.plan()).notes).toHaveLength(1);
  await db.production(raise);
  expect((await db.plan()).notes).toEqual([]);
});

test("fills a column once production has had what its source was changed by", async () => {
  await db.setUp(`${prices} INSERT INTO products VALUES (30, true, ' Rom')`, prices);
  const tidy = "UPDATE products SET city = trim(city)";
  await db.develop([
    tidy,
    "ALTER TABLE products ADD code text",
    "UPDATE products SET code = upper(city)",
    "ALTER TABLE products ALTER code SET NOT NULL",
  ]);
  await expect(db.plan()).rejects.toThrow(tidy);
  await db.production((await withNotedChanges([tidy])).join("; "));
  await db.migrate();
  expect(await db.production("SELECT code FROM products")).toEqual([{ code: "ROM" }]);
});

test("names no change of a former migration again after an undo in development, or a redo", async () => {
  await db.setUp(`${prices} INSERT INTO products VALUES (30, true, 'Rom')`, prices);
  await rememberMigration(db.request(), await db.migrate());
  const [before, newest] = [await db.postgres.createDatabase(db.desired), db.desired];
  const statements = [
    "UPDATE products SET price = price * 2",
    "ALTER TABLE products ALTER price TYPE numeric(10,2) USING price * 100",
  ];
  const raise = (await withNotedChanges(statements)).join("; ");
  await db.development(raise);
  const raised = await db.postgres.createDatabase(db.desired);
  await db.development("ALTER TABLE products ADD note text");
  const planned = await db.migrate();
  expect(planned.notes).toHaveLength(2);
  await rememberMigration(db.request(), planned);

  db.desired = raised;
  expect((await db.plan()).notes).toEqual([]);
  db.desired = before;
  await db.development(raise);
  expect((await db.plan()).notes).toEqual([]);
  await db.development(raise);
  expect((await db.plan()).notes).toHaveLength(2);
  db.desired = newest;
  await db.development(raise);
  expect((await db.plan()).notes).toHaveLength(2);
});

test("still knows a change of a former migration when it was reviewed between undo and redo", async () => {
  await db.setUp(`${prices} INSERT INTO products VALUES (30, true, 'Rom')`, prices);
  await rememberMigration(db.request(), await db.migrate());
  await db.development("ALTER TABLE products ADD note text");
  const before = await db.postgres.createDatabase(db.desired);
  const raise = (await withNotedChanges(["UPDATE products SET price = price * 2"])).join("; ");
  await db.development(raise);
  const planned = await db.migrate();
  expect(planned.notes).toHaveLength(1);
  await rememberMigration(db.request(), planned);
  db.desired = before;
  const review = await db.plan();
  expect([review.statements, review.notes]).toEqual([[], []]);
  await rememberMigration(db.request(), review);
  await db.development(raise);
  const redone = await db.plan();
  expect(redone.notes).toEqual([]);
  await rememberMigration(db.request(), redone);
  expect((await db.plan()).notes).toEqual([]);
});

test("leaves to the next migration what development has changed while one ran", async () => {
  await db.setUp(`${prices} INSERT INTO products VALUES (30, true, 'Rom')`, prices);
  await rememberMigration(db.request(), await db.migrate());
  await db.development("ALTER TABLE products ADD note text");
  const planned = await db.migrate();
  const fill = ["ALTER TABLE products ADD cents int", "UPDATE products SET cents = price * 100"];
  await db.develop(fill);
  await rememberMigration(db.request(), planned);
  await db.migrate();
  expect(await db.production("SELECT cents FROM products")).toEqual([{ cents: 3000 }]);
});

test("knows what to rename back after an undo in development while a migration ran", async () => {
  await db.setUp("", prices);
  await rememberMigration(db.request(), await db.migrate());
  await db.production("INSERT INTO products VALUES (30, true, 'Rom')");
  const before = await db.postgres.createDatabase(db.desired);
  const raise = (await withNotedChanges(["UPDATE products SET price = price * 2"])).join("; ");
  const rename = "ALTER TABLE products RENAME TO goods; ALTER TABLE goods RENAME city TO town";
  await db.development(`${raise}; ${rename}`);
  const planned = await db.migrate();
  expect(planned.notes).toHaveLength(1);
  db.desired = before;
  await rememberMigration(db.request(), planned);
  await db.migrate();
  expect(await db.production("SELECT city FROM products")).toEqual([{ city: "Rom" }]);
  // A redo. Production has had that change.
  await db.development(raise);
  expect((await db.plan()).notes).toEqual([]);
});
