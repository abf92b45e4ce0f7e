import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** The folder of the application itself; the built host is deeper in it than the sources. */
export const applicationFolder = findApplicationFolder(import.meta.dirname);

export const applicationIcon = join(applicationFolder, "assets", "icon", "logo.png");

export const applicationVersion = readVersion(join(applicationFolder, "package.json"));

function readVersion(packageFile: string): string {
  return (JSON.parse(readFileSync(packageFile, "utf8")) as { version: string }).version;
}

function findApplicationFolder(folder: string): string {
  if (existsSync(join(folder, "package.json"))) return folder;
  const parent = dirname(folder);
  if (parent === folder) throw new Error("The application's own files are incomplete.");
  return findApplicationFolder(parent);
}
