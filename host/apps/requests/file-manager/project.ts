import { createLogger } from "#host/base/logging.ts";
import { gitService } from "#host/git/index.ts";
import { hasVersions } from "../../app-records.ts";
import type { CloudSandboxSync } from "../../services.ts";
import { writeInFolder } from "../../work-in-folder.ts";

const log = createLogger("file_manager_handlers");

interface Project {
  folder: string;
  /** Puts a change among the uncommitted files. */
  stage(path: string): Promise<void>;
}

export type ChangeProject = <T>(
  appId: number,
  change: (project: Project) => Promise<T>,
) => Promise<T>;

export function createProjectChanger(sandboxes: CloudSandboxSync): ChangeProject {
  return async (appId, change) => {
    const result = await writeInFolder(appId, "manage-files", (folder) =>
      change(projectIn(appId, folder)),
    );
    // Whole folders may have moved.
    sandboxes.scheduleCloudSandboxSync({ appId, fullSync: true });
    return result;
  };
}

function projectIn(appId: number, folder: string): Project {
  const isVersioned = hasVersions(appId, folder);
  return {
    folder,
    async stage(path) {
      if (!isVersioned) return;
      try {
        await gitService.stageFile({ path: folder, filepath: path });
      } catch (error) {
        log.warn(`Failed to git stage ${path}:`, error);
      }
    },
  };
}
