import { join } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { quoteVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { isDotenvPath, redactDotenvValues } from "#host/base/dotenv.ts";
import {
  type FileToRead,
  type OpenedFile,
  openFileWithinRoot,
  readBytes,
  readOpenedFile,
} from "#host/base/project-folder.ts";
import {
  decodeText,
  possibleEncodings,
  StrictDecoder,
  type TextEncoding,
} from "#host/base/text-encoding.ts";

const maxBytesToOpen = 5 * 1024 * 1024;
const chunkSize = 64 * 1024;
const probeSize = 8 * 1024;
const lineFeed = 0x0a;

const maxRangeBytes = 256 * 1024;

interface CheckedFile extends FileToRead {
  /** Throws to refuse a file, before anything of it is read. */
  validateRealPath?(realPath: string, realRootPath: string): void | Promise<void>;
}

async function withOpenedFile<T>(
  file: CheckedFile,
  read: (opened: OpenedFile) => Promise<T>,
): Promise<T> {
  const opened = await openFileWithinRoot(file);
  try {
    await file.validateRealPath?.(opened.realPath, opened.realRootPath);
    return await read(opened);
  } finally {
    await opened.handle.close();
  }
}

export function readFileWithinLimit(file: CheckedFile & { maxBytes: number }): Promise<string> {
  return readWhole(file, file.maxBytes, "read");
}

/**
 * Reads a text of a project for a model. It gets the names in a dotenv file, and never the values:
 * what a model reads leaves this machine.
 */
async function readTextForModel(file: FileToRead): Promise<string> {
  let isDotenv = isDotenvPath(file.displayPath);
  const validateRealPath = (realPath: string) => {
    isDotenv ||= isDotenvPath(realPath);
  };
  const text = await readWhole({ ...file, validateRealPath }, maxBytesToOpen, "read");
  return isDotenv ? redactDotenvValues(text) : text;
}

/**
 * A text that stands in the prompt, as `readTextForModel` and with our tags quoted. Null where there
 * is none that can be read, as for a link that leads out of the project.
 */
export async function findTextForPrompt(rootPath: string, path: string): Promise<string | null> {
  const file = { rootPath, filePath: join(rootPath, path), displayPath: path };
  const text = await readTextForModel(file).catch(() => null);
  return text === null ? null : quoteVelkrinTags(text);
}

/** Reads a file that a person wants to see. */
export function readFileToOpen(file: FileToRead): Promise<string> {
  return readWhole(file, maxBytesToOpen, "open");
}

function readWhole(file: CheckedFile, maxBytes: number, purpose: string): Promise<string> {
  const { displayPath } = file;
  return withOpenedFile(file, async (opened) => {
    const decoded = decodeText(await readOpenedFile(opened, displayPath, { maxBytes, purpose }));
    if (!decoded) throw refusalOf(displayPath);
    return decoded.text;
  });
}

const refusalOf = (displayPath: string) =>
  new VelkrinStudioError(
    `Cannot read binary file as UTF-8 text: ${displayPath}`,
    ErrorKind.Validation,
  );

export interface LineRange {
  content: string;
  /** The range was longer than anyone should read at once. */
  truncated: boolean;
}

/** Reads some lines, counted from 1, of a file of any size, for a model. */
export function readFileLines({
  startLine = 1,
  endLineInclusive = Infinity,
  ...file
}: CheckedFile & { startLine?: number; endLineInclusive?: number }): Promise<LineRange> {
  return withOpenedFile(file, async ({ handle, size, realPath }) => {
    const readChunk = (offset: number) =>
      readBytes(handle, offset, Math.min(chunkSize, size - offset));
    const firstChunk = await readChunk(0);
    const encodings = possibleEncodings(firstChunk);
    const isSecret = isDotenvPath(realPath) || isDotenvPath(file.displayPath);
    // The line ends of UTF-16 cannot be told by a single byte.
    if (isSecret || encodings.length === 1) {
      const lines = (await readTextForModel(file)).split("\n");
      const content = lines.slice(Math.max(startLine, 1) - 1, endLineInclusive).join("\n");
      return { content, truncated: false };
    }

    async function readAs(encoding: TextEncoding): Promise<LineRange> {
      new StrictDecoder(encoding).decode(firstChunk.subarray(0, probeSize));
      const decoder = new StrictDecoder(encoding);
      let content = "";
      let room = maxRangeBytes;
      let line = 1;
      for (let offset = 0; offset < size && line <= endLineInclusive; offset += chunkSize) {
        const chunk = offset === 0 ? firstChunk : await readChunk(offset);
        for (let start = 0; start < chunk.length && line <= endLineInclusive;) {
          const lineEnd = chunk.indexOf(lineFeed, start);
          const next = lineEnd === -1 ? chunk.length : lineEnd + 1;
          if (line >= startLine) {
            const isInnerEnd = line === endLineInclusive && lineEnd !== -1 && offset + next < size;
            const piece = chunk.subarray(start, isInnerEnd ? lineEnd : next);
            content += decoder.decode(piece.subarray(0, room));
            if (piece.length > room) return { content, truncated: true };
            room -= piece.length;
          }
          if (lineEnd !== -1) line++;
          start = next;
        }
      }
      return { content: content + decoder.end(), truncated: false };
    }
    for (const encoding of encodings)
      try {
        return await readAs(encoding);
      } catch (error) {
        if (!(error instanceof TypeError)) throw error;
      }
    throw refusalOf(file.displayPath);
  });
}
