import { access } from "node:fs/promises";
import { posix } from "node:path";
import type { AppChatContext } from "#bridge/contracts/context.ts";
import { readTextForModel } from "#host/apps/files/bounded-reader.ts";
import { anyCase } from "#bridge/shared/any-case.ts";
import { quoteVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { readProjectFile } from "#host/base/project-folder.ts";
import { isSecretPath } from "#host/base/secret-files.ts";
import { bytesPerToken, countTokens } from "#host/models/local/window.ts";
import { fitNames, nameLengthOf } from "./fit-names.ts";
import { collectCodebaseFiles, type SelectedFile } from "./select-files.ts";

const logger = createLogger("utils/codebase");

const textExtensions = new Set(
  [
    "ts tsx js jsx mjs cjs mts cts css html md astro vue svelte scss sass less",
    "glsl wgsl vert frag vs fs comp",
    // The pages of older sites, and of servers that fill them in.
    "htm ejs hbs handlebars mustache njk liquid pug twig mdx",
    "json yml yaml xml plist entitlements kt java gradle swift py php",
  ].flatMap((group) => group.split(" ").map((extension) => `.${extension}`)),
);

/**
 * Thousands of these, such as the records of a catalog, must not take the room of the code. The package.json of
 * each part of a workspace is no such data: it says what the part can import.
 */
const dataFile = /(?<!\/package)\.(?:json|ya?ml|xml|plist|md)$/i;

/** Nor must those that a program has written, such as the client of an API: their first lines say so. */
const generatedMark = /@generated\b|\bgenerated (?:by|using)\b|\bdo not edit\b/i;

/** In more files than these, a word that is no name of code tells nothing about them. */
const fewFiles = 5;

/** A folder with so many of either holds records, and not the texts or settings of an app. */
const recordsInFolder = 100;

/** A path that contains this may hold secrets: its contents never leave the machine. */
const secretMarker = ".env";

/** Generated files and configuration, which would cost many tokens and tell the model little. */
const boilerplateMarkers = [
  "src/components/ui",
  "eslint.config",
  "tsconfig.json",
  "tsconfig.app.json",
  "tsconfig.node.json",
  "tsconfig.base.json",
  "components.json",
  "postcss.config",
  "vercel.json",
  "vite-env.d.ts",
  ".gitignore",
];

/** What a model needs to place the few files that it is shown. */
const startFiles = /^(?:package\.json|src\/App\.[jt]sx?|(?:src\/)?app\/layout\.[jt]sx?)$/;

/** Almost every change of a young app touches these. */
const oftenChanged =
  /^(?:index\.html|tailwind\.config\.\w+|(?:src\/)?(?:pages\/|app\/)?(?:index|main|globals|page)\.\w+)$/i;

const inSystemPrompt = "AI_RULES.md";

/** Of the room for a codebase. The names of its files may take more where its texts leave that. */
const shareOfNames = 0.25;

const filesAtOnce = 64;

/** Every request of the chat holds it. */
const maxMentionedBytes = 100 * 1024;

export const OMITTED_CONTENT_MARKER = "// File contents excluded from context";
/** In bytes of the files. A window asks for the same texts several times after each change. */
const maxCached = 64 * 1024 * 1024;

export interface CodebaseFile {
  path: string;
  content: string;
  force: boolean;
}

/** A file as a model without tools sees it. Of some it reads only the name. */
export type ShownFile = Pick<CodebaseFile, "path" | "content">;

export interface CodebaseExtract {
  /** The text for the model, without the contents of boilerplate. */
  formattedOutput: string;
  /** What that text is made of. */
  shown: ShownFile[];
  /** The list for the gateway, which chooses among them itself. */
  files: CodebaseFile[];
}

interface CodebaseRequest {
  appPath: string;
  chatContext: AppChatContext;
  /** Names also the files that the globs leave out, and shows those where an app begins. */
  withOverview?: boolean;
  /** Leaves files out that hold what they hold here. */
  knownFolder?: string;
  /** How many characters there may be. Beyond that the model reads only names: of records first, then of data and generated code, then of large files. */
  room?: number;
  /** What the user has written. It mentions files to be shown. Those that it names, or that hold a rare word or a name of code in it, are left out last. */
  prompts?: string;
}

const cache = new Map<string, { content: Promise<string>; mtimeMs: number; size: number }>();
let cached = 0;
let runningExtractions = 0;

export function isCodebaseExtractionActive(): boolean {
  return runningExtractions > 0;
}

/** The app as a model without tools sees it: every file, and the contents of the source files. */
export async function extractCodebase({
  appPath,
  chatContext,
  withOverview = false,
  knownFolder,
  room = Infinity,
  prompts = "",
}: CodebaseRequest): Promise<CodebaseExtract> {
  const started = performance.now();
  runningExtractions++;
  try {
    if (
      !(await access(appPath).then(
        () => true,
        () => false,
      ))
    ) {
      const formattedOutput = `# Error: Directory ${appPath} does not exist or is not accessible`;
      return { formattedOutput, shown: [], files: [] };
    }
    const collected = await collectCodebaseFiles(appPath, chatContext);
    const isMentioned = mentionsIn(prompts);
    const isShown = ({ path, isIncluded }: SelectedFile) =>
      withOverview
        ? (isIncluded || startFiles.test(path) || isMentioned(path)) && path !== inSystemPrompt
        : isIncluded;
    const readContent = (file: SelectedFile) => {
      if (showsContents(file.path)) return readFileCached(appPath, file);
      return isMentioned(file.path) ? readMentioned(appPath, file) : OMITTED_CONTENT_MARKER;
    };
    const read = await mapConcurrently(collected.filter(isShown), filesAtOnce, async (file) => ({
      path: file.path,
      content: await readContent(file),
      force: file.force,
    }));
    // What most changes touch comes last, so that a provider's cache serves all before it.
    const rank = ({ path }: CodebaseFile) =>
      startFiles.test(path) ? 2 : Number(oftenChanged.test(path));
    const sorted = read.toSorted((a, b) => rank(a) - rank(b));
    const news = knownFolder ? await withoutKnown(sorted, appPath, knownFolder) : sorted;
    const unread = withOverview ? collected.filter((file) => !isShown(file)) : [];
    const all = [
      ...news.map(({ path, content }) => ({
        path,
        content:
          (isBoilerplate(path) || isMinified(path, content)) && !isMentioned(path)
            ? OMITTED_CONTENT_MARKER
            : content,
      })),
      ...unread.map(({ path }) => ({ path, content: OMITTED_CONTENT_MARKER })),
    ];
    const shown = withoutLargest(all, { room, prompts });
    logger.debug("extractCodebase: time taken", Math.round(performance.now() - started));
    return {
      // A turn makes its own text of what is shown.
      get formattedOutput() {
        return formatFiles(shown, room);
      },
      shown,
      files: read.map(({ path, content, force }) => ({ path, content, force })),
    };
  } finally {
    runningExtractions--;
  }
}

const measures = new Map<string, Promise<number>>();

/**
 * About as many tokens as the text for the model has. It reads hardly a file: a project may hold a gigabyte.
 * A window asks several times after each change; those who ask while a measure waits share it.
 */
export function measureCodebase(appPath: string, chatContext: AppChatContext): Promise<number> {
  const key = JSON.stringify([appPath, chatContext]);
  const waiting = measures.get(key);
  if (waiting) return waiting;
  const measure = withKeyedLock(`measure-codebase:${key}`, async () => {
    measures.delete(key);
    const files = await collectCodebaseFiles(appPath, chatContext);
    const isRead = ({ path, isIncluded }: SelectedFile) =>
      isIncluded && showsContents(path) && !isBoilerplate(path);
    const tokens = await mapConcurrently(files.filter(isRead), filesAtOnce, async (file) => {
      const { path, size } = file;
      if (mayBeMinified(path, size) && isMinified(path, await readFileCached(appPath, file)))
        return 0;
      return Math.ceil((formatFile({ path, content: "" }).length + size) / 4);
    });
    return tokens.reduce((sum, each) => sum + each, 0);
  });
  measures.set(key, measure);
  return measure;
}

/** Each file costs its text and the tags around that, or the room of its name in the list of the others. */
function withoutLargest(
  files: ShownFile[],
  { room: wholeRoom, prompts }: Required<Pick<CodebaseRequest, "room" | "prompts">>,
): ShownFile[] {
  if (wholeRoom === Infinity) return files;
  const sum = (lengths: number[]) => lengths.reduce((all, length) => all + length, 0);
  const lengthOf = (file: ShownFile) =>
    isOmitted(file) ? nameLengthOf(file.path) : roomOf(formatFile(file));
  const lengths = new Map(files.map((file) => [file, lengthOf(file)]));
  if (sum([...lengths.values()]) <= wholeRoom) return files;

  // The names of 10,000 pictures would leave no room for any text.
  const roomForNames = wholeRoom * shareOfNames;
  const hasTooManyNames = sum(files.map(({ path }) => nameLengthOf(path))) > roomForNames;
  const room = hasTooManyNames ? wholeRoom - roomForNames : wholeRoom;
  const nameLength = ({ path }: ShownFile) => (hasTooManyNames ? 0 : nameLengthOf(path));
  const all = files.map((file) => ({
    file,
    length: isOmitted(file) ? nameLength(file) : lengths.get(file)!,
    place: prompts.lastIndexOf(posix.basename(file.path)),
    isWritten: !dataFile.test(file.path) && !generatedMark.test(file.content.slice(0, 500)),
  }));
  let excess = sum(all.map(({ length }) => length)) - room;

  const kept = new Set<ShownFile>();
  // If these took all of the room, the model would see nothing else.
  const keep = (candidates: Iterable<(typeof all)[number]>, share: number) => {
    let left = room * share;
    for (const { file, length } of candidates) {
      if (length > left) continue;
      kept.add(file);
      left -= length;
    }
  };
  const named = all.filter(({ place }) => place >= 0).toSorted((a, b) => b.place - a.place);
  const written = all
    .filter(({ isWritten }) => isWritten)
    .map((one) => ({ one, text: anyCase(one.file.content) }));
  // The rarer a name is, the more its files tell.
  const using = wordsIn(prompts)
    .map((word) => {
      if (isCodeName(word)) return all.filter(({ file }) => file.content.includes(word));
      // Such as a title on the page, in small letters or not: notes and records may hold it, too.
      const plain = anyCase(word);
      const found = written.filter(({ text }) => text.includes(plain)).map(({ one }) => one);
      return found.length <= fewFiles ? found : [];
    })
    .toSorted((a, b) => a.length - b.length);
  keep(new Set([...named, ...using.flat()]), 0.75);
  // Those that were changed last. Beside many small files of others, the user's own are large.
  keep(all.toReversed(), 0.2);

  const omitted = new Set<ShownFile>();
  const folderOf = ({ file }: (typeof all)[number]) => posix.dirname(file.path);
  const data = Object.groupBy(
    all.filter(({ isWritten }) => !isWritten),
    folderOf,
  );
  const rank = (one: (typeof all)[number]) => {
    if (kept.has(one.file)) return 3;
    return one.isWritten ? 2 : Number(data[folderOf(one)]!.length < recordsInFolder);
  };
  const ranked = all.toSorted((a, b) => rank(a) - rank(b) || b.length - a.length);
  for (const { file, length } of ranked) {
    if (excess <= 0) break;
    omitted.add(file);
    excess -= length - nameLength(file);
  }
  // A large file of code may have made room for the data.
  for (const { file, length } of ranked.toReversed()) {
    const more = length - nameLength(file);
    if (!omitted.has(file) || more > -excess) continue;
    omitted.delete(file);
    excess += more;
  }
  return files.map((file) =>
    omitted.has(file) ? { ...file, content: OMITTED_CONTENT_MARKER } : file,
  );
}

const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });

