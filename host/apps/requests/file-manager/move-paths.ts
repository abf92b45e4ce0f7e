/*
 * Moves or renames entries within a project, as a batch. Both ends are located before the move,
 * because their relative paths are needed afterwards to stage the removal at the old place and the
 * file at the new one.
 */
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { isOtherSpelling, moveEntry } from "../../files/transfer.ts";
import { type ChangeProject, transferTo } from "./project.ts";
import { runBatch } from "./run-batch.ts";

export function registerMovePaths(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.movePaths, (_event, input) =>
    runBatch(
      changeProject,
      input,
      ({ to }) => ({ path: to }),
      async ({ from, to, overwrite }, project) => {
        const { folder, stage } = project;
        // A link is moved as the link it is, and a link at the target is not followed either.
        const source = await locateEntry(folder, from, { followFinalSymlink: false });
        const target = await locateEntry(folder, to, { followFinalSymlink: false });
        const options = transferTo(project, target, { displayPath: to, overwrite });
        await moveEntry(folder, source, target, options);
        // Git would find the file by its old spelling, and keep that.
        if (!isOtherSpelling(source.fullPath, target.fullPath)) await stage(source.relativePath);
        await stage(target.relativePath);
      },
    ),
  );
}
