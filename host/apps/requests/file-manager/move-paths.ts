import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { isOtherSpelling, moveEntry } from "../../files/transfer.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import type { ChangeProject } from "./project.ts";
import { runBatch } from "./run-batch.ts";

export function registerMovePaths(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.movePaths, (_event, { appId, entries }) =>
    changeProject(appId, ({ folder, stage }) =>
      runBatch(
        entries,
        ({ to }) => ({ path: to }),
        async ({ from, to, overwrite }) => {
          const source = await locateEntry(folder, from, { followFinalSymlink: false });
          const target = await locateEntry(folder, to, { followFinalSymlink: false });
          await moveEntry(folder, source, target, { overwrite, displayPath: to });
          // Git would find the file by its old spelling, and keep that.
          if (!isOtherSpelling(source.fullPath, target.fullPath)) await stage(source.relativePath);
          await stage(target.relativePath);
        },
      ),
    ),
  );
}
