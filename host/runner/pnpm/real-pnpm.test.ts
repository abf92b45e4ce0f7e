import { chmodSync, existsSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { packageRegistryEnv } from "#testing/scaffold.ts";
import { managedPnpmDir, managedPnpmEntryScript } from "../processes/managed-tools.ts";
import { addRunnableApp } from "../test-support/test-run.ts";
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
  await spawnBuffered({ command: "tar -czf odd.tgz package", cwd: host.home });
  const dependencies = { odd: `file:${join(host.home, "odd.tgz")}` };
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
    if (script)
      writeFiles(dirname(program), { pnpm: `#!/bin/sh\necho >> ${host.home}/asked\n${script}` });
    chmodSync(program, 0o755);
    forgetFoundPnpm();
    return { ...(await findPnpm()), asked: readFileSync(join(host.home, "asked"), "utf8").length };
  };
  expect(await ask("echo 10.20.0")).toMatchObject({ version: "10.20.0", asked: 1 });
  expect(await ask()).toMatchObject({ version: "10.20.0", asked: 1 });
  expect(await ask("exit 1 # broken")).toMatchObject({ available: false, asked: 2 });
  expect(await ask()).toMatchObject({ available: false, asked: 3 });
  rmSync(managedPnpmDir(), { recursive: true });
  forgetFoundPnpm();
});

test("the host installs a pnpm that runs on the user's Node.js, also after an install that broke off", async () => {
  writeFiles(managedPnpmDir(), { "package.json": "" });
  const { pnpmVersion } = await host.window.request(systemContracts.installPnpm, undefined);
  expect(existsSync(managedPnpmEntryScript())).toBe(true);
  expect(Number.parseInt(pnpmVersion)).toBe(managedPnpmMajor());
  const status = await host.window.request(systemContracts.getNodejsStatus, undefined);
  expect(status).toMatchObject({ source: "system", pnpmVersion });
  expect(status.nodePath).not.toContain("node_modules");
});

test("an app runs with the pnpm of its pin, and can be migrated", async () => {
  const manifest = JSON.stringify(JSON.parse(files["package.json"]!), null, "\t");
  const app = addRunnableApp(host, { ...files, "package.json": `${manifest}\n` }, {});
  await app.start();
  expect(app.output).toContainEqual(expect.objectContaining({ warningKind: "pnpm-migration" }));
  expect(app.git("status", "--porcelain")).not.toMatch(/^ M|pnpm-/m);
  expect(app.read("node_modules/.modules.yaml")).toContain("pnpm@8.");

  await migrateAppToPnpmMajor({ appPath: app.folder });
  expect(await needsPnpmMigration(app.folder)).toBe(false);
  expect(app.git("show", "--name-only", "--format=")).toBe("package.json\npnpm-lock.yaml");
  expect(app.git("show", "--numstat", "--format=", "--", "package.json")).toMatch(/^1\t1\t/);
});

test("the packages of an app that does not speak of pnpm stay where npm can add to them", async () => {
  const manifest = files["package.json"]!.replace(
    '"packageManager":"pnpm@8.15.0"',
    '"private":true',
  );
  const app = addRunnableApp(host, { ...files, "package.json": manifest }, {});
  await app.start();
  expect(app.git("status", "--porcelain")).not.toContain("pnpm-");
  expect(app.read("node_modules/.modules.yaml")).toMatch(/nodeLinker"?: "?hoisted/);
});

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
  expect(app.printed()).toMatch(/ERR_PNPM_IGNORED_BUILDS.*is reinstalling/s);
  expect(await app.get()).toContain("Hello");
});
