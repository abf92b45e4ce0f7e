import { execFile, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { chownSync, globSync, mkdtempSync, rmSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { promisify } from "node:util";
import { Client } from "pg";

/** Debian keeps the programs off the search path. */
export function postgresProgram(name: string): string {
  return globSync(`/usr/lib/postgresql/*/bin/${name}`).toSorted().at(-1) ?? name;
}

/** A throwaway PostgreSQL cluster on a free port. It accepts any password. */
export class TestPostgres {
  #port = 0;
  #databaseCount = 0;
  #stop: (() => Promise<void>) | undefined;

  async start(): Promise<this> {
    const folder = mkdtempSync(join(tmpdir(), "morvint-postgres-"));
    const owner = unprivilegedUser();
    if (owner) chownSync(folder, owner.uid, owner.gid);
    const options = { ...owner, cwd: folder };
    const layout = ["-D", folder, "-U", "postgres", "-A", "trust", "-E", "UTF8", "--locale=C"];
    await promisify(execFile)(postgresProgram("initdb"), [...layout, "--no-sync"], options);

    this.#port = await freePort();
    const address = ["-h", "127.0.0.1", "-p", String(this.#port), "-k", ""];
    const server = spawn(postgresProgram("postgres"), ["-D", folder, "-F", ...address], {
      ...options,
      stdio: ["ignore", "ignore", "pipe"],
    });
    const exited = once(server, "exit");
    const kill = () => server.kill("SIGQUIT");
    process.once("exit", kill);
    this.#stop = async () => {
      process.off("exit", kill);
      kill();
      await exited;
      rmSync(folder, { recursive: true, force: true });
    };

    const log: string[] = [];
    for await (const line of createInterface(server.stderr)) {
      log.push(line);
      if (!line.includes("ready to accept connections")) continue;
      setImmediate(() => server.stderr.resume());
      return this;
    }
    throw new Error(`PostgreSQL did not start:\n${log.join("\n")}`);
  }

  async stop(): Promise<void> {
    await this.#stop?.();
  }

  url(database = "postgres"): string {
    return `postgresql://postgres@127.0.0.1:${this.#port}/${database}`;
  }

  /** Returns the name of a new database: an empty one, or a copy of one that nobody is using. */
  async createDatabase(template = "template1"): Promise<string> {
    const name = `test_${++this.#databaseCount}`;
    await this.query("postgres", `CREATE DATABASE ${name} TEMPLATE ${template}`);
    return name;
  }

  async withClient<T>(database: string, work: (client: Client) => Promise<T>): Promise<T> {
    const client = new Client(this.url(database));
    await client.connect();
    try {
      return await work(client);
    } finally {
      await client.end();
    }
  }

  /** Runs one or several statements and returns the rows of the last. */
  query(database: string, sql: string): Promise<Record<string, unknown>[]> {
    return this.withClient(database, async (client) => {
      const results = [await client.query<Record<string, unknown>>(sql)].flat();
      return results.at(-1)?.rows ?? [];
    });
  }
}

/** PostgreSQL refuses to run as root. */
function unprivilegedUser(): { uid: number; gid: number } | undefined {
  if (process.getuid?.() !== 0) return undefined;
  const id = (flag: string) => Number(execFileSync("id", [flag, "postgres"], { encoding: "utf8" }));
  return { uid: id("-u"), gid: id("-g") };
}

async function freePort(): Promise<number> {
  const probe = createServer().listen(0, "127.0.0.1");
  await once(probe, "listening");
  const { port } = probe.address() as AddressInfo;
  await once(probe.close(), "close");
  return port;
}