/** As `findLimit` or `max_size`. */
const isCodeName = (word: string) => /\p{Ll}\p{Lu}|\p{L}_\p{L}/u.test(word);

/** The last names of code and the last longer words: each is looked for in all files. */
function wordsIn(prompts: string): string[] {
  // Chinese has no blanks between its words, which are short, and those of Hindi are no letters alone.
  const all = Array.from(segmenter.segment(prompts), ({ segment }) => segment);
  const long = all.filter((one) => /^[\p{L}\p{N}\p{M}_]{4,}$|^\p{Lo}{2}/u.test(one));
  const words = [...new Set(long.toReversed())];
  const others = words.filter((word) => !isCodeName(word));
  return [...words.filter(isCodeName).slice(0, 20), ...others.slice(0, 20)];
}

/** The composer writes a mention of a file so. */
function mentionsIn(prompts: string): (path: string) => boolean {
  const mentions = prompts.split("@file:").slice(1);
  return (path) =>
    mentions.some((text) => text.startsWith(path) && !/[\w-]/.test(text.charAt(path.length)));
}

/** Such as a list of prices, which belongs to no codebase, but to the user's question. */
async function readMentioned(rootPath: string, { path, fullPath, size }: SelectedFile) {
  if (holdsSecrets(path) || size > maxMentionedBytes) return OMITTED_CONTENT_MARKER;
  const file = { rootPath, filePath: fullPath, displayPath: path };
  // A picture is no text.
  return readTextForModel(file).catch(() => OMITTED_CONTENT_MARKER);
}

