import { existsSync } from "node:fs";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { gitService } from "#host/git/index.ts";
import { workInFolder } from "../../work-in-folder.ts";

const log = createLogger("file_manager_handlers");

interface Project {
  folder: string;
  /** Puts a change among the uncommitted files. */
  stage(path: string): Promise<void>;
}

export function changeProject<T>(
  appId: number,
  change: (project: Project) => Promise<T>,
): Promise<T> {
  return workInFolder(appId, "manage-files", (folder) => {
    const hasRepository = existsSync(join(folder, ".git"));
    return change({
      folder,
      async stage(path) {
        if (!hasRepository) return;
        try {
          await gitService.stageFile({ path: folder, filepath: path });
        } catch (error) {
          log.warn(`Failed to git stage ${path}:`, error);
        }
      },
    });
  });
}
