/*
 * Provides the one route by which the file requests change a project. The changer works in the
 * app's folder, gives the change a Project with a stage function bound to that app and with the
 * files kept from being lost, and tells the running app afterwards. transferTo turns such a
 * Project and a located target into the options of a copy or move.
 */
import { posix } from "node:path";
import type { ProjectEntry } from "#host/base/project-folder.ts";
import { type KeptFiles, replaceFiles } from "../../changes/kept-files.ts";
import { stageSaved } from "../../files/save-file.ts";
import type { TellRunningApp } from "../../services.ts";
import { writeInFolder } from "../../work-in-folder.ts";

export interface Project {
  appId: number;
  folder: string;
  kept: KeptFiles;
  /** Puts a change among the uncommitted files. */
  stage(path: string): Promise<void>;
}

export type ChangeProject = <T>(
  appId: number,
  change: (project: Project) => Promise<T>,
) => ReturnType<typeof replaceFiles<T>>;

export function createProjectChanger(tellRunningApp: TellRunningApp): ChangeProject {
  return async (appId, change) => {
    const result = await writeInFolder(appId, "manage-files", (folder) => {
      const stage = (path: string) => stageSaved(appId, folder, path);
      return replaceFiles(folder, (kept) => change({ appId, folder, stage, kept }));
    });
    // Whole folders may have moved.
    tellRunningApp({ appId, fullSync: true });
    return result;
  };
}

/** The options of a transfer to a place in the project. */
export const transferTo = (
  { appId, kept }: Project,
  { relativePath }: ProjectEntry,
  { displayPath, overwrite }: { displayPath: string; overwrite: boolean | undefined },
) => ({
  displayPath,
  keep: overwrite
    ? (paths: string[]) => {
        // The paths come relative to the target: for a target "docs", "a/b.md" becomes
        // "docs/a/b.md".
        const replaced = paths.map((path) => posix.join(relativePath, path));
        return kept.keepUnversioned(appId, relativePath, replaced);
      }
    : undefined,
});
