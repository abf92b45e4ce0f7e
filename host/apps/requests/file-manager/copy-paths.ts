import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { copyEntry } from "../../files/transfer.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import type { ChangeProject } from "./project.ts";
import { runBatch } from "./run-batch.ts";

export function registerCopyPaths(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.copyPaths, (_event, { appId, entries }) =>
    changeProject(appId, ({ folder, stage }) =>
      runBatch(
        entries,
        ({ to }) => ({ path: to }),
        async ({ from, to, overwrite }) => {
          const source = await locateEntry(folder, from);
          const target = await locateEntry(folder, to);
          await copyEntry(source.fullPath, target.fullPath, { overwrite, displayPath: to });
          await stage(target.relativePath);
        },
      ),
    ),
  );
}
