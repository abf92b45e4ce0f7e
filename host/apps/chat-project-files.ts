import type { Dirent } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { extname, join, relative, sep, win32 } from "node:path";
import type { ChatProjectEntry, ChatProjectFileContent } from "#bridge/contracts/chat-project.ts";
import {
  conflictError,
  isVelkrinStudioError,
  notFoundError,
  validationError,
} from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { findApp } from "./app-records.ts";
import { followProjectLink } from "./files/linked-file.ts";
import { replaceFile } from "./files/save-file.ts";
import { readProjectFile, writeProjectFile } from "#host/base/project-folder.ts";
import { decodeText } from "#host/base/text-encoding.ts";

const log = createLogger("chat_project_handlers");

const maxDepth = 8;
const maxEntries = 4_000;
const maxFileBytes = 512 * 1024;

const markdownExtensions = new Set([".md", ".markdown", ".mdx"]);
const chatProjectSkippedFolders = new Set(
  ".git .github node_modules .next dist build .cache .velkrinStudio".split(" "),
);
/** Beside each document that is open in LibreOffice or Word, and gone when it is closed. */
const isOfficeLock = (name: string) => /^(?:~\$|\.~lock\.)/.test(name);
const byName = new Intl.Collator().compare;

const chatProjectReadme = `# Chat project

This is a workspace without code. Ask in the chat for notes, plans and documents: they are written here as Markdown files and shown in the preview pane.

## What you can do here

- Ask the assistant to draft, edit or summarise documents.
- See the project's files and folders in the tree on the left.
- Open any \`.md\` file to read it as a page. Other files open as text.
`;

/** Refuses apps, which have code. */
export function assertChatProject(projectId: number): void {
  if (findApp(projectId)?.type !== "chat") throw notFoundError("Chat project not found");
}

/** Explains the workspace to those who find it empty. Never fails: the files matter more. */
async function ensureChatProjectReadme(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true });
    const names = await readdir(folder);
    if (names.every((name) => chatProjectSkippedFolders.has(name)))
      await writeProjectFile(folder, "README.md", chatProjectReadme, { onlyNew: true });
  } catch (error) {
    log.warn(`${folder} gets no README.md:`, error);
  }
}

/** A link to a file, as from another project, is listed as a file. Every folder is followed by what it holds. */
export async function listChatProjectEntries(folder: string): Promise<ChatProjectEntry[]> {
  await ensureChatProjectReadme(folder);
  const found: ChatProjectEntry[] = [];
  const collect = async (parent: string, depth: number): Promise<void> => {
    if (depth > maxDepth) return;
    // A project whose own folder can't be read is not an empty one.
    const entries = await (depth === 0 ? readSorted(parent) : readSorted(parent).catch(() => []));
    for (const entry of entries) {
      if (found.length >= maxEntries) return;
      const { name } = entry;
      if (isOfficeLock(name)) continue;
      const fullPath = join(parent, name);
      const path = relative(folder, fullPath).replaceAll(sep, "/");
      if (entry.isDirectory() && !chatProjectSkippedFolders.has(name)) {
        found.push({ name, path, type: "dir" });
        await collect(fullPath, depth + 1);
      }
      const status = entry.isDirectory() ? null : await stat(fullPath).catch(() => null);
      if (entry.isFile() || (entry.isSymbolicLink() && status?.isFile()))
        found.push({ name, path, type: "file", size: status?.size, isMarkdown: isMarkdown(name) });
    }
  };
  await collect(folder, 0);
  return found;
}

async function readSorted(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.toSorted(
    (a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || byName(a.name, b.name),
  );
}

export async function readChatProjectFile(
  folder: string,
  path: string,
): Promise<ChatProjectFileContent> {
  const stats = await stat(join(folder, path)).catch(() => null);
  if (stats && !stats.isFile()) throw validationError("Not a file");
  if (stats && stats.size > maxFileBytes)
    throw validationError("This file is too large to preview");
  const bytes = await readProjectFile(folder, path);
  if (!bytes) throw notFoundError("File not found");
  // A write keeps the encoding of the file, so it must not get the text in a wrong one.
  const content = decodeText(bytes)?.text ?? bytes.toString();
  return { content, isMarkdown: isMarkdown(path) };
}

export async function writeChatProjectFile(
  place: { appId: number; folder: string },
  path: string,
  content: string,
) {
  const { folder } = place;
  await ensureChatProjectReadme(folder);
  if (Buffer.byteLength(content) > maxFileBytes)
    throw validationError("This file is too large to save");
  try {
    if ((await stat(join(folder, path)).catch(() => null))?.isDirectory())
      throw validationError("Cannot write to a folder");
    const { warning } = await replaceFile(place, { path, content });
    return { content, isMarkdown: isMarkdown(path), warning };
  } catch (error) {
    if (isVelkrinStudioError(error)) throw error;
    throw conflictError("Could not save the file", error);
  }
}

/** A file that is linked from another project is found there. Any other link must stay inside. */
export async function locateChatProjectFile(projectId: number, path: string) {
  assertChatProject(projectId);
  const filePath = path.replaceAll("\\", "/");
  const isInside = !win32.isAbsolute(filePath) && !filePath.split("/").includes("..");
  if (!isInside || filePath.includes("\0")) throw validationError("Invalid file path");
  return followProjectLink({ appId: projectId, filePath });
}

function isMarkdown(path: string): boolean {
  return markdownExtensions.has(extname(path).toLowerCase());
}
