/*
 * Reports on a folder before its import: the real path of the source folder feeds both the list of
 * ignored env files and the climb to a surrounding repository.
 */
import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { dirname, join } from "node:path";
import { importContracts } from "#bridge/contracts/import.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { listIgnoredEnvFiles } from "../../folders/copy-project.ts";
import { findSourceFolder } from "../../import-project.ts";

export function registerCheckFolder(): void {
  registerContractHandler(importContracts.checkFolder, async (_event, { path }) => {
    const folder = await realpath(await findSourceFolder(path));
    return {
      envFiles: await listIgnoredEnvFiles(folder),
      repositoryAround: findRepositoryAround(folder),
    };
  });
}

/** Null for a folder that is a repository itself. */
function findRepositoryAround(folder: string): string | null {
  let place = folder;
  // With .git only in /work/mono, the folder /work/mono/shop climbs once and gives /work/mono.
  while (!existsSync(join(place, ".git"))) {
    // The root is its own parent, which ends the climb.
    if (dirname(place) === place) return null;
    place = dirname(place);
  }
  return place === folder ? null : place;
}
