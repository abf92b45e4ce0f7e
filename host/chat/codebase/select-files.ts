import { join, posix } from "node:path";
import type { AppChatContext, ContextPathEntry } from "#bridge/contracts/context.ts";
import { installedFiles } from "#host/apps/changed-files.ts";
import { statusOf } from "#host/apps/changes/entries.ts";
import { listAppFiles } from "#host/apps/files/list-files.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { expandBraces, globToRegExp } from "#host/base/glob.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { gitListProjectFiles } from "#host/git/history.ts";
import { untilChanged } from "#host/git/repository-stamp.ts";

const logger = createLogger("utils/codebase");

const excludedDirs = ["node_modules", ".git", "dist", "build", ".next", ".venv", "venv", ".yarn"];
const excludedFiles = [
  ".gitattributes",
  ...installedFiles.filter((name) => name !== "package.json"),
];
const maxFileBytes = 1000 * 1024;

const ignoreCase = process.platform === "win32" || process.platform === "darwin";

const compareText = new Intl.Collator().compare;

export interface SelectedFile {
  /** Relative to the app, with forward slashes. */
  path: string;
  fullPath: string;
  mtimeMs: number;
  size: number;
  /** Not left out by the globs of the context. */
  isIncluded: boolean;
  /** The gateway's smart context always includes it. */
  force: boolean;
}

/** All files but the excluded ones, the most recently changed last, next to the conversation. */
export async function collectCodebaseFiles(
  appPath: string,
  context: AppChatContext,
): Promise<SelectedFile[]> {
  const settings = readSettings();
  const isIncluded = matcherOf(context.contextPaths);
  const isExcluded = matcherOf(context.excludePaths ?? []);
  const isForced = matcherOf(
    settings.enableProSmartFilesContextMode ? context.smartContextAutoIncludes : [],
  );
  const includesAll = context.contextPaths.length === 0;
  const paths = (await listCandidates(appPath)).filter((path) => !isExcluded(path));

  const files: SelectedFile[] = [];
  for (const path of paths) {
    // Waiting for each of 10,000 files would take several times as long as asking for it.
    await pauseWhenBusy();
    const status = statusOf(appPath, path);
    if (!status?.isFile() || status.size > maxFileBytes) continue;
    const { mtimeMs, size } = status;
    const force = isForced(path);
    files.push({
      path,
      fullPath: join(appPath, path),
      mtimeMs,
      size,
      force,
      isIncluded: includesAll || isIncluded(path) || force,
    });
  }
  const ignoresTime = settings.isTestMode || buildMode() === "test";
  return files.toSorted(
    (a, b) => (ignoresTime ? 0 : a.mtimeMs - b.mtimeMs) || compareText(a.path, b.path),
  );
}

/**
 * Globs are matched against the listed paths, so none can make us search outside the app. A path
 * also matches itself: files have names such as "[id].tsx". That of a folder matches all below it: who
 * excludes "private/" means its files.
 */
export function matcherOf(entries: ContextPathEntry[]): (path: string) => boolean {
  const globs = entries.map(({ globPath }) => posix.join(".", globPath.replaceAll("\\", "/")));
  const expanded = globs.flatMap(expandBraces);
  const patterns = expanded.map((glob) => globToRegExp(glob, { ignoreCase }));
  // "**/private" and "old*/" may name folders, too. "src/*" stands for the files of one.
  for (const glob of expanded.filter((each) => !/[*?][^/]*$/.test(each)))
    patterns.push(globToRegExp(posix.join(glob, "**"), { ignoreCase, matchHidden: true }));
  const places = globs.map((glob) => glob.replace(/\/?$/, "/"));
  return (path) =>
    places.some((place) => `${path}/`.startsWith(place)) ||
    patterns.some((pattern) => pattern.test(path));
}

const listWithGit = untilChanged((path) =>
  gitListProjectFiles({ path, excludedFiles, excludedDirs }),
);

async function listCandidates(appPath: string): Promise<string[]> {
  try {
    return await listWithGit(appPath);
  } catch (error) {
    logger.warn(
      `Git failed to read directory ${appPath} and is falling back to filesystem traversal:`,
      error,
    );
    return (await listAppFiles(appPath, appPath)).filter(
      (path) =>
        !excludedFiles.includes(posix.basename(path)) &&
        !posix
          .dirname(path)
          .split("/")
          .some((folder) => excludedDirs.includes(folder)),
    );
  }
}
