/*
 * Brings entries from outside into a project as a batch. Only the source is treated differently
 * from a copy within the project: it is resolved on the disk as it is, and copyInto then locates
 * the target, copies and stages.
 */
import { realpath } from "node:fs/promises";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { notFoundError } from "#bridge/shared/errors.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { copyInto } from "./copy-paths.ts";
import type { ChangeProject } from "./project.ts";
import { runBatch } from "./run-batch.ts";

/** Copies files and folders from anywhere on the disk into a project. */
export function registerImportExternalFiles(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.importExternalFiles, (_event, input) =>
    runBatch(
      changeProject,
      input,
      ({ sourcePath, destPath }) => ({ sourcePath, destPath }),
      async ({ sourcePath, destPath, overwrite }, project) =>
        copyInto(project, await locateSource(sourcePath), { displayPath: destPath, overwrite }),
    ),
  );
}

/** What a link leads to is imported in its place. */
async function locateSource(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    // Only a missing source is reported as not found, with its path; another failure, such as a
    // lack of permission, passes on unchanged.
    if (!isMissing(error)) throw error;
    throw notFoundError(`Source does not exist: ${path}`);
  }
}
