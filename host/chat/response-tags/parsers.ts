// What a finished answer asks for. None fails: a tag that lacks an attribute or its end is skipped.
import { basename } from "node:path/posix";
import { countOf } from "#bridge/shared/count-of.ts";
import { MODEL_TAGS } from "#bridge/shared/response-tags/model-tags.ts";
import {
  parseMessageBlocks,
  readPackages,
  type TagAttributes,
} from "#bridge/shared/response-tags/parser.ts";
import { applySearchReplaceBlocks } from "#bridge/shared/response-tags/search-replace.ts";
import {
  RESPONSE_TAG_PREFIX,
  type ResponseTagKind,
} from "#bridge/shared/response-tags/vocabulary.ts";

interface ResponseTag {
  kind: string;
  attributes: TagAttributes;
  content: string;
}

export interface FileTag {
  path: string;
  content: string;
  description?: string;
  /** The content is that of the whole file. */
  isWhole?: true;
}

export interface RenameTag {
  from: string;
  to: string;
}

export interface SqlTag {
  content: string;
  description?: string;
}

/** The file's path in the app, of which an answer may write more than one form. */
type NameOf = (path: string) => string;

/** An answer is read for one kind after the other. */
let lastRead: { text: string; tags: readonly ResponseTag[] } = { text: "", tags: [] };

const readTags = (text: string, kind: ResponseTagKind) =>
  parseResponseTags(text).filter((tag) => tag.kind === kind);

/** Every complete tag, those of the host included. A tag inside a file's text is none. */
export function parseResponseTags(text: string): readonly ResponseTag[] {
  if (lastRead.text !== text) lastRead = { text, tags: readAllTags(text) };
  return lastRead.tags;
}

function readAllTags(text: string): ResponseTag[] {
  return parseMessageBlocks(text).flatMap((block) => {
    if (block.kind === "markdown" || !block.complete) return [];
    const { tag, attributes, content } = block;
    const kind = tag.replace(RESPONSE_TAG_PREFIX, "");
    const needs = MODEL_TAGS[kind as ResponseTagKind]?.needs ?? [];
    return needs.every((name) => attributes[name]) ? { kind, attributes, content } : [];
  });
}

const parseFileTags = (kind: ResponseTagKind) => (text: string) =>
  readTags(text, kind).map(({ attributes: { path, description }, content }): FileTag => ({
    path: readPath(path),
    content,
    description: description || undefined,
  }));
export const parseWriteTags = parseFileTags("write");
export const parseSearchReplaceTags = parseFileTags("search-replace");

/**
 * The files that an answer writes, and its edits of others. What it writes replaces its edits before
 * that, and holds those after it; one that does not fit there is among the edits. An edit that a model
 * repeats is the same one: applied again, it could add its lines a second time.
 */
export function parseFileChanges(
  text: string,
  nameOf: NameOf = (path) => path,
): { writes: FileTag[]; edits: FileTag[] } {
  const writes = new Map<string, FileTag>();
  let edits: FileTag[] = [];
  const editsOf = new Map<string, Set<string>>();
  for (const { kind, attributes, content } of parseResponseTags(text)) {
    const path = nameOf(readPath(attributes.path));
    const written = writes.get(path);
    if (kind === "write") {
      writes.set(path, { path, content });
      edits = edits.filter((edit) => edit.path !== path);
      editsOf.delete(path);
    }
    if (kind !== "search-replace" || editsOf.get(path)?.has(content)) continue;
    editsOf.set(path, new Set(editsOf.get(path)).add(content));
    const edited = written && applySearchReplaceBlocks(written.content, content);
    if (edited?.success) writes.set(path, { path, content: edited.content });
    else edits.push({ path, content });
  }
  return { writes: [...writes.values()], edits };
}