const holdsSecrets = (path: string) => path.includes(secretMarker) || isSecretPath(path);

function showsContents(path: string): boolean {
  if (holdsSecrets(path)) return false;
  return (
    textExtensions.has(posix.extname(path).toLowerCase()) || posix.basename(path) === ".gitignore"
  );
}

const isBoilerplate = (path: string) => boilerplateMarkers.some((marker) => path.includes(marker));

const mayBeMinified = (path: string, length: number) =>
  length > 20_000 && /\.(?:[cm]?js|css)$/i.test(path);

/**
 * A library or a build that somebody has put among the sources: no model changes it, and one alone may
 * have more tokens than all the rest.
 */
const isMinified = (path: string, content: string) =>
  mayBeMinified(path, content.length) && content.length > 500 * content.split("\n").length;

const formatFile = ({ path, content }: ShownFile) =>
  `<velkrin-studio-file path="${quoteVelkrinTags(path)}">\n${quoteVelkrinTags(content)}\n</velkrin-studio-file>\n\n`;

/** As many characters of plain code have as many tokens: a list of prices takes more room than its length. */
const roomOf = (text: string) => countTokens(text) * bytesPerToken;

const isOmitted = ({ content }: ShownFile) => content === OMITTED_CONTENT_MARKER;

/** The contents of the source files, and then the names of all others, as far as there is room. */
export function formatFiles(files: readonly ShownFile[], room: number): string {
  const shown = files
    .filter((file) => !isOmitted(file))
    .map(formatFile)
    .join("");
  const omitted = files.filter(isOmitted).map(({ path }) => path);
  if (omitted.length === 0) return shown;
  const names = formatOmitted(omitted);
  const roomForNames = Math.max(room * shareOfNames, room - roomOf(shown));
  const share = roomForNames / roomOf(names);
  return shown + (share >= 1 ? names : formatOmitted(fitNames(omitted, names.length * share)));
}

