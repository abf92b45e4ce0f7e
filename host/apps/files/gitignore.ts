import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { isMissing, isWithin } from "#host/base/safe-paths.ts";
import { IgnoreFile } from "./ignore-file.ts";

const log = createLogger("gitignore_utils");

// As git does it by default.
export const ignoreCase = process.platform === "win32" || process.platform === "darwin";

const cache = new Map<string, { mtimeMs: number; matcher: IgnoreFile }>();

/** The `.gitignore` files that speak of what is in a folder, outermost first. */
export type IgnoreRules = readonly { folder: string; matcher: IgnoreFile }[];

/** The rules for what is in a folder; null when the folder itself is ignored. */
export async function loadRules(basePath: string, folder: string): Promise<IgnoreRules | null> {
  if (resolve(folder) === resolve(basePath)) return addRulesOf(folder, []);
  const outer = await loadRules(basePath, dirname(folder));
  return outer === null || isIgnoredBy(outer, folder, true) ? null : addRulesOf(folder, outer);
}

/** Adds a folder's own rules to those of the folders around it. */
export async function addRulesOf(folder: string, outer: IgnoreRules): Promise<IgnoreRules> {
  const matcher = await loadMatcher(folder);
  return matcher ? [...outer, { folder, matcher }] : outer;
}

/** As to git, a link that leads out of the folder is no such file. */
async function loadMatcher(folder: string): Promise<IgnoreFile | null> {
  const path = join(folder, ".gitignore");
  try {
    const { mtimeMs } = await stat(path);
    const cached = cache.get(path);
    if (cached?.mtimeMs === mtimeMs) return cached.matcher;
    const text = await readProjectText(folder, ".gitignore");
    const matcher = new IgnoreFile(text ?? "", { ignoreCase });
    cache.set(path, { mtimeMs, matcher });
    return matcher;
  } catch (error) {
    cache.delete(path);
    if (!isMissing(error)) log.error(`Error checking if path is git ignored: ${path}`, error);
    return null;
  }
}

/** Whether the rules ignore an entry of a folder that is not ignored itself. */
export function isIgnoredBy(rules: IgnoreRules, path: string, isDirectory: boolean): boolean {
  return ignoreTestFor(rules, dirname(path))(basename(path), isDirectory);
}

/** Tells which of a folder's entries are ignored, by name: it works the paths out only once. */
export function ignoreTestFor(
  rules: IgnoreRules,
  parent: string,
): (name: string, isDirectory: boolean) => boolean {
  const applying = rules
    .map(({ folder, matcher }) => ({ matcher, start: pathStart(folder, parent) }))
    // When a deeper file has taken the folder back in, these rules say nothing of what it holds.
    .filter(({ matcher, start }) => start === "" || matcher.test(start) !== "ignored");
  return (name, isDirectory) => {
    let isIgnored = false;
    for (const { matcher, start } of applying) {
      const verdict = matcher.test(start + name + (isDirectory ? "/" : ""));
      if (verdict) isIgnored = verdict === "ignored";
    }
    return isIgnored;
  };
}

/** What the paths of a folder's entries begin with, seen from `baseFolder`. */
export function pathStart(baseFolder: string, folder: string): string {
  const path = relative(baseFolder, folder).replaceAll(sep, "/");
  return path && `${path}/`;
}

/** Whether the `.gitignore` files from `basePath` down ignore a path. */
export async function isGitIgnored({
  basePath,
  filePath,
  isDirectory = false,
}: {
  basePath: string;
  filePath: string;
  isDirectory?: boolean;
}): Promise<boolean> {
  const isBase = resolve(filePath) === resolve(basePath);
  if (isBase || !isWithin(resolve(basePath), resolve(filePath))) return false;
  const rules = await loadRules(basePath, dirname(filePath));
  return rules === null || isIgnoredBy(rules, filePath, isDirectory);
}

/** Adds the lines that an app's `.gitignore` lacks; a folder counts without its slash, too. */
export async function appendGitignoreEntries(appFolder: string, lines: string[]): Promise<void> {
  const text = (await readProjectText(appFolder, ".gitignore")) ?? "";
  const present = new Set(text.split("\n").map((line) => line.trim()));
  const missing = lines.filter(
    (line) => !present.has(line) && !present.has(line.replace(/\/$/, "")),
  );
  if (missing.length === 0) return;
  const start = text === "" || text.endsWith("\n") ? "" : "\n";
  await writeProjectFile(appFolder, ".gitignore", `${text}${start}${missing.join("\n")}\n`);
}

const appDataFolders = [".morvint", ".velkrinStudio"];

/** For an app that is being made: its own rules name what the system will store in it. */
export const ignoreAppDataFolders = (appFolder: string): Promise<void> =>
  appendGitignoreEntries(
    appFolder,
    appDataFolders.map((name) => `${name}/`),
  );

/**
 * Keeps what the system has stored in a project out of its commits. The project may be somebody's own, so
 * its rules stay as they are: the folders ignore themselves.
 */
export async function hideAppDataFolders(appFolder: string): Promise<void> {
  for (const name of appDataFolders) {
    const folder = join(appFolder, name);
    const isHidden =
      !existsSync(folder) ||
      existsSync(join(folder, ".gitignore")) ||
      (await isGitIgnored({ basePath: appFolder, filePath: folder, isDirectory: true }));
    if (isHidden) continue;
    await writeProjectFile(appFolder, `${name}/.gitignore`, "*\n").catch((error: unknown) =>
      log.warn(`Could not hide ${folder} from git:`, error),
    );
  }
}
