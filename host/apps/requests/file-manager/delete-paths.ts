import { rm } from "node:fs/promises";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { resolveExistingAppEntry } from "../../files/safe-paths.ts";
import { openProject } from "./project.ts";
import { runBatch } from "./run-batch.ts";

/** Of a link, only the link itself is deleted. */
export function registerDeletePaths(): void {
  registerContractHandler(fileManagerContracts.deletePaths, (_event, { appId, paths }) => {
    const { folder, stage } = openProject(appId);
    return runBatch(
      paths,
      (path) => ({ path }),
      async (path) => {
        const { relativePath, fullPath } = await resolveExistingAppEntry(folder, path);
        await rm(fullPath, { recursive: true, force: true });
        await stage(relativePath);
      },
    );
  });
}