const parseMoveTags = (kind: ResponseTagKind) => (text: string) =>
  readTags(text, kind).map(({ attributes }): RenameTag => {
    const [from, to] = [readPath(attributes.from), readPath(attributes.to)];
    // "./" is the app's folder, into which it comes.
    return { from, to: /^\.?$/.test(to) ? basename(from).replace(/^attachments:/, "") : to };
  });
export const parseCopyTags = parseMoveTags("copy");

/** Whether the answer edits the file only after it has made this copy of it, as for a backup. */
export function isEditedAfterCopy(text: string, copyIndex: number, nameOf: NameOf): boolean {
  const tags = parseResponseTags(text);
  const copy = tags.filter(({ kind }) => kind === "copy")[copyIndex]!;
  const nameIn = (path?: string) => nameOf(readPath(path));
  const [from, place] = [nameIn(copy.attributes.from), tags.indexOf(copy)];
  const isEdited = (some: readonly ResponseTag[]) =>
    some.some(
      ({ kind, attributes }) => kind === "search-replace" && nameIn(attributes.path) === from,
    );
  return !isEdited(tags.slice(0, place)) && isEdited(tags.slice(place));
}

/** With a slash at their ends, both are folders, or the first is a file that goes into the second. */
export function parseRenameTags(text: string): RenameTag[] {
  return parseMoveTags("rename")(text).map(({ from, to }) => {
    const isFileIntoFolder = to.endsWith("/") && /\.\w+$/.test(from);
    const target = isFileIntoFolder ? to + from.slice(from.lastIndexOf("/") + 1) : to;
    return { from: from.replace(/(?<=.)\/$/, ""), to: target.replace(/(?<=.)\/$/, "") };
  });
}

/** Where a file is after a rename of it, or of a folder around it. */
export const followRename = (path: string, { from, to }: RenameTag): string =>
  `${path}/`.startsWith(`${from}/`) ? to + path.slice(from.length) : path;

/** Where a file has been before these renames. */
export const findFormerPath = (path: string, renames: readonly RenameTag[]): string =>
  renames.reduceRight((place, { from, to }) => followRename(place, { from: to, to: from }), path);

export function parseDeleteTags(text: string): string[] {
  return readTags(text, "delete").map(({ attributes: { path } }) => readPath(path));
}

/** The package specs of all tags together. Models ask for one again where they use it again. */
export function parseAddDependencyTags(text: string): string[] {
  const specs = readTags(text, "add-dependency").flatMap((tag) => readPackages(tag.attributes));
  return [...new Set(specs)];
}

export function parseExecuteSqlTags(text: string): SqlTag[] {
  return readTags(text, "execute-sql").map(({ attributes: { description }, content }) => ({
    content,
    description: description || undefined,
  }));
}

export function parseChatSummary(text: string): string | undefined {
  return readTags(text, "chat-summary")[0]?.content.trim() || undefined;
}

export function parseCommandTags(text: string): string[] {
  return readTags(text, "command").map(({ attributes: { type = "" } }) => type);
}

const actionNouns: [parse: (text: string) => unknown[], one: string, many?: string][] = [
  [parseWriteTags, "write"],
  [parseRenameTags, "rename"],
  [parseDeleteTags, "delete"],
  [parseAddDependencyTags, "dependency install"],
  [parseExecuteSqlTags, "SQL query", "SQL queries"],
  [parseSearchReplaceTags, "search-replace"],
  [parseCopyTags, "copy", "copies"],
];

/** For example "1 write, 2 deletes". */
export function summarizeResponseActions(text: string): string {
  return actionNouns
    .map(([parse, ...nouns]) => [parse(text).length, ...nouns] as const)
    .filter(([count]) => count > 0)
    .map((counted) => countOf(...counted))
    .join(", ");
}

export function asksOnlyForSql(text: string): boolean {
  return actionNouns.every(([parse]) => parse(text).length > 0 === (parse === parseExecuteSqlTags));
}

export function readPath(path = ""): string {
  return path.replaceAll("\\", "/").replaceAll(/^(?:[\s`]|\.\/)+|[\s`]+$/g, "");
}
