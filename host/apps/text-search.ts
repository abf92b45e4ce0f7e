import { once } from "node:events";
import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { join, posix, relative } from "node:path";
import type { Readable } from "node:stream";
import { rgPath } from "@vscode/ripgrep";
import { z } from "zod";
import type { FileSearchHit } from "#bridge/contracts/app.ts";
import { isSecretPath, privateKeyMark } from "#host/base/secret-files.ts";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { startProcess } from "#host/base/processes.ts";
import { Semaphore } from "#host/base/semaphore.ts";
import { readTextForModel } from "./files/bounded-reader.ts";

const log = createLogger("ripgrep_utils");

const maxFileSize = 1024 * 1024;
/** In characters; a single letter may stand in every line of a large app. */
const maxOutputLength = 32 * 1024 * 1024;

const excluded = ["!.git", "!node_modules"];
const options = [
  "--json",
  "--no-config",
  "--hidden",
  // A chat project has its rules, too.
  "--no-require-git",
  "--ignore-case",
  "--fixed-strings",
  "--max-filesize",
  String(maxFileSize),
  ...excluded.flatMap((glob) => ["--glob", glob]),
];

/** What the program reports of one matching line; offsets count bytes. */
const matchSchema = z.object({
  type: z.literal("match"),
  data: z.object({
    path: z.object({ text: z.string() }),
    lines: z.object({ text: z.string() }),
    line_number: z.number(),
    submatches: z.tuple([z.object({ start: z.number(), end: z.number() })], z.unknown()),
  }),
});

type Snippet = NonNullable<FileSearchHit["snippets"]>[number];
type Match = z.infer<typeof matchSchema>["data"];

interface Search {
  appPath: string;
  query: string;
  /** A file or folder of the app. */
  within?: string;
  /** Ends the search, which then fails. */
  signal?: AbortSignal | undefined;
}

/** Finds a text, in upper or lower case, in the files of an app, with every line where it stands. */
export async function ripgrepSearch(search: Search): Promise<FileSearchHit[]> {
  const found = await searchFiles(search, toSnippet);
  return Array.from(found, ([path, snippets]) => ({ path, matchesContent: true, snippets }));
}

export interface FoundLine {
  line: number;
  text: string;
  /** Where in the text the match begins. */
  at: number;
}

/** A model may ask for a hundred at once. The host does nothing else while it starts a program. */
const modelSearches = new Semaphore(4);

/** As `ripgrepSearch`, for a model: with whole lines, and without secrets. */
export async function searchLines(search: Search): Promise<{ path: string; lines: FoundLine[] }[]> {
  const toLine = ({ lines, line_number: line, submatches: [first] }: Match): FoundLine => ({
    line,
    text: lines.text.replace(/\r?\n$/, ""),
    at: Buffer.from(lines.text).toString("utf8", 0, first.start).length,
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
    const at = text.toLowerCase().indexOf(query.toLowerCase());
    return at < 0 ? [] : { line: index + 1, text, at };
  });
}

/** A project may hold a pipe in the place of `.gitignore`, on which the program waits for ever. */
const timeLimitMs = 60_000;

/** Found, not found, and that something could not be read or was deleted meanwhile. */
const endsOfSearch = new Set<number | null>([0, 1, 2]);

async function searchFiles<Found>(
  { appPath, query, within = ".", signal }: Search,
  convert: (match: Match) => Found,
  ...others: string[]
): Promise<Map<string, Found[]>> {
  const texts = [query, ...others].flatMap((text) => ["-e", text]);
  const args = [...options, ...texts, "--", within];
  const limit = AbortSignal.timeout(timeLimitMs);
  const ends = AbortSignal.any(signal ? [signal, limit] : [limit]);
  const program = startProcess(rgPath, args, { cwd: appPath, signal: ends });
  program.stderr.setEncoding("utf8").on("data", (text: string) => {
    if (!/binary file skipped/i.test(text)) log.debug("ripgrep stderr:", text);
  });
  const [found, [exitCode]] = await Promise.all([
    collect(program.stdout, convert),
    once(program, "close") as Promise<[number | null]>,
  ]).catch((error: unknown) => {
    throw limit.aborted ? new Error("The search took longer than a minute") : error;
  });
  // Whatever the program says when nobody reads on is no failure.
  if (program.stdout.readableEnded && !endsOfSearch.has(exitCode))
    throw new Error(`ripgrep exited with code ${exitCode}`);
  if (exitCode === 2 && !existsSync(join(appPath, within)))
    throw new Error(`${within} does not exist`);
  return found;
}

/** By path. A line counts once, however often it matches. */
async function collect<Found>(output: Readable, convert: (match: Match) => Found) {
  const found = new Map<string, Map<number, Found>>();
  for await (const line of readLines(output)) {
    const match = parseMatch(line);
    if (!match) continue;
    const path = posix.normalize(match.path.text.replaceAll("\\", "/"));
    const ofFile = found.get(path) ?? new Map<number, Found>();
    found.set(path, ofFile);
    ofFile.set(match.line_number, convert(match));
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

function parseMatch(line: string): Match | undefined {
  try {
    return matchSchema.safeParse(JSON.parse(line)).data?.data;
  } catch (error) {
    log.warn("Failed to parse ripgrep output line:", line, error);
    return undefined;
  }
}

function toSnippet({ lines, line_number: line, submatches: [first] }: Match): Snippet {
  const bytes = Buffer.from(lines.text.replace(/\r?\n$/, ""));
  const part = (start: number, end?: number) =>
    bytes.toString("utf8", start, end).replace(/\s+/g, " ").trim();
  return {
    before: part(0, first.start),
    match: part(first.start, first.end),
    after: part(first.end),
    line,
  };
}
