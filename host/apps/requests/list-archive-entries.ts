/*
 * Lists the entries of a zip archive in an app's folder. The request is first followed to the app
 * and path it links to, then the file is opened within that app's root and its entries are read
 * through the descriptor.
 */
import { fromFdPromise } from "yauzl";
import { type ArchiveEntry, appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { validationError } from "#bridge/shared/errors.ts";
import { folderOfApp } from "../app-records.ts";
import { followProjectLink } from "../files/linked-file.ts";
import { openFileWithinRoot } from "#host/base/project-folder.ts";
import { safeJoin } from "#host/base/safe-paths.ts";

const maxEntries = 5_000;
const byName = new Intl.Collator().compare;

/** Shows what an archive holds without unpacking it. */
export function registerListArchiveEntries(): void {
  registerContractHandler(appContracts.listArchiveEntries, async (_event, input) => {
    const { appId, filePath } = await followProjectLink(input);
    const rootPath = folderOfApp(appId);
    const file = { rootPath, filePath: safeJoin(rootPath, filePath), displayPath: filePath };
    try {
      const { handle } = await openFileWithinRoot(file);
      // The handle stays the owner of the descriptor: autoClose is off below, and it is closed
      // here even when reading fails.
      return await listZipEntries(handle.fd).finally(() => handle.close());
    } catch (error) {
      throw validationError("This archive format can't be listed inline", error);
    }
  });
}

async function listZipEntries(descriptor: number) {
  const entries: ArchiveEntry[] = [];
  const archive = await fromFdPromise(descriptor, { autoClose: false });
  for await (const { fileName: name, uncompressedSize, compressedSize } of archive.eachEntry()) {
    // Checked before adding, so exactly 5,000 entries still count as complete. The cut follows
    // archive order; sorting comes afterwards.
    if (entries.length === maxEntries) return { entries: entries.toSorted(order), truncated: true };
    entries.push({ name, isDirectory: name.endsWith("/"), uncompressedSize, compressedSize });
  }
  return { entries: entries.toSorted(order), truncated: false };
}

function order(a: ArchiveEntry, b: ArchiveEntry): number {
  // Folders come first: file a against folder b gives 1 - 0 = 1.
  return Number(b.isDirectory) - Number(a.isDirectory) || byName(a.name, b.name);
}
