/*
 * Plays random app development against a real PostgreSQL server until the time is up, and reports
 * how many migrations were refused or lost values after a note. Two workers share the server, the
 * next seed and the counts, and each seed stands for one app with a development and a production
 * database. In a round, development is changed, production's values are read as they should
 * become, the migration is planned and applied, and then both schemas and the values are compared.
 * The first round that is refused, noted or wrong ends its app. Wrong ones make the whole
 * benchmark throw, after the server has stopped.
 */
import { Client } from "pg";
import { applyInTransaction } from "#host/cloud/schema-diff/apply-migration.ts";
import { NotImplementedMigrationError } from "#host/cloud/schema-diff/errors.ts";
import { planSchemaMigration, rememberMigration } from "#host/cloud/schema-diff/plan-migration.ts";
import { type PostgresVersion, TestPostgres } from "#testing/postgres.ts";
import type { Figure } from "./measure.ts";
import { changes } from "./schemas/changes.ts";
import { HandmadeDatabase } from "./schemas/database.ts";
import { Dice } from "./schemas/dice.ts";
import { findLostValues, readDevelopment, readValues } from "./schemas/values.ts";

/**
 * SCHEMAS_VERSION=18 for another PostgreSQL, SCHEMAS_MINUTES=60 for a long run; SCHEMAS_SEED=7
 * SCHEMAS_RUNS=1 for one app alone.
 */
const version = (process.env.SCHEMAS_VERSION ?? "system") as PostgresVersion;
/**
 * The limit only keeps new apps from starting. An app that has begun still plays its remaining
 * rounds.
 */
const minutes = Number(process.env.SCHEMAS_MINUTES ?? 10);
/**
 * Without a given seed the clock supplies one below a million. Reports name the seed, so that its
 * app can be played again.
 */
const firstSeed = Number(process.env.SCHEMAS_SEED ?? Date.now() % 1e6);
/**
 * With seed 7 and one run, the workers go on while the seed is below 8, which is true once.
 * Infinity leaves the clock as the only limit.
 */
const mostRuns = Number(process.env.SCHEMAS_RUNS ?? Infinity);
const migrationsPerApp = 6;

/**
 * Each change has its weight as the first element; changeSomething() scales its throw by this sum.
 */
const totalWeight = Object.values(changes).reduce((sum, [weight]) => sum + weight, 0);

/** Somebody develops an app, and migrates to production now and then. */
export async function benchmarkSchemas(): Promise<Figure[]> {
  const postgres = await new TestPostgres(version).start();
  // Roles belong to the whole server and not to one database, so creating them once is enough for
  // all apps.
  await postgres.query("postgres", "CREATE ROLE reader; CREATE ROLE writer; CREATE ROLE keeper");
  // A round that comes to an end adds one to exactly one of these. Only "same" lets the app go on
  // to its next round.
  const counts = { same: 0, noted: 0, refused: 0, wrong: 0 };
  const refusals: string[] = [];
  const end = Date.now() + minutes * 60_000;
  let seed = firstSeed;
  // The seed is raised before the first await inside developApp(), so the two workers cannot get
  // the same one.
  const work = async () => {
    while (Date.now() < end && seed < firstSeed + mostRuns)
      await developApp(postgres, seed++, counts, refusals);
  };
  try {
    await Promise.all([work(), work()]);
  } finally {
    await postgres.stop();
  }
  console.log(`\nRefused or noted:\n${refusals.join("\n")}`);
  // These are migrations, not apps: one app adds up to six. With 3 refused of 1,500, the figure
  // below is 2.
  const runs = counts.same + counts.noted + counts.refused + counts.wrong;
  if (counts.wrong > 0) throw new Error(`${counts.wrong} of ${runs} migrations went wrong`);
  return [
    { what: "migrations of random schemas", ours: runs, unit: "runs" },
    {
      what: "  refused with a reason, of 1,000",
      ours: (counts.refused / runs) * 1000,
      unit: "runs",
      aim: 10,
    },
    {
      what: "  that lose values after a note in the preview, of 1,000",
      ours: (counts.noted / runs) * 1000,
      unit: "runs",
    },
  ];
}

