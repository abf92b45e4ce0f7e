/*
 * Collects file texts under the hash of their content, so that today's files and older states can
 * point to the same entry. For each answer that names its source commit, the paths it mentions are
 * read from git at that commit and noted under the message's index. Finally the newest commit that
 * an answer has recorded is compared with the working tree, to tell whether the files have changed
 * since.
 */
import { createHash } from "node:crypto";
import type { ModelMessage } from "ai";
import { createLogger } from "#host/base/logging.ts";
import { gitFileAtCommit } from "#host/git/history.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import { gitIsClean } from "#host/git/working-tree.ts";
import { ENGINE_NAME } from "#host/models/gateway/access.ts";
import { parseResponseTags, readPath } from "../response-tags/parsers.ts";

const logger = createLogger("versioned_codebase_context");

/** For the gateway's deep context: today's files, and each as an earlier answer read it. */
export async function buildVersionedFiles<File extends { content: string }>({
  files,
  chatMessages,
  appPath,
}: {
  files: readonly File[];
  chatMessages: readonly ModelMessage[];
  appPath: string;
}) {
  const fileIdToContent: Record<string, string> = {};
  // Equal texts get the same id, so a file that has not changed between two answers is held once.
  const store = (content: string) => {
    const fileId = createHash("sha256").update(content).digest("hex");
    fileIdToContent[fileId] = content;
    return fileId;
  };
  const fileReferences = files.map(({ content, ...file }) => ({ ...file, fileId: store(content) }));

  const messageIndexToFilePathToFileId: Record<number, Record<string, string>> = {};
  for (const [index, message] of chatMessages.entries()) {
    const commitHash = commitOf(message, "sourceCommitHash");
    // Such a message gets no entry at all, while an answer with a commit but no paths gets an
    // empty one. The keys stay the positions in `chatMessages`, so they may have gaps.
    if (!commitHash || typeof message.content !== "string") continue;
    const read = collectReferencedFilePaths(message.content).map(async (filePath) => {
      const content = await gitFileAtCommit({ path: appPath, filePath, commitHash });
      // Null leaves only this path out; the other files of the answer are still stored.
      if (content !== null) return [[filePath, store(content)] as const];
      logger.warn(`File ${filePath} not found at commit ${commitHash} for message ${index}`);
      return [];
    });
    messageIndexToFilePathToFileId[index] = Object.fromEntries((await Promise.all(read)).flat());
  }

  const lastCommit = chatMessages
    .map((message) => commitOf(message, "commitHash"))
    .findLast(Boolean);
  // Without any recorded commit there is nothing to compare with, which counts as changed.
  const hasExternalChanges = !lastCommit || !(await isExactlyAt(appPath, lastCommit));
  return { fileIdToContent, fileReferences, messageIndexToFilePathToFileId, hasExternalChanges };
}

/** The files that an answer read or found, each once, in the order of the text. */
function collectReferencedFilePaths(answer: string): string[] {
  const paths = parseResponseTags(answer).flatMap(
    ({ kind, attributes: { path = "" }, content }) => {
      if (kind === "read") return path;
      return kind === "code-search-result" ? content.split("\n") : [];
    },
  );
  // Search results come as lines of text. This drops empty lines, a missing `path` attribute, and
  // lines that start with an angle bracket.
  const found = paths.map((path) => path.trim()).filter((path) => /^[^<>]/.test(path));
  return [...new Set(found.map(readPath))];
}

function commitOf(message: ModelMessage, field: "sourceCommitHash" | "commitHash") {
  const hash = message.providerOptions?.[ENGINE_NAME]?.[field];
  return message.role === "assistant" && typeof hash === "string" ? hash : undefined;
}

/**
 * Both must hold: HEAD is at the commit, and nothing is uncommitted. When git fails the answer is
 * false, so the caller reports changes rather than relying on an unknown state.
 */
async function isExactlyAt(path: string, commit: string): Promise<boolean> {
  try {
    return (await gitResolveRef({ path })) === commit && (await gitIsClean({ path }));
  } catch (error) {
    logger.warn("Failed to determine hasExternalChanges:", error);
    return false;
  }
}
