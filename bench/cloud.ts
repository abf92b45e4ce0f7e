import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { googleDriveContracts } from "#bridge/contracts/google-drive.ts";
import { saveDriveAccount } from "#host/cloud/drive/account.ts";
import { planSchemaMigration } from "#host/cloud/schema-diff/plan-migration.ts";
import { postgresProgram, TestPostgres } from "#testing/postgres.ts";
import { GoogleService } from "#testing/services/google.ts";
import { ServiceServer } from "#testing/services/server.ts";
import { benchHost } from "./host.ts";
import { compare, type Figure, timed } from "./measure.ts";

export async function benchmarkCloud(): Promise<Figure[]> {
  return [await measurePlanning(), ...(await measureUnchangedSync())];
}

async function measurePlanning(): Promise<Figure> {
  const postgres = await new TestPostgres().start();
  const createSchema = async (amountType: string) => {
    const database = await postgres.createDatabase();
    await postgres.withClient(database, async (client) => {
      // Table t0 has to come first, as each table refers to it, t0 itself included.
      for (let n = 0; n < 500; n++) {
        await client.query(`
          CREATE TABLE t${n} (
            id serial PRIMARY KEY, parent int REFERENCES t0, name text NOT NULL CHECK (name <> ''),
            amount ${amountType}, created timestamptz DEFAULT now()
          );
          CREATE INDEX ON t${n} (name)`);
      }
    });
    return postgres.url(database);
  };
  const dump = (url: string) =>
    promisify(execFile)(postgresProgram("pg_dump"), ["--schema-only", url], {
      maxBuffer: Infinity,
    });
  try {
    // The two schemas differ only in the type of `amount`, which makes one changed column in each
    // of the 500 tables.
    const currentDatabaseUrl = await createSchema("int");
    const desiredDatabaseUrl = await createSchema("bigint");
    // The two dumps run at the same time, so the bare side takes about as long as the slower one.
    const figure = await compare(
      "plan between schemas of 500 tables | pg_dump of both",
      () => planSchemaMigration({ currentDatabaseUrl, desiredDatabaseUrl }),
      () => Promise.all([dump(currentDatabaseUrl), dump(desiredDatabaseUrl)]),
    );
    return { ...figure, aim: 1.5 };
  } finally {
    await postgres.stop();
  }
}

async function measureUnchangedSync(): Promise<Figure[]> {
  const host = await benchHost();
  const google = new GoogleService();
  const server = await new ServiceServer(google).start();
  try {
    Object.assign(process.env, server.env);
    // The service and the saved account have to hold the same token. It is valid for an hour, so
    // the refresh token is not needed.
    google.accessTokens.add("token");
    saveDriveAccount({
      email: null,
      refreshToken: "unused",
      accessToken: "token",
      expiresInSeconds: 3600,
    });
    const app = host.addApp({});
    // Each file holds its own number, so no two have the same content.
    app.write(
      Object.fromEntries(
        Array.from({ length: 5000 }, (_, n) => [`src/${n % 50}/${n}.ts`, String(n)]),
      ),
    );
    await host.window.request(googleDriveContracts.enableProjectSync, { appId: app.id });

    // Clears what enabling the sync has sent, so that only requests of the next sync are counted.
    // No file is written in between.
    server.reset();
    const time = await timed(() =>
      host.window.request(googleDriveContracts.syncProjectNow, { appId: app.id }),
    );
    // Any method but GET counts as an upload, even one that changes only metadata.
    const writes = server.requests.filter(({ method }) => method !== "GET").length;
    return [
      { what: "Drive sync of 5,000 unchanged files", ours: time, unit: "ms" },
      { what: "  uploads among its requests", ours: writes, unit: "files", aim: 1 },
    ];
  } finally {
    await server.stop();
  }
}
