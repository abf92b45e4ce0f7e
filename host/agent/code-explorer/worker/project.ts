/*
 * Works out which configurations make up a project and turns each of them into a compiler program.
 * From one starting configuration it follows project references breadth first, up to a fixed
 * number and only inside the outermost package or workspace folder. The result also says whether
 * configurations were left out. Programs are made separately, so a caller can compare the file
 * list first and skip that costly step.
 */
import { hash } from "node:crypto";
import { existsSync, mkdirSync, statSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import type TS from "typescript6";
import { isWithin } from "#host/base/safe-paths.ts";
import { tsconfigNames } from "#host/apps/find-typescript.ts";
import { findProjectConfig } from "../find-config.ts";
import type { CodeExplorerInput } from "../protocol.ts";
import type { Compiler } from "./compiler.ts";

const maxConfigs = 9;
const maxRootDistance = 60;
const rootMarkers = [
  "package.json",
  "pnpm-workspace.yaml",
  "yarn.lock",
  "package-lock.json",
  "turbo.json",
  "nx.json",
];

export interface ProjectConfig {
  path: string;
  parsed: TS.ParsedCommandLine;
}

export interface Project {
  root: string;
  /** The project's own configuration, then those it refers to. */
  configs: ProjectConfig[];
  /** These refer to others beyond the limit, or are those of one package of a workspace. */
  isPartial: boolean;
  /** Sorted, without duplicates. */
  rootFileNames: string[];
}

export function resolveProject(ts: Compiler, input: CodeExplorerInput): Project {
  const root = findProjectRoot(input.appPath);
  const configs: ProjectConfig[] = [];
  // Iterating a set also visits what is added meanwhile.
  const queue = new Set([resolveCodeExplorerConfig(input)]);
  for (const path of queue) {
    // If nine are parsed and a tenth is queued, the loop stops and the queue is longer than the
    // list, which marks the project as partial. With exactly nine it is complete.
    if (configs.length === maxConfigs) break;
    // Checked before parsing, so no configuration outside the root is opened as part of the
    // project.
    if (!isWithin(root, path))
      throw new Error(`TypeScript project reference escapes project root: ${path}`);
    const parsed = parseConfig(ts, path);
    configs.push({ path, parsed });
    for (const reference of parsed.projectReferences ?? []) {
      // A reference may name a folder or a file and is relative to the configuration that holds
      // it. Since the queue is a set of paths, two configurations that refer to each other are
      // parsed once each. A target that does not exist is dropped and does not make the project
      // partial.
      const target = toConfigFile(resolve(dirname(path), reference.path));
      if (existsSync(target)) queue.add(target);
    }
  }
  const files = configs.flatMap(({ parsed }) => parsed.fileNames.map((name) => resolve(name)));
  // If no configuration lies directly in the app folder, the search has settled on one package,
  // such as apps/web, and the rest of the workspace is not covered.
  const isWhole = configs.some(({ path }) => dirname(path) === resolve(input.appPath));
  const isPartial = !isWhole || queue.size > configs.length;
  return { root, configs, isPartial, rootFileNames: [...new Set(files)].toSorted() };
}

function resolveCodeExplorerConfig({ appPath, tsconfigPath }: CodeExplorerInput): string {
  if (!tsconfigPath) {
    const found = findProjectConfig(appPath);
    if (found) return found;
    throw new Error(
      `No TypeScript configuration file found in ${appPath}. Expected one of: ${tsconfigNames.join(", ")} or a nearby apps/*/packages/* workspace config.`,
    );
  }
  // An absolute path replaces the app folder here, as do enough "..", so the check has to look at
  // the resolved path.
  const path = resolve(appPath, tsconfigPath);
  if (!isWithin(appPath, path))
    throw new Error(`Invalid tsconfig_path outside app: ${tsconfigPath}`);
  if (!existsSync(path))
    throw new Error(`TypeScript configuration file not found: ${tsconfigPath}`);
  return path;
}

/** The outermost package or workspace around the app, within its repository. */
function findProjectRoot(appPath: string): string {
  let [root, folder] = [appPath, appPath];
  for (let distance = 0; distance <= maxRootDistance; distance++) {
    // Markers are looked for before the stop, so the repository's top folder can itself be the
    // root. For /repo/apps/web with a package.json there and another beside .git in /repo, the
    // root moves from /repo/apps/web to /repo.
    if (rootMarkers.some((name) => existsSync(join(folder, name)))) root = folder;
    if (existsSync(join(folder, ".git")) || dirname(folder) === folder) break;
    folder = dirname(folder);
  }
  return root;
}

/**
 * A path that does not exist comes back unchanged, and the caller then drops it.
 */
function toConfigFile(path: string): string {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory()
    ? join(path, "tsconfig.json")
    : path;
}

function parseConfig(ts: Compiler, path: string): TS.ParsedCommandLine {
  const parsed = ts.getParsedCommandLineOfConfigFile(path, undefined, {
    ...ts.sys,
    // Only errors that leave nothing to work with end up here. Lesser ones stay with the parsed
    // result and are reported as diagnostics of the index.
    onUnRecoverableConfigFileDiagnostic({ messageText }) {
      throw new Error(
        `TypeScript config error: ${ts.flattenDiagnosticMessageText(messageText, "\n")}`,
      );
    },
  });
  if (!parsed) throw new Error(`Failed to parse TypeScript config: ${path}`);
  return parsed;
}

/** Writes the compiler's build information into the cache folder, and nothing else anywhere. */
export function createProjectProgram(
  ts: Compiler,
  root: string,
  { path, parsed }: ProjectConfig,
  cacheFolder: string | undefined,
): TS.Program {
  const project = { rootNames: parsed.fileNames, projectReferences: parsed.projectReferences };
  // The compiler would otherwise take the working folder of this process, which need not have
  // anything to do with the project.
  const getCurrentDirectory = () => root;
  // Without a cache folder, or where the project turns incremental builds off, a plain program is
  // made that emits nothing.
  if (!cacheFolder || parsed.options.incremental === false) {
    const options = { ...parsed.options, noEmit: true };
    const host = { ...ts.createCompilerHost(options, true), getCurrentDirectory };
    return ts.createProgram({ ...project, options, host });
  }

  mkdirSync(cacheFolder, { recursive: true });
  // A hash, since two encoded paths can be too long for a file name.
  const tsBuildInfoFile = join(cacheFolder, `${hash("sha256", `${root}\0${path}`)}.tsbuildinfo`);
  // These come after the project's options and override them, so build information goes to the
  // cache folder even if the project names another place.
  const options = { ...parsed.options, noEmit: false, incremental: true, tsBuildInfoFile };
  const host = Object.assign(ts.createIncrementalCompilerHost(options), { getCurrentDirectory });
  const builder = ts.createIncrementalProgram({ ...project, options, host });
  // Emitting is needed only to get the build information out. Any other output is dropped here
  // instead of being written to the project.
  const writeBuildInfo = (name: string, text: string) => {
    if (name.endsWith(".tsbuildinfo")) ts.sys.writeFile(name, text);
  };
  // Asking for declarations alone spares the compiler transforming every file for nothing.
  builder.emit(undefined, writeBuildInfo, undefined, true);
  return builder.getProgram();
}
