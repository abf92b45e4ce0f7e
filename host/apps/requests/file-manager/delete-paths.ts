/*
 * Deletes the entries of a batch from a project one by one and stages each removal.
 */
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { removeTree } from "../../folders/staging.ts";
import type { ChangeProject } from "./project.ts";
import { runBatch } from "./run-batch.ts";

/** Deletes a link itself, not what it leads to. */
export function registerDeletePaths(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.deletePaths, (_event, { appId, paths }) =>
    runBatch(
      changeProject,
      { appId, entries: paths },
      (path) => ({ path }),
      async (path, { folder, stage }) => {
        // If the final link were followed, fullPath would name what it leads to, and that would be
        // removed instead.
        const { relativePath, fullPath } = await locateEntry(folder, path, {
          followFinalSymlink: false,
        });
        await removeTree(fullPath);
        // Staged only after the removal, so that git finds the entry gone.
        await stage(relativePath);
      },
    ),
  );
}
