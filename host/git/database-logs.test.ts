/*
 * Checks with real SQLite databases and real git that changing versions neither loses entries
 * still held in a database's log nor carries them into another version. Connections stay open on
 * purpose in most steps, because SQLite writes the log into the database and removes it once the
 * last one closes. Results are read through a fresh connection, as a restarted server would see
 * them.
 */
import { spawn, type SpawnOptions } from "node:child_process";
import { closeSync, openSync } from "node:fs";
import { once } from "node:events";
import { join, resolve } from "node:path";
import { setImmediate as pause } from "node:timers/promises";
import Sqlite from "better-sqlite3";
import { expect, onTestFinished, test, vi } from "vitest";
import { startProcess } from "#host/base/processes.ts";
import { writeLog } from "./database-logs.ts";
import { gitPutBack } from "./put-back.ts";
import { gitCheckout } from "./refs.ts";
import { keptFiles } from "./test-support/kept-files.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";
import { listUncommittedPaths } from "./uncommitted.ts";
import { gitStageAll } from "./working-tree.ts";

const app = temporaryRepository({ "a.txt": "a" });
const kept = keptFiles(app);

function openShop() {
  const shop = new Sqlite(join(app.path, "shop.db"));
  shop.pragma("journal_mode = WAL");
  shop.exec("CREATE TABLE IF NOT EXISTS customers (name TEXT)");
  return {
    add: (name: string) => shop.prepare("INSERT INTO customers VALUES (?)").run(name),
    list: () => shop.prepare("SELECT name FROM customers").pluck().all(),
    read: () => shop.prepare("SELECT name FROM customers").iterate(),
    close: () => shop.close(),
  };
}

function readShop() {
  const shop = openShop();
  const names = shop.list();
  shop.close();
  return names;
}

/**
 * Plain `git add` would take the database without the entries that are still only in its log. The
 * first test commits while its server is open, so it needs this staging to write them in.
 */
async function commit() {
  await gitStageAll({ path: app.path });
  app.git("commit", "--quiet", "--message", "Entries");
}

test("entries that only an ignored log holds go with their database", async () => {
  const { path } = app;
  const server = openShop();
  server.add("Ada");
  await commit();
  server.add("Ben");
  // The project itself has no rules for the logs.
  expect(await listUncommittedPaths({ path })).toEqual(["shop.db"]);
  await commit();

  // A server that still runs writes into its own database, and not into that of the other version.
  await gitCheckout({ path, ref: "HEAD~1" });
  server.add("Lost");
  expect(readShop()).toEqual(["Ada"]);
  server.close();
  await gitCheckout({ path, ref: "main" });
  expect(readShop()).toEqual(["Ada", "Ben"]);

  const other = openShop();
  other.add("Cleo");
  // Cleo's row is still in the log, as `other` is open. Were only the database file put back,
  // SQLite would bring the row in again from that log.
  await gitPutBack({ path, files: ["shop.db"], keepFiles: kept.keep });
  expect(readShop()).toEqual(["Ada", "Ben"]);
  other.close();
});

test("a database stays while another program keeps its log from being written", async () => {
  const server = openShop();
  server.add("Ada");
  server.add("Ben");
  await commit();
  const reader = openShop();
  const rows = reader.read();
  // The first step opens a read snapshot from before Dora. No checkpoint can write Dora's row into
  // the database until it ends, so `writeLog` returns false and the checkout is refused.
  rows.next();
  server.add("Dora");
  await expect(gitCheckout({ path: app.path, ref: "HEAD~1" })).rejects.toThrow("can't be replaced");
  rows.return?.();
  reader.close();
  server.close();
  expect(readShop()).toContain("Dora");
});

test("no entry fails since the log is written meanwhile", async () => {
  const shop = openShop();
  onTestFinished(() => void shop.close());
  await commit();
  // With a timeout of 0, an insert that meets a lock throws at once and ends the child with an
  // error code, so the 0 expected below means that no insert was locked out.
  const script = `const shop = require("better-sqlite3")("shop.db", { timeout: 0 });
    const end = Date.now() + 500;
    while (Date.now() < end) shop.exec("INSERT INTO customers VALUES ('Ada')");`;
  const options = { cwd: app.path, env: { ...process.env, NODE_PATH: resolve("node_modules") } };
  const server = spawn(process.execPath, ["--eval", script], options);
  const ended = once(server, "exit");
  while (server.exitCode === null) {
    writeLog(join(app.path, "shop.db"));
    // `writeLog` blocks the event loop. Without this pause the child's exit would go unnoticed and
    // `exitCode` would stay null.
    await pause();
  }
  expect(await ended).toEqual([0, null]);
});

test("a database stays while a server has it open that was not started here", async () => {
  const { path } = app;
  const shop = openShop();
  shop.add("Ada");
  await commit();
  shop.add("Ben");
  shop.close();
  await commit();
  // Closing the shop has removed its log, so only this open file can cause the refusal. "r+" opens
  // it for writing without emptying it.
  const file = openSync(join(path, "shop.db"), "r+");
  const options: SpawnOptions = { stdio: ["ignore", file, "ignore"] };
  const [own, other] = [startProcess, spawn].map((start) => start("sleep", ["60"], options));
  onTestFinished(() => [own, other].forEach((child) => child?.kill()));
  closeSync(file);

  await expect(gitCheckout({ path, ref: "HEAD~1" })).rejects.toThrow("shop.db can't be replaced");
  other?.kill();
  // `kill` only sends a signal, so the checkout is tried until the process is gone. `own` still
  // holds the file then, and must not block it.
  await vi.waitFor(() => gitCheckout({ path, ref: "HEAD~1" }));
  expect(readShop()).toEqual(["Ada"]);
});