async function developApp(
  postgres: TestPostgres,
  seed: number,
  counts: Record<"same" | "noted" | "refused" | "wrong", number>,
  refusals: string[],
): Promise<void> {
  // Each throw moves the dice on, so adding or removing a throw anywhere changes what a known seed
  // does from there.
  const dice = new Dice(seed);
  const open = async (name: string) => {
    const client = new Client(postgres.url(name));
    // A client whose connection is lost emits "error", and Node ends the process if nobody
    // listens.
    client.on("error", () => {});
    await client.connect();
    return new HandmadeDatabase(client);
  };
  // Development comes first and production second, which is also how migrate() takes them apart.
  const names = [await postgres.createDatabase(), ""] as [string, string];
  let development = await open(names[0]);
  for (let n = 0; n < 8; n++) await changeSomething(development, dice);
  await development.addRows(dice);
  // Either a copy, or empty before the first migration.
  const isCopy = dice.chance(0.3);
  // PostgreSQL doesn't copy a database while others are connected to it, so development is closed
  // before it can serve as the template.
  await development.client.end();
  names[1] = await postgres.createDatabase(isCopy ? names[0] : undefined);
  development = await open(names[0]);
  let production = await open(names[1]);
  /** Makes the development branch a copy of another database. */
  const replaceDevelopment = async (copy: () => Promise<string>) => {
    // Either database may be the source of the copy, so both connections have to be closed.
    await Promise.all([development.client.end(), production.client.end()]);
    const name = await copy();
    // The callback may return the present name. Then the database stays, and only the connections
    // are new.
    if (name !== names[0]) await dropDatabase(postgres, names[0]);
    names[0] = name;
    // These are new objects, so the log and the conversions of development start empty again.
    [development, production] = await Promise.all([open(name), open(names[1])]);
  };
  // Names a copy of development from before the changes of a round. The next round goes back to
  // it, unless a destructive migration has removed it.
  let earlier: string | undefined;
  try {
    // As for a project that is linked with its tables.
    if (isCopy) await migrate(postgres, names, dice);
    // A copied app has had its first migration just above, uncounted, and starts at round 1.
    // Otherwise round 0 migrates what was built so far into an empty production.
    for (let round = isCopy ? 1 : 0; round < migrationsPerApp; round++) {
      const done: string[] = [];
      if (round > 0 && dice.chance(0.05) && !earlier) {
        done.push("reset to production");
        await replaceDevelopment(() => postgres.createDatabase(names[1]));
      }
      // Read before this round's changes, while the names in development are still those that the
      // last migration gave production.
      let was = await readDevelopment(development);
      if (earlier) {
        const copy = earlier;
        // Cleared because the copy is about to become development itself. Otherwise the cleanup at
        // the end would drop the same name twice.
        earlier = undefined;
        done.push("back to the version before the last migration");
        await replaceDevelopment(async () => copy);
        // The numbers of what is gone are used again.
        const restored = await readDevelopment(development);
        // If the copy has columns 1 and 2 and column 3 came later, the next new column gets number
        // 3 again and would be taken for the lost one.
        was = new Map([...was].filter(([key]) => restored.has(key)));
      } else if (round > 0 && dice.chance(0.15)) {
        // Goes through replaceDevelopment() just to have the connections closed while the copy is
        // made; development keeps its name.
        await replaceDevelopment(async () => {
          earlier = await postgres.createDatabase(names[0]);
          return names[0];
        });
      }
      if (round > 0) {
        await production.addRows(dice);
        await development.addRows(dice);
        // The log is printed with a fault, and should show the statements of this round alone.
        development.log.length = 0;
        for (let n = 1 + dice.number(5); n > 0; n--)
          done.push(await changeSomething(development, dice));
      }
      // Comes after development's changes, because changeProduction() picks only tables that
      // development still has.
      const own =
        round > 0 && dice.chance(0.15) ? await changeProduction(production, development, dice) : "";
      // Has to happen before the migration: the conversions are computed on the rows production
      // has now.
      const before = await readValues(production, development, was);
      const outcome = await migrate(postgres, names, dice);
      const { refusal, notes = [], told = "", isDestructive } = outcome;
      let { faults } = outcome;
      let isNoted = false;
      // Values are compared only if the schema came out right, so a note excuses lost values but
      // no difference in the schema.
      if (refusal === undefined && faults.length === 0) {
        const now = await readDevelopment(development);
        faults = await findLostValues([production, development], before, [was, now]);
        // Decided before the next check, so an addition that nobody was told about is wrong by
        // itself, whatever the notes say.
        isNoted = faults.length > 0 && notes.length > 0;
        if (own && !told.includes(own)) faults.push(`nobody was told what becomes of ${own}`);
      }
      if (refusal !== undefined || isNoted) {
        counts[isNoted ? "noted" : "refused"]++;
        refusals.push(
          `${refusal ?? notes.join(" ")}   (${done.join(", ")}; seed ${seed}, round ${round})`,
        );
        return;
      }
      if (faults.length > 0) {
        counts.wrong++;
        console.log(
          `\n== seed ${seed}, round ${round}: ${done.join(", ")}\n${development.log.join(";\n")}\n-- ${faults.join("\n-- ")}`,
        );
        return;
      }
      counts.same++;
      // Production has the converted values now. A conversion kept for the next round would be
      // applied to them a second time.
      development.conversions.clear();
      if (earlier && isDestructive) {
        // Production no longer has what the earlier version needs.
        await dropDatabase(postgres, earlier);
        earlier = undefined;
      }
    }
  } finally {
    await Promise.all([development.client.end(), production.client.end()]);
    for (const name of [...names, ...(earlier ? [earlier] : [])])
      await dropDatabase(postgres, name);
  }
}

