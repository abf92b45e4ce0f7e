import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { startTestHost } from "#testing/host.ts";
import { commit, openPreview } from "./test-support/test-preview.ts";

const host = startTestHost();

const manyFiles = (text: string) =>
  Object.fromEntries(Array.from({ length: 100 }, (_, n) => [`src/${n}.txt`, text]));

function openApp() {
  const app = host.addApp(manyFiles("first"));
  return {
    app,
    save: (filePath: string, content: string) =>
      host.window.request(appContracts.editAppFile, { appId: app.id, filePath, content }),
    read: (path: string) => readFileSync(join(app.folder, path), "utf8"),
  };
}

test("a commit holds whole files, and each save meanwhile succeeds", async () => {
  const { app, save, read } = openApp();
  const names = Array.from({ length: 20 }, (_, n) => `${n}.txt`);
  const saves = names.map((name) => save(name, name));
  for (let round = 0; round < 3; round++) {
    app.write({ "outside.txt": String(round) });
    await host.window.request(gitContracts.commitChanges, { appId: app.id, message: "Save" });
  }
  await Promise.all(saves);
  expect(names.map(read)).toEqual(names);
  expect(app.git("log", "--all", "--name-only", "--format=")).not.toContain(".tmp");
});

test("a save during a restore is in the version before it, or beside the restored one", async () => {
  const { app, save, read } = openApp();
  const preview = await openPreview(host.window, app.id);
  const first = app.git("rev-parse", "HEAD");
  for (let round = 0; round < 4; round++) {
    commit(app, { ...manyFiles(`later ${round}`), "mine.txt": "old" });
    const restore = preview.run({ type: "RESTORE", versionId: first });
    await delay(round * 60);
    await save("mine.txt", `round ${round}`);
    // It names a file that the user had saved before, and that went back as well.
    expect(["success", "warning"]).toContain((await restore).kind);
    const isOnDisk = existsSync(join(app.folder, "mine.txt"));
    expect(isOnDisk ? read("mine.txt") : app.git("show", "HEAD^:mine.txt")).toBe(`round ${round}`);
    expect(app.git("diff", "--stat", first, "HEAD")).toBe("");
    app.git("reset", "--hard", "--quiet");
    app.git("clean", "-fdq");
  }
});
