import { hash } from "node:crypto";
import { conflictError, errorMessage, externalError, isConflict } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  changeProjectFile,
  largeFileLimit,
  locateEntry,
  readProjectFile,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import { decodeText, describeNewEncoding, encodeLike } from "#host/base/text-encoding.ts";
import { gitService } from "#host/git/git-service.ts";
import { gitIsStagedInPart } from "#host/git/working-tree.ts";
import { hasVersions } from "../app-records.ts";
import { replaceFiles } from "../changes/kept-files.ts";
import type { TellRunningApp } from "../services.ts";
import { withCsvMark } from "./csv-mark.ts";

const log = createLogger("app_handlers");

/** Names a content. A window can name the texts that it shows in the same way: by their SHA-256. */
export const fileVersionOf = (content: string | Uint8Array): string =>
  hash("sha256", (typeof content !== "string" && decodeText(content)?.text) || content);

export interface EditedFile {
  path: string;
  content: string | Uint8Array;
  /** Nothing else may be replaced: the `fileVersionOf` of what the person has seen, null for no file. */
  seen?: string | null | undefined;
}

/** Writes a file that a person has edited, and stages it for their next commit. */
export async function saveEditedFile(
  {
    appId,
    folder,
    tellRunningApp,
  }: { appId: number; folder: string; tellRunningApp: TellRunningApp },
  { path, content, seen }: EditedFile,
) {
  const { relativePath } = await locateEntry(folder, path);
  const file = { path: relativePath, content, seen };
  // Who stages his changes in parts could not do that again.
  const isHis =
    hasVersions(appId, folder) &&
    (await gitIsStagedInPart({ path: folder, filepath: relativePath }).catch(() => false));
  const saved = await replaceFile({ appId, folder }, file).catch((error: unknown) => {
    if (isConflict(error)) throw error;
    log.error(`Error writing file ${path} for app ${appId}:`, error);
    throw externalError(`Failed to write file: ${errorMessage(error)}`, error);
  });
  if (!isHis) await stageSaved(appId, folder, relativePath);
  tellRunningApp({ appId, changedPaths: [relativePath] });
  return saved;
}

const losesEncoding = (present: Uint8Array, content: string | Uint8Array) =>
  typeof content === "string" &&
  describeNewEncoding(present, encodeLike(present, content)) !== undefined;

/** Writes a file. What it replaces unseen is kept, unless a version has it. */
export async function replaceFile(
  { appId, folder }: { appId: number; folder: string },
  { path, content, seen }: EditedFile,
) {
  const version = fileVersionOf(content);
  const { result, warning } = await replaceFiles(folder, (kept) =>
    changeProjectFile(folder, path, async (options) => {
      const present = await readProjectFile(folder, path, { maxBytes: largeFileLimit });
      const presentVersion = present && fileVersionOf(present);
      if (seen !== undefined && ![seen, version].includes(presentVersion))
        throw conflictError(`${path} has changed on the disk.`);
      const isUnseen = seen === undefined && presentVersion !== version;
      // Undoing the edit would not bring back the old encoding.
      if (present && (isUnseen || losesEncoding(present, content)))
        await kept.keepUnversioned(appId, path);
      const written =
        typeof content === "string"
          ? withCsvMark(appId, { path, content, before: present ?? "" })
          : content;
      const { newEncoding } = await writeProjectFile(folder, path, written, options);
      return { isNew: present === null, newEncoding };
    }),
  );
  const warnings = [result.newEncoding, warning].filter(Boolean).join("\n");
  return { isNew: result.isNew, version, warning: warnings || undefined };
}

/** Never fails: the file is saved, and the next commit takes it in anyhow. */
export async function stageSaved(appId: number, folder: string, filepath: string): Promise<void> {
  if (hasVersions(appId, folder))
    await gitService
      .stageFile({ path: folder, filepath })
      .catch((error: unknown) => log.warn(`Could not stage ${filepath}:`, error));
}
