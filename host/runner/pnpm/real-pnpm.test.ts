/*
 * Runs real installs through a test host and checks what they leave in git, in `node_modules` and
 * in the output of the app. The packages are small tarballs made on the spot, named by `file:`
 * paths. All tests share one host and its managed pnpm folder, so their order matters: the first
 * puts a scripted pnpm there and removes it again, and the second has the host install a real one.
 * Most of the later ones start an app, disturb its files and start it again.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, utimesSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { packageRegistryEnv } from "#testing/scaffold.ts";
import { managedPnpmDir, managedPnpmEntryScript } from "../processes/managed-tools.ts";
import { smallServer } from "../test-support/small-server.ts";
import { addRunnableApp } from "../test-support/test-run.ts";
import { hasFinishedInstall, lacksPackages } from "./installed-packages.ts";
import { managedPnpmMajor } from "./managed-major.ts";
import { migrateAppToPnpmMajor, needsPnpmMigration } from "./migration.ts";
import { findPnpm, forgetFoundPnpm } from "./probes.ts";

Object.assign(process.env, packageRegistryEnv());
const host = startTestHost();

/** An app whose one dependency has a build script that no list knows. */
let files: Record<string, string>;

beforeAll(async () => {
  const odd = { name: "odd", version: "1.0.0", scripts: { postinstall: "touch $HOME/built" } };
  writeFiles(host.home, { "package/package.json": JSON.stringify(odd) });
  // A package tarball holds its files in a folder, by custom `package`, which the package manager
  // strips when it unpacks.
  await spawnBuffered({ command: "tar -czf odd.tgz package", cwd: host.home });
  const dependencies = { odd: `file:${join(host.home, "odd.tgz")}` };
  // Two tests below replace parts of this manifest as text. They rely on `JSON.stringify` adding
  // no spaces, and one of them on this very pin.
  const manifest = {
    scripts: { dev: "node server.cjs" },
    dependencies,
    packageManager: "pnpm@8.15.0",
  };
  files = { "package.json": JSON.stringify(manifest), ".gitignore": "node_modules" };
});

test("our pnpm is asked for its version once, and again when its files have changed", async () => {
  const program = join(managedPnpmDir(), "node_modules/.bin/pnpm");
  const ask = async (script?: string) => {
    // Each run of the script appends one line break to `asked`, so the length of that file is the
    // number of runs.
    if (script)
      writeFiles(dirname(program), { pnpm: `#!/bin/sh\necho >> ${host.home}/asked\n${script}` });
    chmodSync(program, 0o755);
    // With the probe forgotten, an answer that comes without another run must have been remembered
    // somewhere other than in `findPnpm`.
    forgetFoundPnpm();
    return { ...(await findPnpm()), asked: readFileSync(join(host.home, "asked"), "utf8").length };
  };
  expect(await ask("echo 10.20.0")).toMatchObject({ version: "10.20.0", asked: 1 });
  expect(await ask()).toMatchObject({ version: "10.20.0", asked: 1 });
  // The changed script is run, which makes two. A failure is not remembered, so the next call runs
  // the same script a third time.
  expect(await ask("exit 1 # broken")).toMatchObject({ available: false, asked: 2 });
  expect(await ask()).toMatchObject({ available: false, asked: 3 });
  // The scripted pnpm must not be left for the tests that follow.
  rmSync(managedPnpmDir(), { recursive: true });
  forgetFoundPnpm();
});

test("the host installs a pnpm that runs on the user's Node.js, also after an install that broke off", async () => {
  // An empty package.json is what a broken install may leave; the host has to write it anew before
  // it calls npm.
  writeFiles(managedPnpmDir(), { "package.json": "" });
  const { pnpmVersion } = await host.window.request(systemContracts.installPnpm, undefined);
  expect(existsSync(managedPnpmEntryScript())).toBe(true);
  // Compared with the installed major and not with a fixed number, since an older Node.js gets
  // pnpm 10.
  expect(Number.parseInt(pnpmVersion)).toBe(managedPnpmMajor());
  const status = await host.window.request(systemContracts.getNodejsStatus, undefined);
  expect(status).toMatchObject({ source: "system", pnpmVersion });
  expect(status.nodePath).not.toContain("node_modules");
});

test("an app runs with the pnpm of its pin, and can be migrated", async () => {
  // Indented with tabs, so that the count of changed lines at the end also shows whether the
  // migration keeps the format.
  const manifest = JSON.stringify(JSON.parse(files["package.json"]!), null, "\t");
  const app = addRunnableApp(host, { ...files, "package.json": `${manifest}\n` }, {});
  await app.start();
  expect(app.output).toContainEqual(expect.objectContaining({ warningKind: "pnpm-migration" }));
  // The start only warns: no tracked file is modified (" M") and no lock or workspace file of pnpm
  // turns up.
  expect(app.git("status", "--porcelain")).not.toMatch(/^ M|pnpm-/m);
  expect(app.read("node_modules/.modules.yaml")).toContain("pnpm@8.");

  await migrateAppToPnpmMajor({ appPath: app.folder });
  expect(await needsPnpmMigration(app.folder)).toBe(false);
  expect(app.git("show", "--name-only", "--format=")).toBe("package.json\npnpm-lock.yaml");
  // One line added and one removed: nothing but the pin has changed.
  expect(app.git("show", "--numstat", "--format=", "--", "package.json")).toMatch(/^1\t1\t/);
});

