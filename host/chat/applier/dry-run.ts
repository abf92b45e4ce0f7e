import { readFile } from "node:fs/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
import { applySearchReplaceBlocks } from "#bridge/shared/response-tags/search-replace.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { type FileTag, parseFileChanges, parseRenameTags } from "../response-tags/parsers.ts";
import { type AppEntry, locateFile } from "./locate.ts";
import { logger } from "./report.ts";

export interface SearchReplaceIssue {
  filePath: string;
  error: string;
  /** Absent when the file could not be read. */
  fileText?: string;
}

/** Tries each search-replace tag against its file as it is on disk, and writes nothing. */
export async function dryRunSearchReplaceTags({
  fullResponse,
  appPath,
}: {
  fullResponse: string;
  appPath: string;
}): Promise<SearchReplaceIssue[]> {
  const issues: SearchReplaceIssue[] = [];
  const presentPathOf = new Map(parseRenameTags(fullResponse).map(({ from, to }) => [to, from]));
  for (const tag of parseFileChanges(fullResponse).edits) {
    const path = presentPathOf.get(tag.path) ?? tag.path;
    const edit = await prepareEdit(appPath, { ...tag, path }).catch((error: unknown): Unfit => ({
      problem: errorMessage(error) || "Unknown error",
    }));
    if (!("problem" in edit)) continue;
    const { problem: error, fileText } = edit;
    issues.push({ filePath: tag.path, error, ...(fileText !== undefined && { fileText }) });
  }
  return issues;
}

interface Unfit {
  problem: string;
  fileText?: string;
}

/** The file's new text, or why the tag does not fit it. Throws for an unsafe path. */
export async function prepareEdit(
  appPath: string,
  { path, content: blocks }: FileTag,
): Promise<(AppEntry & { content: string }) | Unfit> {
  const file = await locateFile(appPath, path);
  let original: string;
  try {
    original = await readFile(file.fullPath, "utf8");
  } catch (error) {
    if (isMissing(error)) return { problem: `Search-replace target file does not exist: ${path}` };
    throw error;
  }
  const { success, content, error } = applySearchReplaceBlocks(original, blocks);
  if (success) return { ...file, content };
  // The file's text stays out of the log, which bug reports carry: it may hold secrets.
  logger.warn(`Failed to apply search-replace to ${path}: ${error.split("\n")[0]}`);
  const problem = `Unable to apply search-replace to file because: ${error}`;
  return { problem, fileText: original };
}
