import { realpath } from "node:fs/promises";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { copyEntry } from "../../files/transfer.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import type { ChangeProject } from "./project.ts";
import { runBatch } from "./run-batch.ts";

/** Copies files and folders from anywhere on the disk into a project. */
export function registerImportExternalFiles(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.importExternalFiles, (_event, { appId, entries }) =>
    changeProject(appId, ({ folder, stage }) =>
      runBatch(
        entries,
        ({ sourcePath, destPath }) => ({ sourcePath, destPath }),
        async ({ sourcePath, destPath, overwrite }) => {
          const source = await locateSource(sourcePath);
          const target = await locateEntry(folder, destPath);
          await copyEntry(source, target.fullPath, { overwrite, displayPath: destPath });
          await stage(target.relativePath);
        },
      ),
    ),
  );
}

/** What a link leads to is imported in its place. */
async function locateSource(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (!isMissing(error)) throw error;
    throw new VelkrinStudioError(`Source does not exist: ${path}`, ErrorKind.NotFound);
  }
}
