import { execFile, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  chownSync,
  cpSync,
  existsSync,
  globSync,
  mkdtempSync,
  readFileSync,
  symlinkSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { createInterface } from "node:readline";
import { promisify } from "node:util";
import { Client } from "pg";
import { freePort } from "./ports.ts";
import { PostgresSessions } from "./postgres-sessions.ts";
import { deleteMeanwhile } from "./processes.ts";

/** Debian keeps the programs off the search path. */
export function postgresProgram(name: string): string {
  return globSync(`/usr/lib/postgresql/*/bin/${name}`).toSorted().at(-1) ?? name;
}

/** The system's own, or that of a package. */
export type PostgresVersion = "system" | "17" | "18";

const packageOf = (version: PostgresVersion) =>
  join(import.meta.dirname, `../node_modules/postgres-${version}/native`);

/** There are packages for Linux on x64 only. */
export const newestPostgres: PostgresVersion = existsSync(packageOf("18")) ? "18" : "system";

/** A throwaway PostgreSQL cluster on a free port. It accepts any password. */
export class TestPostgres {
  readonly #version: PostgresVersion;
  #port = 0;
  #databaseCount = 0;
  #sessions: PostgresSessions | undefined;
  #stop: (() => Promise<void>) | undefined;

  constructor(version: PostgresVersion = "system") {
    this.#version = version;
  }

  async start(): Promise<this> {
    const folder = mkdtempSync(join(tmpdir(), "morvint-postgres-"));
    const owner = unprivilegedUser();
    if (owner) chownSync(folder, owner.uid, owner.gid);
    const options = { ...owner, cwd: folder };
    const program =
      this.#version === "system" ? postgresProgram : copyPrograms(this.#version, folder);
    const data = join(folder, "data");
    const layout = ["-D", data, "-U", "postgres", "-A", "trust", "-E", "UTF8", "--locale=C"];
    await promisify(execFile)(program("initdb"), [...layout, "--no-sync"], options);

    const serverPort = await freePort();
    const address = ["-h", "127.0.0.1", "-p", String(serverPort), "-k", ""];
    const server = spawn(program("postgres"), ["-D", data, "-F", ...address], {
      ...options,
      stdio: ["ignore", "ignore", "pipe"],
    });
    const exited = once(server, "exit");
    const kill = () => server.kill("SIGQUIT");
    process.once("exit", kill);
    const sessions = new PostgresSessions(serverPort);
    this.#sessions = sessions;
    this.#port = await sessions.start();
    this.#stop = async () => {
      sessions.stop();
      process.off("exit", kill);
      kill();
      await exited;
      deleteMeanwhile(folder);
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
    // Half of the work of the default, which writes each page of the copy to the log.
    const create = `CREATE DATABASE ${name} TEMPLATE ${template} STRATEGY file_copy`;
    await this.#sessions?.withoutKept(template, () => this.query("postgres", create));
    return name;
  }

  async withClient<T>(database: string, work: (client: Client) => Promise<T>): Promise<T> {
    const client = new Client(this.url(database));
    // A server that stops has its query fail. Unheard, the event would fail all tests.
    client.on("error", () => {});
    await client.connect();
    try {
      return await work(client);
    } finally {
      await client.end();
    }
  }

  /**
   * Returns the statements that create the schema, without the list of the last migration and what
   * newer servers note at columns for themselves.
   */
  async dumpSchema(database: string): Promise<string[]> {
    const options = [
      "--schema-only",
      "--exclude-schema=morvint_studio",
      // Nobody could have set any here, and looking for them takes a sixth of the server's time.
      "--no-security-labels",
    ];
    const address = `${this.url(database)}?sslmode=disable&gssencmode=disable`;
    const { stdout } = await promisify(execFile)(
      postgresProgram("pg_dump"),
      [...options, address],
      { maxBuffer: Infinity },
    );
    const text = stdout.replaceAll(
      /^(--|\\).*$|pg_attver=\d+, |, pg_attver=\d+|^.* SET \(pg_attver=\d+\);$/gm,
      "",
    );
    return text.split(/;\n/).map((entry) => entry.trim());
  }

  /** Runs one or several statements and returns the rows of the last. */
  query(database: string, sql: string): Promise<Record<string, unknown>[]> {
    return this.withClient(database, async (client) => {
      const results = [await client.query<Record<string, unknown>>(sql)].flat();
      return results.at(-1)?.rows ?? [];
    });
  }
}

/** Another user may not be able to read the package, which also lacks its links. */
function copyPrograms(version: PostgresVersion, folder: string) {
  const source = packageOf(version);
  cpSync(source, join(folder, "native"), { recursive: true });
  const links = JSON.parse(readFileSync(join(source, "pg-symlinks.json"), "utf8")) as {
    source: string;
    target: string;
  }[];
  for (const link of links) symlinkSync(basename(link.source), join(folder, link.target));
  return (name: string) => join(folder, "native/bin", name);
}

/** PostgreSQL refuses to run as root. */
function unprivilegedUser(): { uid: number; gid: number } | undefined {
  if (process.getuid?.() !== 0) return undefined;
  const id = (flag: string) => Number(execFileSync("id", [flag, "postgres"], { encoding: "utf8" }));
  return { uid: id("-u"), gid: id("-g") };
}
