/*
 * Lists an app's uncommitted files and supplies both sides of the diff of one of them. The list
 * request also serves to detect the work of other programs: it notes the branch, the commit and
 * the files found, and a difference from the previous request makes the matching queries out of
 * date. The diff compares HEAD with the disk, following a rename back to the old path, and
 * replaces content that can't be shown.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { gitContracts } from "#bridge/contracts/git.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, isVelkrinStudioError, validationError } from "#bridge/shared/errors.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { safeJoin } from "#host/base/safe-paths.ts";
import { gitFileAtCommit } from "#host/git/history.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import { findRenamedFrom, listUncommittedFiles } from "#host/git/uncommitted.ts";
import type { VersionPreviewCoordinator } from "../actor/coordinator.ts";
import {
  binaryNotShown,
  displayableFileContent,
  maxDisplayedBytes,
} from "../displayable-content.ts";
import { noticeReplacedFiles } from "../replaced-files.ts";
import { hasRepository } from "../repository.ts";
import { noticeChange } from "./outside-changes.ts";

export function registerUncommittedFiles(previews: VersionPreviewCoordinator): void {
  registerContractHandler(gitContracts.getUncommittedFiles, async (_event, { appId }) => {
    const path = folderOfApp(appId);
    if (!hasRepository(path)) return [];
    // Before the list, which may take a second: a commit meanwhile has to differ from what is noted here.
    const branch = await previews.followBranch(appId, path);
    // Without a commit to resolve, the noted state ends in "null", so the first commit of a
    // repository counts as a change too.
    const commit = await gitResolveRef({ path }).catch(() => null);
    const families = ["branches", "versions", "app"] as const;
    const scopes = families.map((family) => ({ family, appId }));
    // The app's id is part of the name, or two apps requested in turn would each look like a
    // change of the other.
    noticeChange(`head ${appId}`, `${branch} ${commit}`, scopes);
    await noticeReplacedFiles(appId, path, commit);
    const files = await listUncommittedFiles({ path });
    // The list of all files, and those that are open in an editor.
    noticeChange(`files ${appId}`, JSON.stringify(files), [
      { family: "app", appId },
      // The diff of a file.
      { family: "uncommitted-files", appId },
    ]);
    return files;
  });

  registerContractHandler(gitContracts.getUncommittedFileDiff, async (_event, input) => {
    const path = folderOfApp(input.appId);
    // Has to come before the reads below, since the path comes from the window and is joined to
    // the folder as it is.
    assertInside(path, input.filePath);
    // A new folder with too many files to list, or one that is a repository of its own.
    if (input.filePath.endsWith("/"))
      return {
        path: input.filePath,
        oldContent: "",
        newContent: "<files of new folder not shown>",
      };
    // A validation error from reading the current file stands for a binary one. Other errors give
    // an empty text, so a deleted file appears with all its lines removed.
    const [oldText, newText] = await Promise.all([
      readCommitted(path, input.filePath),
      // A picture is no text; else the file is gone.
      readCurrent(path, input.filePath).catch((error: unknown) =>
        isVelkrinStudioError(error) && error.kind === ErrorKind.Validation ? binaryNotShown : "",
      ),
    ]);
    return {
      path: input.filePath,
      oldContent: displayableFileContent(oldText),
      newContent: displayableFileContent(newText),
    };
  });
}

function assertInside(folder: string, filePath: string): void {
  try {
    // Called only because it throws for a bad path; the joined path itself isn't needed.
    safeJoin(folder, filePath);
  } catch (error) {
    throw validationError("Invalid file path", error);
  }
}

async function readCommitted(path: string, filePath: string): Promise<string> {
  // Gives null for a file that HEAD doesn't have, which differs from "" for an empty one: only
  // null leads to the search for a former name. A file that is new and not renamed ends up with ""
  // as its old text.
  const atHead = (file: string) => gitFileAtCommit({ path, filePath: file, commitHash: "HEAD" });
  const text = await atHead(filePath);
  if (text !== null) return text;
  const oldPath = await findRenamedFrom({ path, filePath });
  return (oldPath && (await atHead(oldPath))) ?? "";
}

async function readCurrent(folder: string, path: string): Promise<string | null> {
  // The size is asked first so that a huge file is never loaded. A file of exactly the maximum is
  // still read; one byte more gives null. For a missing file this call throws, which the caller
  // turns into an empty text.
  const { size } = await stat(join(folder, path));
  return size > maxDisplayedBytes ? null : readProjectText(folder, path);
}
