import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { type CommandRunner, runCommandForOutput } from "../processes/run-command-for-output.ts";

type Options = Parameters<CommandRunner>[2];

/**
 * Asks pnpm for its version, which takes more than a second of the processor's time. The answer of the
 * one that we have installed in `folder` is kept there, until its files or the Node.js below it change.
 */
export async function askForVersion(
  folder: string,
  options: Options,
  run: CommandRunner = runCommandForOutput,
): Promise<string> {
  const record = join(folder, "answer.json");
  const state = await stateOf(folder, options, run).catch(() => null);
  if (state) {
    const known = parseJson(await readFile(record, "utf8").catch(() => ""));
    if (isRecord(known) && known.state === state) return String(known.version);
  }
  const version = (await run("pnpm", ["--version"], options)).stdout.trim();
  // A record that can't be written only means that pnpm is asked again.
  if (state) await writeWholeFile(record, JSON.stringify({ state, version })).catch(() => {});
  return version;
}

/** Throws when the folder holds no pnpm: then another one answers. */
async function stateOf(folder: string, options: Options, run: CommandRunner): Promise<string> {
  const packages = join(folder, "node_modules");
  const names = [".bin/pnpm"];
  for (const part of ["pnpm/bin", "pnpm/dist"]) {
    const files: string[] = await readdir(join(packages, part)).catch(() => []);
    names.push(...files.toSorted().map((name) => `${part}/${name}`));
  }
  const files = await Promise.all(
    names.map(async (name) => {
      const { size, mode, mtimeMs } = await stat(join(packages, name));
      return [name, size, mode, mtimeMs];
    }),
  );
  const { stdout } = await run("node", ["--version"], options);
  return JSON.stringify([stdout.trim(), files]);
}