async function dropDatabase(postgres: TestPostgres, name: string): Promise<void> {
  // FORCE ends connections that are still open, which would make the server refuse. The statement
  // runs in another database because none can drop itself.
  await postgres.query("postgres", `DROP DATABASE ${name} WITH (FORCE)`);
}

async function changeSomething(database: HandmadeDatabase, dice: Dice): Promise<string> {
  for (let attempt = 0; attempt < 50; attempt++) {
    // With weights 3 and 1, a throw of 0.8 gives 3.2. The first weight leaves 0.2 and the second
    // -0.8, so the second change is taken.
    let left = dice.throw() * totalWeight;
    const [name, [, change]] = Object.entries(changes).find(
      ([, [weight]]) => (left -= weight) <= 0,
    )!;
    // A change that fails or doesn't apply to this schema costs one attempt, and the next attempt
    // throws for another.
    if (await change(database, dice).catch(() => false)) return name;
  }
  return "nothing";
}

/** Somebody has added something with values there, and not in development. Returns its name. */
async function changeProduction(
  production: HandmadeDatabase,
  development: HandmadeDatabase,
  dice: Dice,
): Promise<string> {
  const name = `own_${dice.number(1000)}`;
  // Of a table that is dropped, the preview names no columns.
  const kept = new Set((await development.tables()).map((table) => table.name));
  const tables = (await production.tables()).filter((table) => kept.has(table.name));
  // The default '7' is valid for both types, and existing rows get it at once, so the new column
  // has values.
  const isDone = await production.try(
    tables.length > 0 && dice.chance(0.7)
      ? `ALTER TABLE ${dice.pick(tables).name} ADD ${name} ${dice.pick(["text", "int"])} DEFAULT '7'`
      : `CREATE TABLE ${name} (id serial, city text); INSERT INTO ${name} (city) VALUES ('Paris')`,
  );
  return isDone ? name : "";
}

