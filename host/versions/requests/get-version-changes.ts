/*
 * Answers what a version has changed, as a list of files with their old and new texts. The files
 * of the commit come first, with their contents read from git in one batch. If the request names a
 * turn that has a record, the list is then narrowed to the files in that record, and their old
 * texts come from there.
 */
import { type VersionChange, versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { errorMessage, externalError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { toPlainText } from "#bridge/shared/line-ends.ts";
import { type EntryChange, readRecord } from "#host/apps/changes/record.ts";
import { createLogger } from "#host/base/logging.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { readPlainText } from "#host/chat/known-files/difference.ts";
import { gitReadBlobs } from "#host/git/blobs.ts";
import { gitChangedFilesOfCommit } from "#host/git/history.ts";
import {
  binaryNotShown,
  displayableFileContent,
  maxDisplayedBytes,
} from "../displayable-content.ts";
import { requireRepository } from "../repository.ts";

const log = createLogger("version_handlers");

export function registerGetVersionChanges(): void {
  registerContractHandler(versionContracts.getVersionChanges, async (_event, input) => {
    try {
      const changes = await readChanges(requireRepository(input.appId), input.versionId);
      const record = input.requestId ? await readRecord(input.requestId) : null;
      return record ? await findOwnChanges(changes, record) : changes;
    } catch (error) {
      // The program's own errors keep their kind and message; others are logged and wrapped with
      // their cause.
      if (error instanceof VelkrinStudioError) throw error;
      log.error(`Failed to read version ${input.versionId} of app ${input.appId}:`, error);
      throw externalError(`Failed to get version changes: ${errorMessage(error)}`, error);
    }
  });
}

/** What the turn itself has done: its version also holds earlier edits, even of the same files. */
async function findOwnChanges(
  changes: VersionChange[],
  record: EntryChange[],
): Promise<VersionChange[]> {
  const own = changes.map(async (change) => {
    // If the record has a path more than once, its first entry decides what the old text is.
    const first = record.find(({ path }) => path === change.path);
    if (!first) return [];
    const { before } = first;
    const former = await readPlainText(before?.id ?? null);
    // A file that the commit adds but that existed before the turn, as an uncommitted one does,
    // becomes "modified". Without a former state it is "added", whatever the commit says.
    return {
      path: change.path,
      type: before ? (change.type === "added" ? "modified" : change.type) : "added",
      oldContent: former === undefined ? change.oldContent : displayableFileContent(former),
      newContent: toPlainText(change.newContent),
    } satisfies VersionChange;
  });
  return (await Promise.all(own)).flat();
}

async function readChanges(path: string, commitHash: string): Promise<VersionChange[]> {
  const files = await gitChangedFilesOfCommit({ path, commitHash });
  const blobs = files.flatMap(({ isBinary, oldBlob, newBlob }) =>
    isBinary ? [] : [oldBlob, newBlob],
  );
  const contents = await gitReadBlobs({ path, blobs, maxBytes: maxDisplayedBytes });
  const contentOf = (blob: string, isBinary: boolean) => {
    // Git gives an id of zeros for the side on which a file does not exist. This comes before the
    // check for binaries, so a new image has an empty old text and the notice only as its new one.
    if (/^0+$/.test(blob)) return "";
    if (isBinary) return binaryNotShown;
    const bytes = contents.get(blob);
    if (bytes === undefined) return "";
    return displayableFileContent(bytes && (decodeText(bytes)?.text ?? binaryNotShown));
  };
  return files.map(({ oldBlob, newBlob, isBinary, ...file }) => ({
    ...file,
    oldContent: contentOf(oldBlob, isBinary),
    newContent: contentOf(newBlob, isBinary),
  }));
}
