import { existsSync } from "node:fs";
import { dirname, join } from "node:path";

/** The folder of the application itself; the built host lies deeper in it than the sources. */
export const applicationFolder = findApplicationFolder(import.meta.dirname);

function findApplicationFolder(folder: string): string {
  if (existsSync(join(folder, "package.json"))) return folder;
  const parent = dirname(folder);
  if (parent === folder) throw new Error("The application's own files are incomplete.");
  return findApplicationFolder(parent);
}