async function migrate(
  postgres: TestPostgres,
  [development, production]: [string, string],
  dice: Dice,
): Promise<{
  refusal?: string;
  notes?: string[];
  /** All that the preview says about rows. */
  told?: string;
  isDestructive?: boolean;
  faults: string[];
}> {
  const request = {
    currentDatabaseUrl: postgres.url(production),
    desiredDatabaseUrl: postgres.url(development),
    includeSchemas: ["public"],
  };
  // Declared outside the try block so that the report of a failure can show the statements.
  let sql: string[] = [];
  try {
    const plan = await planSchemaMigration(request);
    // committedFirst is a number of statements. If it is 2 of 5, the first two are committed
    // before the other three begin, and stay if those fail.
    const { statements, committedFirst, notes, effects } = plan;
    sql = statements.map((statement) => statement.sql);
    await postgres.withClient(production, async (client) => {
      await applyInTransaction(client, sql.slice(0, committedFirst));
      await applyInTransaction(client, sql.slice(committedFirst));
    });
    const [is, wanted] = await Promise.all(
      [production, development].map((name) => dump(postgres, name)),
    );
    // The connection may be lost after a migration.
    if (dice.chance(0.99)) await rememberMigration(request, plan);
    // A second plan should find nothing left to do; each statement it still has becomes a fault.
    const again = await planSchemaMigration(request);
    return {
      // What nobody has said is asked.
      notes: [
        ...notes,
        ...effects.flatMap((effect) =>
          "isKnown" in effect && !effect.isKnown ? `${effect.object}?` : [],
        ),
      ],
      told: JSON.stringify([notes, effects]),
      isDestructive: statements.some(({ type }) => type === "destructive"),
      faults: [
        ...wanted!.filter((entry) => !is!.includes(entry)).map((entry) => `missing: ${entry}`),
        ...is!.filter((entry) => !wanted!.includes(entry)).map((entry) => `too much: ${entry}`),
        ...again.statements.map((statement) => `again: ${statement.sql}`),
      ],
    };
  } catch (error) {
    // Only this error counts as a refusal. Whatever else is thrown, by the planner or by the
    // server, is a fault.
    if (error instanceof NotImplementedMigrationError)
      return { refusal: error.message, faults: [] };
    const failed = (error as { statement?: string }).statement;
    return {
      faults: [
        `${error instanceof Error ? error.stack : String(error)} ${(error as { cause?: { detail?: string } }).cause?.detail ?? ""}\n   in: ${failed}\n${process.env.SCHEMAS_RUNS ? sql.join(";\n") : ""}`,
      ],
    };
  }
}

/**
 * Both databases go through the same rewriting, so that entries can be compared as plain strings
 * and differences without a meaning vanish.
 */
async function dump(postgres: TestPostgres, database: string): Promise<string[]> {
  return (
    (await postgres.dumpSchema(database))
      // For an integer column both limits mean the same, whatever type its sequence has.
      .map((entry) => entry.replace("    MAXVALUE 2147483647", "    NO MAXVALUE"))
      .map((entry) => (/^CREATE (UNLOGGED )?TABLE/.test(entry) ? withoutOrder(entry) : entry))
      // The columns of statistics have that order, too.
      .map((entry) =>
        entry.startsWith("CREATE STATISTICS") ? entry.split(/,? /).toSorted().join(" ") : entry,
      )
      .toSorted()
  );
}

/** No statement moves a column, so a table keeps its own order. The same goes for its options. */
function withoutOrder(table: string): string {
  const lines = table
    .trim()
    .split("\n")
    .map((line) => {
      // The options "b=1, a=2" become "a=2,b=1". On other lines the closing comma goes, because
      // the last column has none and any column may be last.
      const options = /^WITH \((.*)\)$/.exec(line)?.[1];
      return options?.split(", ").toSorted().join() ?? line.replace(/,$/, "");
    });
  return lines.toSorted().join("\n");
}
