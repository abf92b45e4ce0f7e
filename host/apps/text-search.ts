import { once } from "node:events";
import { isUtf8 } from "node:buffer";
import { existsSync, statSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { join, posix, relative } from "node:path";
import type { Readable } from "node:stream";
import { rgPath } from "@vscode/ripgrep";
import { z } from "zod";
import { anyCasePattern, findAnyCase } from "#bridge/shared/any-case.ts";
import type { FileSearchHit } from "#bridge/contracts/app.ts";
import { isSecretPath, privateKeyMark } from "#host/base/secret-files.ts";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { startProcess } from "#host/base/processes.ts";
import { readProjectFile } from "#host/base/project-folder.ts";
import { Semaphore } from "#host/base/semaphore.ts";
import { decodeText, decoderOf, oldEncodingsOf } from "#host/base/text-encoding.ts";
import { readTextForModel } from "./files/bounded-reader.ts";

const log = createLogger("ripgrep_utils");

/** Of the files of a folder. One that is named is searched whatever its size. */
export const maxFileSize = 1024 * 1024;
/** In characters; a single letter may stand in every line of a large app. */
const maxOutputLength = 32 * 1024 * 1024;

const excluded = ["!.git", "!node_modules"];
const scope = [
  "--no-config",
  "--hidden",
  // A chat project has its rules, too.
  "--no-require-git",
  ...excluded.flatMap((glob) => ["--glob", glob]),
];
const options = [...scope, "--json", "--ignore-case"];

/** What the program reports of one matching line; offsets count bytes. */
const matchSchema = z.object({
  type: z.literal("match"),
  data: z.object({
    path: z.object({ text: z.string() }),
    // What is not in UTF-8 comes in base64.
    lines: z.union([z.object({ text: z.string() }), z.object({ bytes: z.string() })]),
    line_number: z.number(),
    submatches: z.tuple([z.object({ start: z.number(), end: z.number() })], z.unknown()),
  }),
});

type Snippet = NonNullable<FileSearchHit["snippets"]>[number];

/** A matching line in three parts. */
interface Match {
  path: string;
  line: number;
  before: string;
  match: string;
  after: string;
}

export interface Place {
  appPath: string;
  /** A file or folder of the app. */
  within?: string | undefined;
  /** Ends the search, which then fails. */
  signal?: AbortSignal | undefined;
}

interface Search extends Place {
  query: string;
}

/** Finds a text, in upper or lower case, in the files of an app, with every line where it stands. */
export async function ripgrepSearch(search: Search): Promise<FileSearchHit[]> {
  const found = await searchFiles(search, toSnippet);
  return Array.from(found, ([path, snippets]) => ({ path, matchesContent: true, snippets }));
}

interface FoundLine {
  line: number;
  text: string;
  /** Where in the text the match begins. */
  at: number;
}

export interface FoundFile {
  path: string;
  lines: FoundLine[];
}

/** A model may ask for a hundred at once. The host does nothing else while it starts a program. */
const modelSearches = new Semaphore(4);

/** As `ripgrepSearch`, for a model: with whole lines, and without secrets. */
export async function searchLines(search: Search): Promise<FoundFile[]> {
  const toLine = ({ line, before, match, after }: Match): FoundLine => ({
    line,
    text: before + match + after,
    at: before.length,
  });
  // The start of a private key is looked for as well, wherever it stands.
  const found = await modelSearches.run(
    () => searchFiles(search, toLine, privateKeyMark),
    search.signal,
  );
  // Only the place of the search can be a link: in a folder, the program follows none.
  const { appPath, within = "." } = search;
  const place = await realpath(join(appPath, within)).catch(() => null);
  if (place === null) return [];
  const hits = await mapConcurrently([...found], 32, async ([path, lines]) => {
    const holdsSecrets =
      [path, join(place, relative(within, path))].some(isSecretPath) ||
      lines.some(({ text }) => text.toUpperCase().includes(privateKeyMark));
    // Running apps delete some files at once.
    return {
      path,
      lines: holdsSecrets ? await findShownLines(search, path).catch(() => []) : lines,
    };
  });
  return hits.filter(({ lines }) => lines.length > 0);
}

/** A match within a secret does not count: by many of them, it could be guessed. */
async function findShownLines({ appPath, query }: Search, path: string): Promise<FoundLine[]> {
  const file = { rootPath: appPath, filePath: join(appPath, path), displayPath: path };
  const shown = await readTextForModel(file);
  return shown.split(/\r?\n/).flatMap((text, index) => {
    const found = findAnyCase(text, query);
    return found ? { line: index + 1, text, at: found.start } : [];
  });
}

/** A project may hold a pipe in the place of `.gitignore`, on which the program waits for ever. */
const timeLimitMs = 60_000;

/** Found, not found, and that something could not be read or was deleted meanwhile. */
const endsOfSearch = new Set<number | null>([0, 1, 2]);

/** The files of a place, without those that git ignores. */
export function listSearchedFiles(place: Place): Promise<string[]> {
  // A search of the texts runs beside it, and takes longer: that needs the other processors.
  const args = [...scope, "--threads", "1", "--files", "--", place.within ?? "."];
  const list = () =>
    runProgram(args, place, async (output) => {
      const paths: string[] = [];
      for await (const line of readLines(output)) if (line) paths.push(toPath(line));
      return paths.toSorted();
    });
  return modelSearches.run(list, place.signal);
}

async function searchFiles<Found>(
  search: Search,
  convert: (match: Match) => Found,
  ...otherPatterns: string[]
): Promise<Map<string, Found[]>> {
  const { appPath, query, within = "." } = search;
  const texts = [anyCasePattern(query), ...otherPatterns].flatMap((pattern) => ["-e", pattern]);
  const isFile = statSync(join(appPath, within), { throwIfNoEntry: false })?.isFile();
  const limit = isFile ? [] : ["--max-filesize", String(maxFileSize)];
  const run = (...more: string[]) =>
    runProgram([...options, ...limit, ...more, ...texts, "--", within], search, (output) =>
      collect(output, convert),
    );
  // Letters such as "ü", and the blank in an amount, have other bytes in a text that an old program has saved.
  const isPlain = Buffer.byteLength(query) === query.length && !/\d \d/.test(query);
  const encodings = isPlain ? [] : new Set([...oldEncodingsOf(), "windows-1252"]);
  const [found, ...inOldTexts] = await Promise.all([
    run(),
    ...Array.from(encodings, (encoding) => run("--encoding", encoding)),
  ]);
  for (const [path, matches] of inOldTexts.flatMap((each) => [...each])) {
    if (found.has(path)) continue;
    const bytes = await readProjectFile(appPath, path).catch(() => null);
    if (bytes && !isUtf8(bytes)) found.set(path, matches);
  }
  return found;
}

async function runProgram<Result>(
  args: string[],
  { appPath, within = ".", signal }: Place,
  read: (output: Readable) => Promise<Result>,
): Promise<Result> {
  const limit = AbortSignal.timeout(timeLimitMs);
  const ends = AbortSignal.any(signal ? [signal, limit] : [limit]);
  const program = startProcess(rgPath, args, { cwd: appPath, signal: ends });
  program.stderr.setEncoding("utf8").on("data", (text: string) => {
    if (!/binary file skipped/i.test(text)) log.debug("ripgrep stderr:", text);
  });
  const [result, [exitCode]] = await Promise.all([
    read(program.stdout),
    once(program, "close") as Promise<[number | null]>,
  ]).catch((error: unknown) => {
    throw limit.aborted ? new Error("The search took longer than a minute") : error;
  });
  // Whatever the program says when nobody reads on is no failure.
  if (program.stdout.readableEnded && !endsOfSearch.has(exitCode))
    throw new Error(`ripgrep exited with code ${exitCode}`);
  if (exitCode === 2 && !existsSync(join(appPath, within)))
    throw new Error(`${within} does not exist`);
  return result;
}

const toPath = (path: string) => posix.normalize(path.replaceAll("\\", "/"));

/** By path. A line counts once, however often it matches. */
async function collect<Found>(output: Readable, convert: (match: Match) => Found) {
  const found = new Map<string, Map<number, Found>>();
  for await (const line of readLines(output)) {
    const match = parseMatch(line);
    if (!match) continue;
    const ofFile = found.get(match.path) ?? new Map<number, Found>();
    found.set(match.path, ofFile);
    ofFile.set(match.line, convert(match));
  }
  return new Map(Array.from(found, ([path, ofFile]) => [path, [...ofFile.values()]]));
}

/** The lines as they come, until there are too many. */
async function* readLines(output: Readable): AsyncGenerator<string> {
  let length = 0;
  let begun: string[] = [];
  for await (const chunk of output.setEncoding("utf8") as AsyncIterable<string>) {
    const [first = "", ...others] = chunk.split("\n");
    begun.push(first);
    for (const other of others) {
      yield begun.join("");
      begun = [other];
    }
    length += chunk.length;
    if (length > maxOutputLength) return;
  }
}

function parseMatch(output: string): Match | undefined {
  try {
    const data = matchSchema.safeParse(JSON.parse(output)).data?.data;
    if (!data) return undefined;
    const { path, lines, line_number: line, submatches } = data;
    const { start, end } = submatches[0];
    const bytes = "text" in lines ? Buffer.from(lines.text) : Buffer.from(lines.bytes, "base64");
    const encoding = "text" in lines ? "utf-8" : decodeText(bytes)?.encoding;
    if (!encoding) return undefined;
    const part = (from: number, to?: number) =>
      decoderOf(encoding, { ignoreBOM: true }).decode(bytes.subarray(from, to));
    const after = part(end).replace(/\r?\n$/, "");
    return {
      path: toPath(path.text),
      line,
      before: part(0, start),
      match: part(start, end),
      after,
    };
  } catch (error) {
    log.warn("Failed to parse ripgrep output line:", output, error);
    return undefined;
  }
}

function toSnippet({ line, before, match, after }: Match): Snippet {
  const collapse = (text: string) => text.replace(/\s+/g, " ");
  return {
    before: collapse(before).trimStart(),
    match: collapse(match),
    after: collapse(after).trimEnd(),
    line,
  };
}
