/*
 * Carries out the file manager's requests: importing, creating, deleting, copying and moving in a
 * project. They all pass through changeProject, which takes the folder for writing, provides the
 * staging and the store for overwritten files, and tells the running app at the end. Requests with
 * several entries go through changeEach on top of that, which collects one outcome per entry.
 * Import and copy share copyInto, while a move treats links as entries of their own.
 */
import { mkdir, realpath } from "node:fs/promises";
import { posix } from "node:path";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { errorMessage, notFoundError } from "#bridge/shared/errors.ts";
import { locateEntry, type ProjectEntry, writeProjectFile } from "#host/base/project-folder.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { hasVersions } from "../app-records.ts";
import { type KeptFiles, replaceFiles } from "../changes/kept-files.ts";
import { stageSaved } from "../files/save-file.ts";
import { copyEntry, isOtherSpelling, moveEntry } from "../files/transfer.ts";
import { removeTree } from "../folders/staging.ts";
import type { AppServices } from "../services.ts";
import { writeInFolder } from "../work-in-folder.ts";

interface Project {
  appId: number;
  folder: string;
  /**
   * Takes the files that a change overwrites. All entries of one request share it.
   */
  kept: KeptFiles;
  /** Puts a change among the uncommitted files. */
  stage(path: string): Promise<void>;
}

/** Handles the requests by which a user manages the files of a project. */
export function registerFileManagerHandlers({
  tellRunningApp,
  newFileContent,
}: Pick<AppServices, "tellRunningApp" | "newFileContent">): void {
  const { importExternalFiles, createFile, createFolder, deletePaths, copyPaths, movePaths } =
    fileManagerContracts;

  async function changeProject<T>(appId: number, change: (project: Project) => Promise<T>) {
    // Filled by stage, so the running app hears of the same paths that were staged.
    const changedPaths: string[] = [];
    const result = await writeInFolder(appId, "manage-files", (folder) => {
      const stage = (path: string) => {
        changedPaths.push(path);
        return stageSaved(appId, folder, path);
      };
      return replaceFiles(folder, (kept) => change({ appId, folder, stage, kept }));
    });
    // Whole folders may have moved.
    tellRunningApp({ appId, changedPaths, fullSync: true });
    return result;
  }

  /** Handles the entries one after the other; one that fails does not stop the others. */
  async function changeEach<E, R>(
    { appId, entries }: { appId: number; entries: readonly E[] },
    describe: (entry: E) => R,
    change: (entry: E, project: Project) => Promise<void>,
  ) {
    // Errors of single entries are caught inside, so what was done before them stays. An error
    // from outside the loop, such as for an unknown app, still fails the whole request.
    const { result: results, warning } = await changeProject(appId, async (project) => {
      const outcomes: (R & { ok: boolean; error?: string })[] = [];
      for (const entry of entries) {
        try {
          // One at a time, since a later entry may build on an earlier one, as when two entries
          // overwrite the same target.
          await change(entry, project);
          outcomes.push({ ...describe(entry), ok: true });
        } catch (error) {
          outcomes.push({ ...describe(entry), ok: false, error: errorMessage(error) });
        }
      }
      return outcomes;
    });
    return { results, warning };
  }

  // From anywhere on the disk.
  registerContractHandler(importExternalFiles, (_event, input) =>
    changeEach(
      input,
      ({ sourcePath, destPath }) => ({ sourcePath, destPath }),
      async ({ sourcePath, destPath, overwrite }, project) =>
        copyInto(project, await locateSource(sourcePath), { displayPath: destPath, overwrite }),
    ),
  );

  registerContractHandler(createFile, async (_event, { appId, path }) => {
    // Fetched before the change begins, so a failure here leaves the project untouched.
    const content = await newFileContent(path);
    await changeProject(appId, async ({ folder, stage }) => {
      // With onlyNew an existing file makes this fail instead of being emptied. What gets staged
      // is the path that the write reports, since the request may spell it differently, as in
      // "src\new.ts".
      await stage((await writeProjectFile(folder, path, content, { onlyNew: true })).relativePath);
    });
  });

  registerContractHandler(createFolder, async (_event, { appId, path }) => {
    // A folder that is there already is no error. Nothing is staged, because git has no entry for
    // an empty folder.
    await changeProject(appId, async ({ folder }) =>
      mkdir((await locateEntry(folder, path)).fullPath, { recursive: true }),
    );
  });

  // Deletes a link itself, not what it leads to.
  registerContractHandler(deletePaths, (_event, { appId, paths }) =>
    changeEach(
      { appId, entries: paths },
      (path) => ({ path }),
      async (path, { folder, stage }) => {
        const entry = await locateEntry(folder, path, { followFinalSymlink: false });
        await removeTree(entry.fullPath);
        // Staged after the removal, so that git records the deletion.
        await stage(entry.relativePath);
      },
    ),
  );

  registerContractHandler(copyPaths, (_event, input) =>
    changeEach(
      input,
      ({ to }) => ({ path: to }),
      async ({ from, to, overwrite }, project) => {
        // Unlike in a move, the final link is followed here, so copying a link that leads out of
        // the project fails.
        const { fullPath } = await locateEntry(project.folder, from);
        await copyInto(project, fullPath, { displayPath: to, overwrite });
      },
    ),
  );

  registerContractHandler(movePaths, (_event, input) =>
    changeEach(
      input,
      ({ to }) => ({ path: to }),
      async ({ from, to, overwrite }, project) => {
        const { folder, stage } = project;
        // Neither end follows a final link: a link is moved as a link, and one at the target is
        // not written through.
        const source = await locateEntry(folder, from, { followFinalSymlink: false });
        const target = await locateEntry(folder, to, { followFinalSymlink: false });
        const options = transferTo(project, target, { displayPath: to, overwrite });
        await moveEntry(folder, source, target, options);
        // Git would find the file by its old spelling, and keep that.
        if (!isOtherSpelling(source.fullPath, target.fullPath)) await stage(source.relativePath);
        // Together with the staged source, this lets git show a rename instead of a deletion and
        // an untracked file.
        await stage(target.relativePath);
      },
    ),
  );
}

/** What a link leads to is imported in its place. */
async function locateSource(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    // Only a missing source becomes a not-found error; others, such as a denied access, go on
    // unchanged.
    if (!isMissing(error)) throw error;
    throw notFoundError(`Source does not exist: ${path}`);
  }
}

interface Target {
  /**
   * The path as the request gave it, which is what messages such as "Destination already exists:
   * c" show.
   */
  displayPath: string;
  overwrite: boolean | undefined;
}

async function copyInto(project: Project, source: string, wanted: Target): Promise<void> {
  const target = await locateEntry(project.folder, wanted.displayPath);
  // In a project with versions the repositories inside the source are left out. Git would
  // otherwise record a copied repository as one entry and not its files.
  await copyEntry(source, target.fullPath, {
    ...transferTo(project, target, wanted),
    withoutRepositories: hasVersions(project.appId, project.folder),
  });
  await project.stage(target.relativePath);
}

/** The options of a transfer to a place in the project. */
const transferTo = (
  { appId, kept }: Project,
  { relativePath }: ProjectEntry,
  { displayPath, overwrite }: Target,
) => ({
  displayPath,
  keep: overwrite
    ? (paths: string[]) => {
        // The paths are relative to the target and are made relative to the project: "old" in the
        // target "b" becomes "b/old". Without overwrite there is no keep function at all.
        const replaced = paths.map((path) => posix.join(relativePath, path));
        return kept.keepUnversioned(appId, relativePath, replaced);
      }
    : undefined,
});
