/*
 * Keeps built indexes in memory, one for each project, and rebuilds one when its files have
 * changed. Each call resolves the project anew and compares change times, so a hit spares only the
 * build. An entry leaves the map before it is checked and is set again afterwards, which moves it
 * to the end and keeps the map in order of last use.
 */
import { statSync } from "node:fs";
import { dirname, relative } from "node:path";
import { type CodeExplorerInput, projectKey } from "../protocol.ts";
import type { Compiler } from "./compiler.ts";
import { createProjectProgram, type Project, resolveProject } from "./project.ts";
import { buildSymbolGraph } from "./build-graph.ts";
import type { SymbolGraph } from "./symbol-graph.ts";

/**
 * The process is started with a heap limit of 3584 MiB, so holding the cache to 2048 before a
 * build leaves about 1536 for the build.
 */
const heapBudgetBytes = 2 * 1024 ** 3;
const maxEntries = 4;

export interface BuiltCodeIndex {
  graph: SymbolGraph;
  indexMs: number;
  configDiagnostics: { code: number; message: string; tsconfigPath: string }[];
  /** The configurations whose code is in it, where others are left out. */
  partOf?: string[];
}

interface CacheEntry {
  built: BuiltCodeIndex;
  /** The configurations, the sources and their folders, each with the time of its last change. */
  mtimes: Map<string, number | undefined>;
  fileSet: string;
}

/** The least recently used first. */
const entries = new Map<string, CacheEntry>();

/**
 * Undefined for a path that does not exist, so a deleted file differs from its recorded time.
 */
const mtimeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs;
/**
 * Comparing the lists depends on their being sorted. The separator cannot occur in a path.
 */
const fileSetOf = (project: Project) => project.rootFileNames.join("\0");

export function getOrBuildCodeIndex(ts: Compiler, input: CodeExplorerInput): BuiltCodeIndex {
  const key = projectKey(input);
  const project = resolveProject(ts, input);
  const entry = takeFreshEntry(key, project) ?? buildEntry(ts, input, project);
  entries.set(key, entry);
  return entry.built;
}

function takeFreshEntry(key: string, project: Project): CacheEntry | undefined {
  const entry = entries.get(key);
  entries.delete(key);
  // Without an entry the first comparison is already false, so its times are not read.
  const isFresh =
    entry?.fileSet === fileSetOf(project) &&
    [...entry.mtimes].every(([path, mtime]) => mtimeOf(path) === mtime);
  return isFresh ? entry : undefined;
}

function buildEntry(ts: Compiler, input: CodeExplorerInput, project: Project): CacheEntry {
  // Room is made first, since the new index needs memory while the old ones are still held.
  evictForBuild();
  const configPaths = project.configs.map(({ path }) => path);
  // Taken before the build, so that an edit during it makes the entry stale.
  const before = new Map(
    [...configPaths, ...project.rootFileNames].map((path) => [path, mtimeOf(path)]),
  );
  const built = buildCodeIndex(ts, input, project);
  const files = [...built.graph.fileNames];
  // A folder's time changes when a file is added or removed in it. That can change what an import
  // leads to, even if no known file was touched.
  const watched = new Set([...configPaths, ...files, ...files.map((file) => dirname(file))]);
  const mtimes = new Map(Array.from(watched, (path) => [path, before.get(path) ?? mtimeOf(path)]));
  return { built, mtimes, fileSet: fileSetOf(project) };
}

function evictForBuild(): void {
  for (const key of entries.keys()) {
    // With four entries the count alone forces one out. The heap is measured only once the count
    // fits, and again after each eviction, because every measurement costs a full collection.
    if (entries.size < maxEntries && measureUsedHeap() <= heapBudgetBytes) return;
    entries.delete(key);
    console.warn(
      `[code-explorer] evicting cached index ${key.replace("\0", "::")} to fit the ${heapBudgetBytes}-byte budget`,
    );
  }
}

function measureUsedHeap(): number {
  // Exists only if the process was started with --expose-gc. Without it, garbage counts as used
  // and more entries are evicted.
  globalThis.gc?.();
  return process.memoryUsage().heapUsed;
}

function buildCodeIndex(ts: Compiler, input: CodeExplorerInput, project: Project): BuiltCodeIndex {
  // The time is stored with the index, so a later hit reports the duration of the original build.
  const started = performance.now();
  const { root, configs } = project;
  // An empty index would look like a search without matches, so this is an error.
  if (project.rootFileNames.length === 0) {
    const config = relative(root, configs[0]?.path ?? root);
    throw new Error(`No TypeScript source files found from configuration ${config}`);
  }
  const programs = configs.map((config) =>
    createProjectProgram(ts, root, config, input.tsBuildInfoCacheDir),
  );
  const configDiagnostics = configs.flatMap(({ path, parsed }) =>
    ts.getConfigFileParsingDiagnostics(parsed).map(({ code, messageText }) => ({
      code,
      message: ts.flattenDiagnosticMessageText(messageText, "\n"),
      tsconfigPath: path,
    })),
  );
  const graph = buildSymbolGraph(ts, input.appPath, programs);
  return {
    graph,
    configDiagnostics,
    ...(project.isPartial && { partOf: configs.map(({ path }) => path) }),
    indexMs: Math.round(performance.now() - started),
  };
}
