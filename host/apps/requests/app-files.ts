/*
 * Searches an app's files by text, reads one for display, lists the entries of a zip archive and
 * opens documents in the system's own programs. Reading and listing first resolve the named file
 * through a project link, which may lead into another app, and then stay bound to that app's
 * folder. Opening takes the path within the named app and allows only a fixed set of file
 * extensions.
 */
import { isAscii, isUtf8 } from "node:buffer";
import { existsSync } from "node:fs";
import { extname } from "node:path";
import { type Entry, fromFdPromise, getFileNameLowLevel } from "yauzl";
import { type ArchiveEntry, appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { externalError, validationError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { type FileToRead, openFileWithinRoot } from "#host/base/project-folder.ts";
import { safeJoin } from "#host/base/safe-paths.ts";
import { folderOfApp } from "../app-records.ts";
import { readFileToOpen } from "../files/bounded-reader.ts";
import { followProjectLink } from "../files/linked-file.ts";
import { openDocument } from "../files/open-document.ts";
import type { AppServices } from "../services.ts";
import { ripgrepSearch } from "../text-search.ts";

const log = createLogger("app_handlers");

/** Documents and media. Nothing that the system would run. */
const openableExtensions: ReadonlySet<string> = new Set(
  `.doc .docx .odt .pdf .txt .md .rtf .pages .wpd .wps .xls .xlsx .ods .csv .tsv .numbers .ppt .pptx
   .odp .key .png .jpg .jpeg .gif .webp .svg .bmp .ico .avif .tif .tiff .heic .mp4 .webm .mov .m4v .mkv
   .avi .ogv .mp3 .wav .ogg .m4a .aac .flac .opus .wma .zip .tar .gz .tgz .7z .rar .ttf .otf .woff
   .woff2 .eot`.split(/\s+/),
);

/**
 * Bounds the work and the size of the reply for an archive with very many entries.
 */
const maxArchiveEntries = 5_000;
/**
 * One collator is built once and reused, since a sort compares names many times.
 */
const byName = new Intl.Collator().compare;

/** Handles the requests by which a person finds and opens the files of an app. */
export function registerAppFiles({ shell }: AppServices): void {
  registerContractHandler(appContracts.searchAppFiles, async (_event, { appId, query }) => {
    // A blank query gives no results without starting a search.
    const text = query.trim();
    const appPath = folderOfApp(appId);
    // A chat project has no folder until something comes into it.
    return text === "" || !existsSync(appPath) ? [] : ripgrepSearch({ appPath, query: text });
  });

  registerContractHandler(appContracts.readAppFile, async (_event, input) => {
    // Resolving the file stays outside the try, so its errors reach the caller unchanged and not
    // as a failed reading.
    const file = await findFile(input);
    try {
      return await readFileToOpen(file);
    } catch (error) {
      // An error of the program's own kind already has a message for the user; others are logged
      // and replaced by a general one.
      if (error instanceof VelkrinStudioError) throw error;
      log.error(`Error reading file ${file.filePath}:`, error);
      throw externalError("Failed to read file", error);
    }
  });

  // Shows what an archive holds without unpacking it.
  registerContractHandler(appContracts.listArchiveEntries, async (_event, input) => {
    const file = await findFile(input);
    try {
      const { handle } = await openFileWithinRoot(file);
      // The await keeps a failed listing inside this try. The handle is closed whether the listing
      // succeeds or not, and only once the last entry has been read.
      return await listZipEntries(handle.fd).finally(() => handle.close());
    } catch (error) {
      throw validationError("This archive format can't be listed inline", error);
    }
  });

  registerContractHandler(appContracts.openFileExternally, async (_event, { appId, filePath }) => {
    const path = safeJoin(folderOfApp(appId), filePath);
    // Lower case lets "Report.PDF" through as ".pdf". A name without an extension gives empty
    // text, which isn't in the set.
    if (!openableExtensions.has(extname(path).toLowerCase()))
      throw validationError("This file type can't be opened externally");
    // A failure comes back as a text and not as an exception; an empty result means that the
    // document was opened.
    const failure = await openDocument(shell(), path, appId);
    if (failure) throw externalError(`Failed to open file: ${failure}`);
  });
}

async function findFile(named: { appId: number; filePath: string }): Promise<FileToRead> {
  // From here on the app id and path are those the link leads to, so the root must come from this
  // id and not from the one in the request.
  const { appId, filePath } = await followProjectLink(named);
  const rootPath = folderOfApp(appId);
  return { rootPath, filePath: safeJoin(rootPath, filePath), displayPath: filePath };
}

async function listZipEntries(descriptor: number) {
  const entries: ArchiveEntry[] = [];
  // Decoding the names, it would refuse an archive for one such as "/a.txt". Nothing is unpacked here.
  const archive = await fromFdPromise(descriptor, { autoClose: false, decodeStrings: false });
  for await (const entry of archive.eachEntry()) {
    // Checked before adding: exactly 5,000 entries count as complete, and only the next one marks
    // the list as truncated. The entries kept are the first in the archive's own order, sorted
    // afterwards.
    if (entries.length === maxArchiveEntries)
      return { entries: entries.toSorted(order), truncated: true };
    const { uncompressedSize, compressedSize } = entry;
    const name = nameOf(entry);
    // In a zip archive a folder is an entry whose name ends with a slash.
    entries.push({ name, isDirectory: name.endsWith("/"), uncompressedSize, compressedSize });
  }
  return { entries: entries.toSorted(order), truncated: false };
}

/** macOS writes names in UTF-8 without saying so. */
function nameOf({ fileNameRaw, generalPurposeBitFlag, extraFields }: Entry): string {
  // The bytes C3 A9 are valid UTF-8 and not ASCII, so they become "é", where the older zip
  // encoding would give two other characters. Plain ASCII names read the same either way and are
  // left to the library.
  const isOfMac = isUtf8(fileNameRaw) && !isAscii(fileNameRaw);
  return isOfMac
    ? fileNameRaw.toString()
    : getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, false);
}

function order(a: ArchiveEntry, b: ArchiveEntry): number {
  // Folders come first: for a file a and a folder b the difference is 1, which puts b ahead. Equal
  // kinds give 0 and fall through to the names.
  return Number(b.isDirectory) - Number(a.isDirectory) || byName(a.name, b.name);
}
