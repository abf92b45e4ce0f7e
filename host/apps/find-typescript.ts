import { existsSync, realpathSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, dirname, join, resolve } from "node:path";
import { z } from "zod";
import { readProjectTextSync } from "#host/base/project-folder.ts";

/** In the order of preference: the second often only refers to the first. */
export const tsconfigNames = ["tsconfig.app.json", "tsconfig.json"];

const text = z.string().optional().catch(undefined);
const packageSchema = z.object({
  version: text,
  main: text,
  bin: z.object({ tsc: text, "vue-tsc": text }).catch({}),
});

/** The real path of the `package.json` of the package that Node would give the code in a folder. */
export function findInstalledPackage(start: string, name: string): string | undefined {
  for (let folder = resolve(start); ; folder = dirname(folder)) {
    const path = join(folder, "node_modules", name, "package.json");
    if (existsSync(path)) return realpathSync(path);
    if (dirname(folder) === folder) return undefined;
  }
}

export const findTypeScriptPackage = (folder: string) => findInstalledPackage(folder, "typescript");

/** The path of the `package.json` of the TypeScript that comes with the application. */
export const ownTypeScriptPackage = () =>
  createRequire(import.meta.url).resolve("typescript6/package.json");

export function readTypeScriptPackage(packageJsonPath: string) {
  const folder = dirname(packageJsonPath);
  const manifest = readProjectTextSync(folder, basename(packageJsonPath));
  const { version, main, bin } = packageSchema.parse(JSON.parse(manifest ?? ""));
  const cli = bin.tsc ?? bin["vue-tsc"];
  return {
    version: version ?? "unknown",
    compilerPath: resolve(folder, main ?? "lib/typescript.js"),
    cliPath: cli && resolve(folder, cli),
  };
}

export function findTsconfig(folder: string): string | undefined {
  return tsconfigNames.map((name) => join(folder, name)).find((path) => existsSync(path));
}
