import { existsSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { isSidePart } from "#host/apps/side-part.ts";
import { findTsconfig, findTypeScriptPackage } from "#host/apps/find-typescript.ts";

const mainPackage = /\b(web|dashboard|frontend|front|client|app)\b/i;

/** The app's own configuration or, in a workspace, that of the package most likely to be the app. */
export function findProjectConfig(appPath: string): string | undefined {
  for (const folder of candidateFolders(appPath)) {
    const config = findTsconfig(folder);
    if (config) return config;
  }
  return undefined;
}

/** The compiler that belongs to the configuration: the root of a workspace may have none. */
export function findProjectTypeScript(appPath: string): string | undefined {
  const config = findProjectConfig(appPath);
  return findTypeScriptPackage(config ? dirname(config) : appPath);
}

function* candidateFolders(appPath: string): Generator<string> {
  yield appPath;
  yield* subfolders(join(appPath, "apps"));
  yield* subfolders(join(appPath, "packages"));
  yield* subfolders(appPath).filter((folder) => existsSync(join(folder, "package.json")));
}

function subfolders(parent: string): string[] {
  const score = (name: string) => (isSidePart(name) ? 20 : 0) - (mainPackage.test(name) ? 10 : 0);
  try {
    return readdirSync(parent, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => name)
      .filter((name) => !name.startsWith(".") && name !== "node_modules")
      .toSorted((a, b) => score(a) - score(b) || a.localeCompare(b))
      .map((name) => join(parent, name));
  } catch {
    return [];
  }
}
