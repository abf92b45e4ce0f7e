import { join } from "node:path";
import { validationError } from "#bridge/shared/errors.ts";
import { quoteVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { isSecretPath, maskSecrets } from "#host/base/secret-files.ts";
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
/** No private key stands in a larger file. */
const maxKeyFileBytes = 1024 * 1024;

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

/** Reads a text of a project for a model, without its secrets. */
export async function readTextForModel(file: CheckedFile): Promise<string> {
  let path = file.displayPath;
  const validateRealPath = async (realPath: string, realRootPath: string) => {
    path = realPath;
    await file.validateRealPath?.(realPath, realRootPath);
  };
  const text = await readWhole({ ...file, validateRealPath }, maxBytesToOpen, "read");
  return maskSecrets(text, path, file.displayPath);
}

/**
 * What a model may see of a file that holds secrets; undefined for any other. All of it, since a part
 * that begins inside a secret could not be told from others.
 */
export async function findMaskedBytes(
  file: CheckedFile,
  { realPath, size }: Pick<OpenedFile, "realPath" | "size">,
): Promise<Buffer | undefined> {
  const paths = [realPath, file.displayPath];
  const isSecret = paths.some(isSecretPath);
  if (!isSecret && size > maxKeyFileBytes) return undefined;
  const text = await readWhole(file, maxBytesToOpen, "read").catch((error: unknown) => {
    if (isSecret) throw error;
  });
  const masked = text && maskSecrets(text, ...paths);
  return masked === undefined || masked === text ? undefined : Buffer.from(masked);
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
  validationError(`Cannot read binary file as UTF-8 text: ${displayPath}`);

export interface LineRange {
  content: string;
  /** The range was longer than anyone should read at once. */
  truncated: boolean;
  /** Of the file itself. */
  encoding: TextEncoding;
}

/** Reads some lines, counted from 1, of a file of any size, for a model. */
export function readFileLines({
  startLine = 1,
  endLineInclusive = Infinity,
  ...file
}: CheckedFile & { startLine?: number; endLineInclusive?: number }): Promise<LineRange> {
  return withOpenedFile(file, async ({ handle, size, realPath }) => {
    const [marked, other] = possibleEncodings(await readBytes(handle, 0, Math.min(2, size)));
    const utf16 = other ? undefined : marked;
    const masked = utf16
      ? // Its line ends cannot be told by a single byte.
        Buffer.from(await readTextForModel(file))
      : await findMaskedBytes(file, { realPath, size });
    const total = masked?.length ?? size;
    const readChunk = (offset: number) =>
      masked?.subarray(offset, offset + chunkSize) ??
      readBytes(handle, offset, Math.min(chunkSize, size - offset));
    const firstChunk = await readChunk(0);

    async function readAs(encoding: TextEncoding): Promise<LineRange> {
      new StrictDecoder(encoding).decode(firstChunk.subarray(0, probeSize));
      const decoder = new StrictDecoder(encoding);
      let content = "";
      let room = maxRangeBytes;
      let line = 1;
      for (let offset = 0; offset < total && line <= endLineInclusive; offset += chunkSize) {
        const chunk = offset === 0 ? firstChunk : await readChunk(offset);
        for (let start = 0; start < chunk.length && line <= endLineInclusive;) {
          const lineEnd = chunk.indexOf(lineFeed, start);
          const next = lineEnd === -1 ? chunk.length : lineEnd + 1;
          if (line >= startLine) {
            const isInnerEnd = line === endLineInclusive && lineEnd !== -1 && offset + next < total;
            const piece = chunk.subarray(start, isInnerEnd ? lineEnd : next);
            content += decoder.decode(piece.subarray(0, room));
            if (piece.length > room)
              return { content, truncated: true, encoding: utf16 ?? encoding };
            room -= piece.length;
          }
          if (lineEnd !== -1) line++;
          start = next;
        }
      }
      content += decoder.end();
      return { content, truncated: false, encoding: utf16 ?? encoding };
    }
    for (const encoding of possibleEncodings(firstChunk))
      try {
        return await readAs(encoding);
      } catch (error) {
        if (!(error instanceof TypeError)) throw error;
      }
    throw refusalOf(file.displayPath);
  });
}
