import { existsSync } from "node:fs";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitService } from "#host/git/index.ts";
import { hasVersions } from "../app-records.ts";
import type { CloudSandboxSync } from "../services.ts";
import { locateEntry, writeProjectFile } from "#host/base/project-folder.ts";

const log = createLogger("app_handlers");

/**
 * Writes a file that a person has edited, and stages it for their next commit. Returns whether the
 * app did not have it before.
 */
export async function saveEditedFile(
  { appId, folder, sandboxes }: { appId: number; folder: string; sandboxes: CloudSandboxSync },
  filePath: string,
  content: string | Uint8Array,
): Promise<boolean> {
  const { relativePath, fullPath } = await locateEntry(folder, filePath);
  const isNew = !existsSync(fullPath);
  try {
    await writeProjectFile(folder, relativePath, content);
  } catch (error) {
    log.error(`Error writing file ${filePath} for app ${appId}:`, error);
    const message = `Failed to write file: ${errorMessage(error)}`;
    throw new VelkrinStudioError(message, ErrorKind.External, { cause: error });
  }
  // It is saved, and the next commit takes it in anyhow.
  if (hasVersions(appId, folder))
    await gitService
      .stageFile({ path: folder, filepath: relativePath })
      .catch((error: unknown) => log.warn(`Could not stage ${relativePath}:`, error));
  sandboxes.scheduleCloudSandboxSync({ appId, changedPaths: [relativePath] });
  return isNew;
}
