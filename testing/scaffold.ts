// The scaffold's packages and the managed pnpm, installed once for all tests.
import { execFileSync } from "node:child_process";
import { createHash, hash as hashOf } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import {
  copyFile,
  cp,
  mkdir,
  mkdtemp,
  readFile,
  realpath,
  rename,
  rm,
  writeFile,
} from "node:fs/promises";
import { basename, join } from "node:path";
import { globSync } from "tinyglobby";
import { prependPathEntry } from "#host/base/search-path.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { askForVersion } from "#host/runner/pnpm/ask-for-version.ts";
import { defaultPnpmInstallCommand, pnpmSafeFlags } from "#host/runner/pnpm/commands.ts";
import { pnpmPackageFor } from "#host/runner/pnpm/managed-pnpm.ts";
import { bypassLockOption } from "#host/runner/servers/vite-lock.ts";

const root = join(import.meta.dirname, "..");
const scaffold = join(root, "scaffold");
const cache = join(root, ".cache");

/** Taken before a test host moves HOME: the machine's own settings say where the registry is. */
const machineEnv = userEnvironment();

/** With these, pnpm finds every package of the scaffold on the disk. Newer versions read the second. */
export const sharedStoreEnv = {
  NPM_CONFIG_STORE_DIR: join(cache, "pnpm-store"),
  pnpm_config_store_dir: join(cache, "pnpm-store"),
};

/** Apps install their packages from where this machine gets its own. Each test process inherits the answer. */
export function packageRegistryEnv(): Record<string, string> {
  process.env.MACHINE_REGISTRY ??= execFileSync("npm", ["config", "get", "registry"], {
    encoding: "utf8",
  }).trim();
  return { NPM_CONFIG_REGISTRY: process.env.MACHINE_REGISTRY };
}

let installed: Promise<string> | undefined;

/** Resolves a folder that holds "app" and "pnpm". Only the first call on a machine takes long. */
export function installScaffold(): Promise<string> {
  return (installed ??= install());
}

/** Gives a copy of the scaffold its packages in about a second. It needs `sharedStoreEnv`. */
export async function giveInstalledPackages(appFolder: string): Promise<void> {
  const from = join(await installScaffold(), "app", "node_modules");
  const to = join(appFolder, "node_modules");
  await linkFiles(from, to);
  for (const record of recordsOfPnpm) {
    await rm(join(to, record));
    await copyFile(join(from, record), join(to, record));
  }
  await keepBundles(join(to, ".vite", "deps", "_metadata.json"), await realpath(appFolder));
}

