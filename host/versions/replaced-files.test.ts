/*
 * Runs a server from one package of a repository and checks that a branch switch in a terminal,
 * which changes only another package, still leads to a restart once uncommitted files are next
 * requested.
 */
import { statSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gitContracts } from "#bridge/contracts/git.ts";
import { smallServer } from "#host/runner/test-support/small-server.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { startTestHost } from "#testing/host.ts";

const host = startTestHost();

test("Vite in one package is started again once the user has switched branches in a terminal", async () => {
  const startCommand = "cd web && node node_modules/.bin/vite $(cat ../port)";
  const files = {
    ".gitignore": "port\nserver.*",
    "web/node_modules/.bin/vite": smallServer("Hello"),
    "prices/list.ts": "old",
  };
  const app = addRunnableApp(host, files, { installCommand: "true", startCommand });
  app.git("switch", "--quiet", "--create=week-2");
  app.write({ "prices/list.ts": "new" });
  app.git("commit", "--quiet", "--all", "--message=Prices");
  await app.start();
  const readPid = () => app.read("web/server.pid");
  // The server writes its process id to a file, so another id there means another process.
  const first = readPid();
  const look = () => app.window.request(gitContracts.getUncommittedFiles, { appId: app.appId });
  expect(await look()).toEqual([]);
  app.git("switch", "--quiet", "-");
  // The user's next command would fail at a lock of the index.
  utimesSync(join(app.folder, "prices/list.ts"), new Date(), new Date());
  const readIndex = () => statSync(join(app.folder, ".git/index")).ino;
  // Git writes a new index to a lock file and renames that over the old one, so an unchanged inode
  // shows that the request has not rewritten it.
  const index = readIndex();
  await look();
  expect(readIndex()).toBe(index);
  await expect.poll(readPid).not.toBe(first);
});
