import type { Dirent } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { extname, join, win32 } from "node:path";
import {
  type ChatProjectEntry,
  type ChatProjectFileContent,
  maxListedEntries,
} from "#bridge/contracts/chat-project.ts";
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

interface ListedEntry {
  entry: ChatProjectEntry;
  inside: ListedEntry[];
}

/**
 * Every folder is followed by what it holds. A project may hold more than is listed: the upper levels come
 * first, and of each the folders that were changed last, since these are in use.
 */
export async function listChatProjectEntries(folder: string): Promise<ChatProjectEntry[]> {
  await ensureChatProjectReadme(folder);
  const top: ListedEntry[] = [];
  let level = [{ path: "", inside: top }];
  let count = 0;
  for (let depth = 0; depth <= maxDepth && count < maxListedEntries; depth++) {
    const folders = await Promise.all(
      level.map(async ({ path, inside }) => {
        const place = join(folder, path);
        const changedMs = (await stat(place).catch(() => null))?.mtimeMs ?? 0;
        const reading = readSorted(place);
        // A project whose own folder can't be read is not an empty one.
        const found = await (depth === 0 ? reading : reading.catch(() => []));
        return { path, inside, found, changedMs };
      }),
    );
    level = [];
    for (const { path: parent, inside, found } of folders.toSorted(byUse)) {
      for (const one of found) {
        if (count >= maxListedEntries) break;
        const entry = await describeEntry(folder, parent, one);
        if (!entry) continue;
        const listed: ListedEntry = { entry, inside: [] };
        inside.push(listed);
        if (entry.type === "dir") level.push({ path: entry.path, inside: listed.inside });
        count++;
      }
    }
  }
  return flatten(top);
}

interface FoundFolder {
  found: Dirent[];
  changedMs: number;
}

/** Thousands of photos must hide no document beside them. */
const isHuge = ({ found }: FoundFolder) => found.length > maxListedEntries / 10;

const byUse = (a: FoundFolder, b: FoundFolder) =>
  Number(isHuge(a)) - Number(isHuge(b)) || b.changedMs - a.changedMs;

const flatten = (listed: ListedEntry[]): ChatProjectEntry[] =>
  listed.flatMap(({ entry, inside }) => [entry, ...flatten(inside)]);

/** Undefined for what is not shown. A link to a file, as from another project, is shown as a file. */
async function describeEntry(
  folder: string,
  parent: string,
  found: Dirent,
): Promise<ChatProjectEntry | undefined> {
  const { name } = found;
  const path = parent === "" ? name : `${parent}/${name}`;
  if (found.isDirectory())
    return chatProjectSkippedFolders.has(name) ? undefined : { name, path, type: "dir" };
  if (isOfficeLock(name) || !(found.isFile() || found.isSymbolicLink())) return undefined;
  const status = await stat(join(folder, path)).catch(() => null);
  if (found.isSymbolicLink() && !status?.isFile()) return undefined;
  return { name, path, type: "file", size: status?.size, isMarkdown: isMarkdown(name) };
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