/** Vite would take seconds to bundle the packages again, because the folder of the app is another one. */
async function keepBundles(record: string, appFolder: string): Promise<void> {
  const config = await readFile(join(await installScaffold(), viteConfigText), "utf8");
  const { root: former } = JSON.parse(config) as { root: string };
  const hash = hashOf("sha256", config.replaceAll(former, appFolder)).slice(0, 8);
  const text = await readFile(record, "utf8");
  await rm(record);
  await writeFile(record, text.replace(/(?<="configHash": ")\w+/, hash));
}

/** Copies by hard links, as pnpm does: it replaces the files of packages and never writes into them. */
async function linkFiles(from: string, to: string): Promise<void> {
  const { code } = await spawnBuffered({ command: "cp", args: ["-al", from, to] });
  if (code !== 0) await cp(from, to, { recursive: true, verbatimSymlinks: true });
}

/**
 * What pnpm notes about an installation. It writes into these files, so an app that shared them
 * would have every later app install its packages again.
 */
const recordsOfPnpm = [".modules.yaml", ".pnpm-workspace-state-v1.json"];

/**
 * Spares a host the download of its managed pnpm. Each host gets its own: one that waits too long for
 * an answer of pnpm installs it anew, and would take it away from all others for that time.
 */
export async function giveManagedPnpm(userData: string): Promise<void> {
  const folder = join(userData, "managed-tools");
  await mkdir(folder, { recursive: true });
  await linkFiles(join(await installScaffold(), "pnpm"), join(folder, "pnpm"));
}

async function install(): Promise<string> {
  const nodeVersion = await run("node --version", root);
  const hash = createHash("sha256").update(nodeVersion + defaultPnpmInstallCommand);
  const files = ["package.json", "pnpm-*", "vendor/*", "vite.config.ts", "src/**"];
  for (const file of globSync(files, { cwd: scaffold }).toSorted())
    hash.update(readFileSync(join(scaffold, file)));
  return keepInCache(`scaffold-${hash.digest("hex").slice(0, 12)}`, async (staging) => {
    const app = join(staging, "app");
    await run(`npm install --prefix pnpm ${pnpmPackageFor(nodeVersion)}`, staging);
    // Each host would ask this pnpm for its version; the answer goes with the files.
    const pnpm = join(staging, "pnpm");
    const env = prependPathEntry(machineEnv, join(pnpm, "node_modules", ".bin"));
    await askForVersion(pnpm, { env });
    await cp(scaffold, app, { recursive: true });
    await run(`../pnpm/node_modules/.bin/${defaultPnpmInstallCommand}`, app);
    const vite = "node_modules/vite/bin/vite.js";
    await run(`"${process.execPath}" ${vite} optimize`, app);
    // Started as the application does it, since the options change the configuration.
    const noteConfig = new URL("vite-config-text.ts", import.meta.url).href;
    const start = `"${process.execPath}" --import ${noteConfig} ${vite} --host 127.0.0.1 ${bypassLockOption}`;
    await run(start, app, { VITE_CONFIG_TEXT: join(staging, viteConfigText) });
  });
}

const viteConfigText = "vite-config.json";

/** What the prompts tell a model to install, and Next.js, in the versions that they teach. */
const taughtPackages = [
  "@neondatabase/auth@0.5.0-beta",
  "@neondatabase/serverless@1.2.2",
  "@supabase/auth-ui-react@0.4.7",
  "@supabase/auth-ui-shared@0.1.8",
  "@supabase/supabase-js@2.120.1",
  "next@16.2.11",
  "nitro@3.0.260903-beta",
];

/** Resolves a folder with the packages of the scaffold and of all that the prompts teach. */
export async function installTaughtPackages(): Promise<string> {
  const installation = await installScaffold();
  const hash = createHash("sha256").update([basename(installation), ...taughtPackages].join());
  return keepInCache(`taught-${hash.digest("hex").slice(0, 12)}`, async (staging) => {
    for (const name of ["package.json", "pnpm-lock.yaml", "pnpm-workspace.yaml", "vendor"])
      await cp(join(installation, "app", name), join(staging, name), { recursive: true });
    const pnpm = join(installation, "pnpm", "node_modules", ".bin", "pnpm");
    await run(`${pnpm} ${pnpmSafeFlags.join(" ")} add ${taughtPackages.join(" ")}`, staging);
  });
}

async function keepInCache(name: string, fill: (staging: string) => Promise<void>) {
  const folder = join(cache, name);
  if (existsSync(folder)) return folder;
  await mkdir(cache, { recursive: true });
  const staging = await mkdtemp(`${folder}-`);
  try {
    await fill(staging);
    await rename(staging, folder).catch((error: unknown) => {
      // Another process may have been faster.
      if (!existsSync(folder)) throw error;
    });
    return folder;
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

async function run(command: string, cwd: string, more: NodeJS.ProcessEnv = {}): Promise<string> {
  const env = { ...machineEnv, ...sharedStoreEnv, ...more };
  const { code, stdout, stderr } = await spawnBuffered({ command, cwd, env });
  if (code !== 0) throw new Error(`"${command}" failed.\n${stdout}\n${stderr}`);
  return stdout.trim();
}

/** For Vitest's `globalSetup`: no journey's time limit has to cover the first install. */
export async function setup(): Promise<void> {
  packageRegistryEnv();
  await installScaffold();
}
