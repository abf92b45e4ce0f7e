/*
 * Copies one file into an app, from the app itself, from an attachment or from an absolute path in
 * one of its media folders. Reading and writing are separate steps: a source can be read into
 * memory first and handed over later, which lets an answer delete or move the original in between.
 * The copy by a tool goes through the same two steps, and adds the resource claims, the record of
 * the turn, staging and deployment. The destination is settled before the checks on secrets and
 * file kinds, since it may name a folder.
 */
import { existsSync } from "node:fs";
import { basename, isAbsolute } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { fromAppRoot } from "#host/apps/files/from-app-root.ts";
import { getAppMediaDirs, resolveAttachment } from "#host/apps/files/media-manifest.ts";
import { withoutUnseenParts } from "#host/apps/files/unseen-parts.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { type EntryChange, listNew } from "#host/apps/changes/entries.ts";
import { writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import {
  largeFileLimit,
  openFileWithinRoot,
  type ProjectEntry,
  readOpenedFile,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import { assertStaysSecret } from "#host/base/secret-files.ts";
import { findEntry, isWithin, safeJoin } from "#host/base/safe-paths.ts";
import {
  getSupabaseFunctionName,
  isSupabaseFunctionPath,
  isSupabaseSharedModulePath,
} from "#host/cloud/supabase/function-paths.ts";
import { gitStageFile } from "#host/git/working-tree.ts";
import { supabaseProjectOf } from "#host/cloud/app-links.ts";
import { noteNewFunctions } from "#host/cloud/supabase/deployed-functions.ts";
import { deploySupabaseFunction } from "#host/cloud/supabase/functions.ts";
import { locateFile } from "./locate.ts";
import { assertKeepsKind } from "./other-kinds.ts";
import { logger } from "./report.ts";

/**
 * Needs a slash or the end after "media": ".morvint/media/a.png" matches,
 * ".morvint/mediafiles/a.png" does not.
 */
const mediaReference = /^(attachments:|\.(morvint|velkrinStudio)[\\/]media([\\/]|$))/;

/** What lies there, an app shows to everybody. */
const servedFolder = /(^|\/)(public|src|static)\//;

/** A file that has been read to be copied. */
export interface CopySource {
  /**
   * Compared with the destination when secrets are checked, and names the copy if the source was
   * read beforehand.
   */
  realPath: string;
  content: Buffer;
  /** As a script is, or a hook of git. */
  isExecutable: boolean;
}

/**
 * One copy by itself, as a tool makes it: staged, and deployed when it lands in an edge function.
 * Returns the copy's path and what has changed, too.
 */
export function executeCopyTag({
  from,
  to,
  appId,
  requestId,
}: {
  from: string | CopySource;
  to: string;
  appId: number;
  requestId: string;
}): Promise<{
  path: string;
  changes: EntryChange[];
  sharedModuleChanged: boolean;
  /**
   * Set when the copy is in place but its function could not be deployed.
   */
  deployError?: unknown;
}> {
  // A source that is already in memory needs no claim on the media.
  const isMedia = typeof from === "string" && (isAbsolute(from) || mediaReference.test(from));
  const media = isMedia ? [readResourceClaim("media")] : [];
  const operation = "copy-app-file";
  const resources = [readResourceClaim("app-path"), readResourceClaim("provider"), ...media];
  return appOperationCoordinator.run({ appId, operation, resources }, async () => {
    const app = loadApp(appId);
    const turn = { appId, requestId };
    const copy = async (appPath: string) => {
      const filepath = await copyIntoApp(appPath, from, to);
      if (app.type !== "chat") {
        // A failed staging is logged and no more, as the copy is already on the disk.
        await gitStageFile({ path: appPath, filepath }).catch((error: unknown) =>
          logger.warn(`Failed to git add copied file ${to}:`, error),
        );
      }
      return filepath;
    };
    const { result: path, changes } = await writeForTurn(turn, operation, [to], copy);

    // Uses the final path, not `to`: "public/" may have become "public/logo.png".
    const result = { path, changes, sharedModuleChanged: isSupabaseSharedModulePath(path) };
    const project = supabaseProjectOf(app);
    if (!project || !isSupabaseFunctionPath(path)) return result;
    const functionName = getSupabaseFunctionName(path);
    // Comes before the deployment, so the new function is noted even if that fails.
    noteNewFunctions({ ...project, appId }, listNew(changes));
    try {
      await deploySupabaseFunction({
        ...project,
        appId,
        functionName,
        appPath: resolveAppDirectory(app),
      });
      return result;
    } catch (deployError) {
      logger.error("Failed to deploy Supabase function after copy:", deployError);
      // Returned, not thrown: the caller still needs the path and the changes of a copy that has
      // been made.
      return { ...result, deployError };
    }
  });
}

/** Returns the copy's path. */
export async function copyIntoApp(
  appPath: string,
  from: string | CopySource,
  to: string,
): Promise<string> {
  const source = typeof from === "string" ? await readCopySource(appPath, from) : from;
  // Once a source has been read, the name it was asked for by is gone, and its real path stands
  // in.
  const name = typeof from === "string" ? from : from.realPath;
  const { relativePath } = await locateCopy(appPath, name, to);
  assertStaysSecret(source.realPath, relativePath);
  assertKeepsKind(nameOfSource(name), relativePath);
  // Tests the place of the copy, not of the source. The folder may lie deeper: "web/public/a.png"
  // counts, "mypublic/a.png" does not. Elsewhere the bytes are copied unchanged.
  const isServed = servedFolder.test(relativePath);
  const content = isServed ? withoutUnseenParts(source.content) : source.content;
  await writeProjectFile(
    appPath,
    relativePath,
    content,
    source.isExecutable ? { mode: 0o777 } : {},
  );
  logger.log(`Successfully copied file: ${source.realPath} -> ${relativePath}`);
  return relativePath;
}

/** Models also name the folder into which the file is to come. */
export async function locateCopy(appPath: string, from: string, to: string): Promise<ProjectEntry> {
  const entry = await locateFile(appPath, to);
  // A closing slash means a folder even where none exists yet. Without it, "img" is one if such a
  // folder is there, and "a/logo.png" becomes "img/logo.png".
  const isFolder = to.endsWith("/") || (await findEntry(entry.fullPath))?.isDirectory();
  return isFolder ? locateFile(appPath, `${to}/${nameOfSource(from)}`) : entry;
}

/**
 * The prefix has no slash, so basename alone would keep it: "attachments:logo.png" gives
 * "logo.png".
 */
const nameOfSource = (from: string) => basename(from.replace(/^attachments:/, ""));

/** `from` is a path in the app, an attachment or an absolute media path. */
export async function readCopySource(appPath: string, from: string): Promise<CopySource> {
  const media = getAppMediaDirs(appPath).find(
    (folder) => isAbsolute(from) && isWithin(folder, from),
  );
  const source = await openFileWithinRoot({
    rootPath: media ?? appPath,
    filePath: media ? from : await pathOfSource(appPath, from),
    displayPath: from,
  });
  try {
    const content = await readOpenedFile(source, from, { maxBytes: largeFileLimit });
    // Asks the open handle, so that mode and content belong to the same file. 0o100 is the owner's
    // right to execute: set in 0o755, not in 0o644.
    const isExecutable = ((await source.handle.stat()).mode & 0o100) !== 0;
    return { realPath: source.realPath, content, isExecutable };
  } finally {
    await source.handle.close();
  }
}

async function pathOfSource(appPath: string, from: string): Promise<string> {
  if (from.startsWith("attachments:")) {
    const attachment = await resolveAttachment(appPath, from);
    if (attachment) return attachment.filePath;
    throw new VelkrinStudioError(`Attachment does not exist: ${from}`, ErrorKind.NotFound);
  }
  const path = safeJoin(appPath, fromAppRoot(appPath, from));
  // A file of the app goes before an attachment of the same name.
  if (existsSync(path)) return path;
  // Models also leave out "attachments:".
  const attachment = await resolveAttachment(appPath, from);
  if (attachment) return attachment.filePath;
  // A relative path is returned though nothing was found there, which leaves the failure to the
  // opening of the file.
  if (!isAbsolute(from)) return path;
  throw new VelkrinStudioError(
    "Absolute source paths are only allowed within the .morvint/media directory",
    ErrorKind.Validation,
  );
}
