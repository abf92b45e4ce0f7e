import { access, readFile } from "node:fs/promises";
import { posix } from "node:path";
import type { AppChatContext } from "#bridge/contracts/context.ts";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { collectCodebaseFiles, filesAtOnce, type SelectedFile } from "./select-files.ts";

const logger = createLogger("utils/codebase");

const textExtensions = new Set(
  [
    "ts tsx js jsx mjs cjs mts cts css html md astro vue svelte scss sass less",
    "glsl wgsl vert frag vs fs comp",
    "json yml yaml xml plist entitlements kt java gradle swift py php",
  ].flatMap((group) => group.split(" ").map((extension) => `.${extension}`)),
);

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
];

const OMITTED_CONTENT_MARKER = "// File contents excluded from context";
const maxCachedFiles = 500;

export interface CodebaseFile {
  path: string;
  content: string;
  force: boolean;
}

export interface CodebaseExtract {
  /** The text for the model, without the contents of boilerplate. */
  formattedOutput: string;
  /** The list for the gateway, which chooses among them itself. */
  files: CodebaseFile[];
}

const cache = new Map<string, { content: string; mtimeMs: number; size: number }>();
let runningExtractions = 0;

export function isCodebaseExtractionActive(): boolean {
  return runningExtractions > 0;
}

/** The app as a model without tools sees it: every file, and the contents of the source files. */
export async function extractCodebase({
  appPath,
  chatContext,
}: {
  appPath: string;
  chatContext: AppChatContext;
}): Promise<CodebaseExtract> {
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
      return { formattedOutput, files: [] };
    }
    const selected = await collectCodebaseFiles(appPath, chatContext);
    const files = await mapConcurrently(selected, filesAtOnce, async (file) => ({
      path: file.path,
      content: showsContents(file.path) ? await readFileCached(file) : OMITTED_CONTENT_MARKER,
      force: file.force,
    }));
    logger.debug("extractCodebase: time taken", Math.round(performance.now() - started));
    return { formattedOutput: files.map(formatFile).join(""), files };
  } finally {
    runningExtractions--;
  }
}

function showsContents(path: string): boolean {
  if (path.includes(secretMarker)) return false;
  return (
    textExtensions.has(posix.extname(path).toLowerCase()) || posix.basename(path) === ".gitignore"
  );
}

function formatFile({ path, content }: CodebaseFile): string {
  const isBoilerplate = boilerplateMarkers.some((marker) => path.includes(marker));
  const shown = isBoilerplate ? OMITTED_CONTENT_MARKER : content;
  return `<velkrin-studio-file path="${path}">\n${shown}\n</velkrin-studio-file>\n\n`;
}

async function readFileCached({ fullPath, mtimeMs, size }: SelectedFile): Promise<string> {
  const cached = cache.get(fullPath);
  if (cached?.mtimeMs === mtimeMs && cached.size === size) return cached.content;
  try {
    const content = await readFile(fullPath, "utf8");
    cache.set(fullPath, { content, mtimeMs, size });
    if (cache.size > maxCachedFiles) {
      for (const oldest of [...cache.keys()].slice(0, maxCachedFiles / 4)) cache.delete(oldest);
    }
    return content;
  } catch (error) {
    logger.error(`Error reading file: ${fullPath}`, error);
    return "// Error reading file";
  }
}
