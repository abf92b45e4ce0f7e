import { existsSync } from "node:fs";
import { join } from "node:path";
import { createLogger } from "#host/core/logging.ts";
import { gitService } from "#host/git/index.ts";
import { loadApp } from "../../app-records.ts";
import { resolveAppDirectory } from "../../names.ts";

const log = createLogger("file_manager_handlers");

/** The folder of a project, and how its changes come among the uncommitted files. */
export function openProject(appId: number): {
  folder: string;
  stage(path: string): Promise<void>;
} {
  const folder = resolveAppDirectory(loadApp(appId));
  const hasRepository = existsSync(join(folder, ".git"));
  return {
    folder,
    async stage(path) {
      if (!hasRepository) return;
      try {
        await gitService.stageFile({ path: folder, filepath: path });
      } catch (error) {
        log.warn(`Failed to git stage ${path}:`, error);
      }
    },
  };
}
