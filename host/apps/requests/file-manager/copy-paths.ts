/*
 * Copies entries within one project, each as one step of a batch. The source is located in the
 * project first; copyInto then does the part that an import from elsewhere on the disk shares,
 * which is to locate the target, copy and stage.
 */
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { copyEntry } from "../../files/transfer.ts";
import { type ChangeProject, type Project, transferTo } from "./project.ts";
import { runBatch } from "./run-batch.ts";

export function registerCopyPaths(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.copyPaths, (_event, input) =>
    runBatch(
      changeProject,
      input,
      ({ to }) => ({ path: to }),
      async ({ from, to, overwrite }, project) => {
        const { fullPath } = await locateEntry(project.folder, from);
        await copyInto(project, fullPath, { displayPath: to, overwrite });
      },
    ),
  );
}

/**
 * The source is a full path and is not checked against the project here; only the target is
 * located inside it.
 */
export async function copyInto(
  project: Project,
  source: string,
  options: Parameters<typeof transferTo>[2],
): Promise<void> {
  const target = await locateEntry(project.folder, options.displayPath);
  await copyEntry(source, target.fullPath, transferTo(project, target, options));
  await project.stage(target.relativePath);
}