/** By folder, which takes a third of the room. */
function formatOmitted(paths: string[]): string {
  const byFolder = Object.groupBy(paths, (path) => posix.dirname(path));
  const lines = Object.entries(byFolder).map(
    ([folder, names = []]) => `${folder}/: ${names.map((path) => posix.basename(path)).join(", ")}`,
  );
  const listing = quoteVelkrinTags(lines.join("\n"));
  return `These files exist too. Their contents are left out here:\n${listing}\n\n`;
}

async function withoutKnown<File extends CodebaseFile>(
  files: File[],
  appPath: string,
  knownFolder: string,
): Promise<File[]> {
  const isKnown = await mapConcurrently(files, filesAtOnce, async ({ path }) => {
    const [own, known] = await Promise.all(
      [appPath, knownFolder].map((folder) => readProjectFile(folder, path).catch(() => null)),
    );
    return own && known ? own.equals(known) : false;
  });
  return files.filter((_, index) => !isKnown[index]);
}

function forget(fullPath: string): void {
  cached -= cache.get(fullPath)?.size ?? 0;
  cache.delete(fullPath);
}

async function readFileCached(
  rootPath: string,
  { path, fullPath, mtimeMs, size }: SelectedFile,
): Promise<string> {
  const known = cache.get(fullPath);
  if (known?.mtimeMs === mtimeMs && known.size === size) return known.content;
  forget(fullPath);
  const content: Promise<string> = readTextForModel({
    rootPath,
    filePath: fullPath,
    displayPath: path,
  }).catch((error: unknown) => {
    logger.error(`Error reading file: ${fullPath}`, error);
    if (cache.get(fullPath)?.content === content) forget(fullPath);
    return "// Error reading file";
  });
  cache.set(fullPath, { content, mtimeMs, size });
  cached += size;
  for (const oldest of cache.keys()) {
    if (cached <= maxCached) break;
    forget(oldest);
  }
  return content;
}