test("a start leaves out an install that would find nothing to do", async () => {
  // Returns an entry for `dependencies`, so that one package can be handed to the next. The code
  // of each requires its dependencies, so `outer` fails to load when `inner` is missing.
  const pack = async (name: string, dependencies = {}) => {
    const manifest = JSON.stringify({ name, version: "1.0.0", dependencies });
    const main = Object.keys(dependencies).map((other) => `require("${other}");`);
    writeFiles(join(host.home, name), {
      "package/package.json": manifest,
      "package/index.js": main.join(""),
    });
    await spawnBuffered({ command: "tar -czf it.tgz package", cwd: join(host.home, name) });
    return { [name]: `file:${join(host.home, name, "it.tgz")}` };
  };
  const dependencies = await pack("outer", await pack("inner"));
  const manifest = JSON.stringify({ scripts: { dev: "node server.cjs" }, dependencies });
  // The empty pnpm-lock.yaml makes this an app that keeps a lock file: `lockFlags` goes by whether
  // the file exists, not by what is in it.
  const app = addRunnableApp(
    host,
    {
      "package.json": manifest,
      "pnpm-lock.yaml": "",
      "server.cjs": `require("outer");${smallServer("Hello")}`,
    },
    {},
  );
  const isFinished = () => hasFinishedInstall(app.folder);
  expect(await isFinished()).toBe(false);
  await app.start();
  expect(await isFinished()).toBe(true);

  // As after a start in a container, which keeps its store in itself.
  const state = "node_modules/.modules.yaml";
  const store = '"storeDir": "/app/.pnpm-store/v10"';
  // Only the path of the store changes in pnpm's record. That alone makes the install count as
  // unfinished, and the restart puts it right.
  app.write({ [state]: app.read(state).replace(/"storeDir": ".*"/, store) });
  expect(await isFinished()).toBe(false);
  await app.restart();
  expect(await isFinished()).toBe(true);

  const packages = join(app.folder, "node_modules");
  const inner = readdirSync(join(packages, ".pnpm")).find((name) => name.startsWith("inner"))!;
  // The folder of `inner` itself stays, so the check notices nothing, yet the server can't load
  // the package. The restart has to recover from that.
  rmSync(join(packages, ".pnpm", inner, "node_modules"), { recursive: true });
  expect(await isFinished()).toBe(true);
  await app.restart();
  expect(await app.get()).toContain("Hello");
  // An app that does not need it to start would go on without it.
  rmSync(join(packages, ".pnpm", inner), { recursive: true });
  expect(await isFinished()).toBe(false);

  // As after a copy by a stick, whose file system has no links.
  const entries = readdirSync(packages, { recursive: true, withFileTypes: true });
  // pnpm links packages to each other and into the top folder, so without the links `outer` is not
  // found. The list was read in full before the first removal.
  for (const entry of entries.filter((each) => each.isSymbolicLink()))
    rmSync(join(entry.parentPath, entry.name));
  await app.restart();
  expect(await app.get()).toContain("Hello");

  // Sets the time of the file in which pnpm notes its last install, to which the times of the
  // app's files can be compared.
  const dateInstall = (day: string) => {
    const record = join(packages, ".pnpm-workspace-state-v1.json");
    utimesSync(record, new Date(day), new Date(day));
  };
  // With an install dated in the future, no file looks newer than it. A change must then be
  // noticed by its content.
  dateInstall("2100-01-01");
  const changes = {
    "package.json": manifest.replace('"dev"', '"prepare":"true","dev"'),
    "pnpm-lock.yaml": "",
  };
  // A changed script is enough to need an install, and so is an emptied lock file. With the old
  // text back, the install counts as finished again, although the file was written later.
  for (const [name, text] of Object.entries(changes)) {
    const before = app.read(name);
    app.write({ [name]: text });
    expect(await isFinished()).toBe(false);
    app.write({ [name]: before });
    expect(await isFinished()).toBe(true);
  }
  // The other files have changed since.
  dateInstall("2000-01-01");
  expect(await isFinished()).toBe(false);
});

