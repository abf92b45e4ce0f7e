/*
 * Checks when a change of version, an undo or an edit makes the host install packages, and when it
 * must not. A fake installer stands in for the package manager and appends a line with the names
 * from package.json to the file "installs" at the start of each run, so the tests compare that log
 * with the runs they expect. setUp commits the versions and starts the app on the newest, which
 * accounts for the first line of the log; the preview or an edit then causes the others.
 */
import { dirname } from "node:path";
import { expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { beginStream } from "#host/chat/turns/running-streams.ts";
import { lacksPackages } from "#host/runner/pnpm/installed-packages.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { TestChat } from "#testing/chat.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { commit, openPreview } from "../test-support/test-preview.ts";

const model = scriptModel();
const host = startTestHost();

/**
 * The installer drops the "^", so a manifest that asks for "^1.0.0" ends up with version 1.0.0 in
 * node_modules.
 */
const manifest = (dependencies: Record<string, string>) => JSON.stringify({ dependencies });

/** Installs exactly what package.json names, after a while with "slow", and never gets done with "endless". */
const installer = `
const fs = require("node:fs");
const { dependencies } = JSON.parse(fs.readFileSync("package.json", "utf8"));
const names = Object.keys(dependencies);
fs.appendFileSync("installs", names.join() + "\\n");
if ("endless" in dependencies) setInterval(() => {}, 1000);
else {
  if ("slow" in dependencies) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000);
  fs.rmSync("node_modules", { recursive: true, force: true });
  for (const name of names) {
    fs.mkdirSync("node_modules/" + name, { recursive: true });
    const version = dependencies[name].replace("^", "");
    fs.writeFileSync("node_modules/" + name + "/package.json", JSON.stringify({ version }));
  }
}`;

/** A running app whose versions name these packages, from the oldest on. */
async function setUp(...versions: Record<string, string>[]) {
  // The log and the installed packages are ignored by git, so they outlast a change of version and
  // do not count as uncommitted work.
  const files = {
    "install.cjs": installer,
    ".gitignore": "installs\nnode_modules\nport\nserver.pid\nserver.env\n",
  };
  const commands = {
    installCommand: "node install.cjs",
    startCommand: "node server.cjs $(cat port)",
  };
  const app = addRunnableApp(host, files, commands);
  // The last commit is what the working tree holds when the app starts; index 0 is the oldest
  // version.
  const ids = versions.map((packages) => commit(app, { "package.json": manifest(packages) }));
  await app.start();
  const preview = await openPreview(host.window, app.id);
  const isReady = () => vi.waitFor(async () => expect(await app.phase()).toBe("ready"));
  const installs = () => app.read("installs").trim().split("\n");
  const look = (index: number) => preview.run({ type: "SELECT_VERSION", versionId: ids[index]! });
  return { app, preview, isReady, installs, look };
}

// The start installs a 2.0.0. Version 1 wants a ^1.0.0 and b, so "a,b" is installed; version 0 is
// content with a 1.0.0 and the package in the parent folder; the way back wants a ^2.0.0 and
// installs "a" again.
test("a look at a version and the way back install the packages that are missing, and no others", async () => {
  const fewer = { a: "^1.0.0", ofWorkspace: "^1.0.0" };
  const [older, newest] = [{ a: "^1.0.0", b: "^1.0.0" }, { a: "^2.0.0" }];
  const { app, preview, isReady, installs, look } = await setUp(fewer, older, newest);
  // Node also looks for packages in the node_modules of parent folders, so this one is not missing
  // although the app's own folder lacks it.
  writeFiles(dirname(app.folder), { "node_modules/ofWorkspace/package.json": "{}" });
  await look(1);
  await isReady();
  expect(installs()).toEqual(["a", "a,b"]);

  const { previewReloadEpoch } = await app.snapshot();
  await look(0);
  // No install is needed here, yet the page must still reload once to show the files of the other
  // version.
  expect((await app.snapshot()).previewReloadEpoch).toBe(previewReloadEpoch + 1);
  await preview.run({ type: "CLOSE" });
  await isReady();
  expect(installs()).toEqual(["a", "a,b", "a"]);
});

const pnpmLock = (version: string) => `importers:

  .:
    dependencies:
      a:
        specifier: ^1.0.0
        version: ${version}

packages:

  a@${version}:
    resolution: {}
`;
/**
 * Goes before the project's own YAML document and is the same in both versions. A reader that
 * stopped after it would see no change of a.
 */
const ofPnpmItself =
  "---\nimporters:\n\n  .: {}\n\npackages:\n\n  pnpm@12.0.0:\n    hasBin: true\n\n---\n";
/**
 * The linked package b has no version, and its entry must not make the packages count as missing.
 */
const npmLock = (version: string) =>
  JSON.stringify({ packages: { "node_modules/a": { version }, "node_modules/b": { link: true } } });
const yarnAddress = (version: string) => `https://example.com/a-${version}.tgz#1`;
/**
 * One entry can serve several ranges: the heading names ^0.9.0 as well, while the record below
 * lists the package under ^1.0.0 alone.
 */
const yarnLock = (range: string, version: string) =>
  `a@^0.9.0, a@${range}:\n  version "${version}"\n  resolved "${yarnAddress(version)}"\n\n`;
const yarnRecord = JSON.stringify({ lockfileEntries: { "a@^1.0.0": yarnAddress("1.1.0") } });

test.each([
  {
    lock: "yarn.lock",
    // The second entry is for a range that package.json does not ask for, so its absence from the
    // record must not cause an install.
    of: (version: string) => yarnLock("^1.0.0", version) + yarnLock("^0.1.0", "0.1.0"),
    installed: { ".yarn-integrity": yarnRecord },
  },
  {
    lock: "package-lock.json",
    of: npmLock,
    // Others have installed here before.
    installed: {
      ".package-lock.json": npmLock("1.1.0"),
      ".yarn-integrity": yarnRecord,
      ".modules.yaml": "{}",
    },
  },
  {
    lock: "pnpm-lock.yaml",
    of: (version: string) => ofPnpmItself + pnpmLock(version),
    installed: { ".pnpm/lock.yaml": pnpmLock("1.1.0"), ".modules.yaml": "{}" },
  },
])("a look at a version before an update installs what its $lock names", async (manager) => {
  const { lock, of, installed } = manager;
  const { app, preview, isReady, installs } = await setUp({ a: "^1.0.0" });
  // Both versions have the same package.json, which a 1.0.0 and a 1.1.0 satisfy alike, so the lock
  // file alone can reveal the difference.
  const versionId = commit(app, { [lock]: of("1.0.0") });
  commit(app, { [lock]: of("1.1.0") });
  const records = Object.entries(installed).map(([name, text]) => [`node_modules/${name}`, text]);
  // Written after the app has started, because the installer deletes node_modules on its run.
  app.write(Object.fromEntries(records) as Record<string, string>);
  // Shows that nothing is missing at 1.1.0, so the second install can be put down to the look at
  // the older version.
  expect(await lacksPackages(app.folder)).toBe(false);
  await preview.run({ type: "SELECT_VERSION", versionId });
  await vi.waitFor(() => expect(installs()).toEqual(["a", "a"]));
  await isReady();
});

test("nobody waits for the packages of a version that he has left", async () => {
  const { app, preview, isReady, installs, look } = await setUp(
    { endless: "^1.0.0" },
    { a: "^1.0.0" },
  );
  await look(0);
  await vi.waitFor(() => expect(installs()).toEqual(["a", "endless"]));
  // The preview is already open while the app still waits for its packages: the checkout does not
  // depend on the install.
  expect([preview.state.type, await app.phase()]).toEqual(["previewing", "starting"]);
  await preview.run({ type: "CLOSE" });
  await isReady();
  // The endless run never touched node_modules, so a is still there, but after the interrupted
  // install the way back installs anew.
  expect(installs()).toEqual(["a", "endless", "a"]);
  expect(await app.get()).toContain("Hello");
});

test("a look that is refused during an answer leaves the app running", async () => {
  const { app, preview, installs, look } = await setUp({ a: "^1.0.0" }, { b: "^1.0.0" });
  // An unfinished answer in this app is what makes the look below be refused.
  const answer = beginStream(host.addChat(app.id));
  answer.startedInAppId = app.id;
  await look(0);
  answer.finish();
  expect([preview.state.type, await app.phase()]).toEqual(["browsing", "ready"]);
  // The older version wants a, so a look that went through would have added a line.
  expect(installs()).toEqual(["b"]);
});

test("an undo installs the packages that its files name", async () => {
  const { app, preview, isReady, installs } = await setUp({ a: "^1.0.0" });
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  const write = { file_path: "package.json", content: manifest({ b: "^1.0.0" }) };
  model.reply({ tools: { write_file: write } }, "Done.");
  await chat.send("Replace the package", { requestedChatMode: "local-agent" });
  await app.restart();
  const messageId = (await chat.load()).messages.at(-1)!.id;
  // Installing b has wiped a from node_modules, so the package.json that the undo brings back
  // needs another run.
  await preview.run({ type: "UNDO", chatId: chat.id, messageId, overwrite: false });
  await isReady();
  expect(installs()).toEqual(["a", "b", "a"]);
});

test("a change of a package.json installs what it names, also in a part of a workspace", async () => {
  const { app, isReady, installs } = await setUp({ a: "^1.0.0" });
  const { appId } = app;
  // Goes through the host's own request, unlike app.write, so that the host learns of the change.
  const save = (filePath: string, packages: Record<string, string>) =>
    host.window.request(appContracts.editAppFile, { appId, filePath, content: manifest(packages) });
  await save("package.json", { a: "^1.0.0", b: "^1.0.0" });
  await vi.waitFor(() => expect(installs()).toEqual(["a", "a,b"]));
  await isReady();

  // The root has this package, but pnpm's lock file does not name it for the part.
  const ofPnpm = "---\nimporters:\n\n  .:\n    packageManagerDependencies:\n      pnpm:\n\n---\n";
  const lock = `${ofPnpm}\nimporters:\n\n  web: {}\n\npackages:\n`;
  commit(app, { "web/package.json": manifest({ b: "^1.0.0" }), "pnpm-lock.yaml": lock });
  // Emptied in the working copy but not in the commit, so that discarding the changes brings back
  // the part's need for b.
  app.write({ "web/package.json": "{}", "node_modules/.modules.yaml": "" });
  // Its packages are not installed with the project's.
  await save("tool/package.json", { d: "^1.0.0" });
  const files = await host.window.request(gitContracts.getUncommittedFiles, { appId });
  await host.window.request(gitContracts.discardChanges, { appId, files });
  // The installer reads the package.json of the folder it runs in, so the last "a,b" shows a run
  // at the root and not in "web", where it would have written "b" to another log.
  await vi.waitFor(() => expect(installs()).toEqual(["a", "a,b", "a,b"]));
});

test("a change of package.json while packages are installed is followed, too", async () => {
  const { app, installs, look } = await setUp({ slow: "^1.0.0" }, { a: "^1.0.0" });
  await look(0);
  // The installer writes its line before it pauses for a second, so the edit below falls into the
  // running install.
  await vi.waitFor(() => expect(installs()).toEqual(["a", "slow"]));
  const content = manifest({ b: "^1.0.0" });
  const file = { appId: app.appId, filePath: "package.json", content };
  await host.window.request(appContracts.editAppFile, file);
  // The run under way had already read the old manifest, so b can come only from a further one.
  await vi.waitFor(() => expect(installs()).toEqual(["a", "slow", "b"]));
});