test("nothing is missing after an install, also where a folder of the app is one of its packages", async () => {
  // `part` asks for `other`, but pnpm does not install the dependencies of a folder that is linked
  // with `link:`. Its absence must not count as a missing package.
  const manifest = { scripts: { dev: "node server.cjs" }, dependencies: { part: "link:./part" } };
  const part = { name: "part", dependencies: { other: "^1.0.0" } };
  const app = addRunnableApp(
    host,
    {
      "package.json": JSON.stringify(manifest),
      "part/package.json": JSON.stringify(part),
      "pnpm-lock.yaml": "",
    },
    {},
  );
  await app.start();
  expect(app.read("pnpm-lock.yaml")).toContain("link:part");
  expect(await lacksPackages(app.folder)).toBe(false);

  // The package was moved, and a file of the user's is left.
  app.write({ "part/notes.md": "" });
  // The folder still exists because of the notes, but without its package.json it no longer counts
  // as a package.
  rmSync(join(app.folder, "part/package.json"));
  expect(await lacksPackages(app.folder)).toBe(true);
});

test("packages that a project keeps in git stay where they are", async () => {
  const app = addRunnableApp(
    host,
    {
      "package.json": JSON.stringify({ scripts: { dev: "node server.cjs" } }),
      "node_modules/own/package.json": JSON.stringify({ name: "own", version: "1.0.0" }),
    },
    {},
  );
  // `--force` adds the packages even where `node_modules` is ignored.
  app.git("add", "--force", "package.json", "node_modules");
  await app.start();
  expect(await app.get()).toContain("Hello");
  // No dependency names `own`, so an install could have removed it, and would have left records of
  // its own beside it.
  expect(readdirSync(join(app.folder, "node_modules"))).toEqual(["own"]);
});

test("packages in git that were installed on another system are installed anew", async () => {
  const { dependencies } = JSON.parse(files["package.json"]!) as { dependencies: object };
  // Only the copy in git has an `os` field. While that one is in place, the server fails with the
  // code that Node.js gives for a native module it can't load; the tarball of `odd` has no such
  // field.
  const load = 'if (require("odd/package.json").os) throw { code: "ERR_DLOPEN_FAILED" };';
  const app = addRunnableApp(
    host,
    {
      "package.json": JSON.stringify({ scripts: { dev: "node server.cjs" }, dependencies }),
      "node_modules/odd/package.json": JSON.stringify({ version: "1.0.0", os: ["other"] }),
      "server.cjs": load + smallServer("Hello"),
    },
    {},
  );
  app.git("add", "--force", "package.json", "node_modules");
  await app.start();
  expect(await app.get()).toContain("Hello");
});

test("the packages of an app that does not speak of pnpm are built, and stay where npm can add to them", async () => {
  // Unlike `odd`, a package of this name may be built without a decision of the user. Its script
  // leaves the file `built` in its own folder as proof.
  const known = { name: "bcrypt", version: "1.0.0", scripts: { install: "touch built" } };
  writeFiles(host.home, { "known/package/package.json": JSON.stringify(known) });
  await spawnBuffered({ command: "tar -czf it.tgz package", cwd: join(host.home, "known") });
  // The pin makes way for another field, so the commas around it stay right.
  const manifest = files["package.json"]!.replace(
    '"packageManager":"pnpm@8.15.0"',
    '"private":true',
  );
  const app = addRunnableApp(host, { ...files, "package.json": manifest }, {});
  await app.start();
  expect(app.git("status", "--porcelain")).not.toContain("pnpm-");
  // The hoisted layout has real folders in place of links. The pattern fits both the YAML and the
  // JSON form of the record.
  expect(app.read("node_modules/.modules.yaml")).toMatch(/nodeLinker"?: "?hoisted/);

  const added = `"dependencies":{"bcrypt":"file:${host.home}/known/it.tgz",`;
  app.write({ "package.json": manifest.replace('"dependencies":{', added) });
  await app.restart();
  expect(existsSync(join(app.folder, "node_modules/bcrypt/built"))).toBe(true);

  // The next start leaves out the install here, too: some versions of pnpm would fetch what is for other systems.
  await app.restart();
  // pnpm ends an install with this line. Three starts print it twice: for the first install and
  // for the added package.
  expect(app.printed().match(/Done in /g)).toHaveLength(2);
});

// Renaming the field removes the pin, so the older pnpm is not used. With `strictDepBuilds`, the
// undecided build script of `odd` fails the install instead of only causing a warning.
test("own commands that fail on an undecided build are healed once", async () => {
  const app = addRunnableApp(
    host,
    { ...files, "package.json": files["package.json"]?.replace("packageManager", "other") ?? "" },
    {
      installCommand: "pnpm install --config.strictDepBuilds=true",
      startCommand: "node server.cjs $(cat port)",
    },
  );
  await app.start();
  // The `s` flag lets the match run over several lines: first the error of pnpm, then the notice
  // of the new install.
  expect(app.printed()).toMatch(/ERR_PNPM_IGNORED_BUILDS.*is reinstalling/s);
  expect(await app.get()).toContain("Hello");
});
