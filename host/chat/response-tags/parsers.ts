// The parsers read a finished text. None fails: a tag that is malformed or never closed is skipped.
import { decodeXmlAttribute, decodeXmlText } from "#bridge/shared/escaping.ts";
import { createLogger } from "#host/base/logging.ts";
import { closedPart, removeElements } from "./closed-part.ts";

const logger = createLogger("velkrin_studio_tag_parser");

export interface FileTag {
  path: string;
  content: string;
  description?: string;
}

export interface RenameTag {
  from: string;
  to: string;
}

export interface CopyTag extends RenameTag {
  description?: string;
}

export interface SqlTag {
  content: string;
  description?: string;
}

export function parseWriteTags(text: string): FileTag[] {
  return parseFileTags(text, "velkrin-studio-write");
}

export function parseSearchReplaceTags(text: string): FileTag[] {
  return parseFileTags(text, "velkrin-studio-search-replace");
}

export function parseRenameTags(text: string): RenameTag[] {
  const pattern =
    /<velkrin-studio-rename from="([^"]+)" to="([^"]+)"[^>]*>.*?<\/velkrin-studio-rename>/gs;
  return findOutsideFiles(text, pattern).map(([, from = "", to = ""]) => ({
    from: readPath(from),
    to: readPath(to),
  }));
}

export function parseDeleteTags(text: string): string[] {
  const pattern = /<velkrin-studio-delete path="([^"]+)"[^>]*>.*?<\/velkrin-studio-delete>/gs;
  return findOutsideFiles(text, pattern).map(([, path = ""]) => readPath(path));
}

/** The package specs of all tags together, duplicates included. */
export function parseAddDependencyTags(text: string): string[] {
  const pattern =
    /<velkrin-studio-add-dependency packages="([^"]+)">[^<]*<\/velkrin-studio-add-dependency>/g;
  return findOutsideFiles(text, pattern).flatMap(([, packages = ""]) => readPackages(packages));
}

export function readPackages(attributeValue: string): string[] {
  return decodeXmlAttribute(attributeValue).match(/\S+/g) ?? [];
}

export function parseExecuteSqlTags(text: string): SqlTag[] {
  const pattern =
    /<velkrin-studio-execute-sql(?=[\s/>])([^>]*)>(.*?)<\/velkrin-studio-execute-sql>/gs;
  return findOutsideFiles(text, pattern).map(([, attributes = "", body = ""]) => ({
    content: readBody(body),
    description: readDescription(attributes),
  }));
}

export function parseCopyTags(text: string): CopyTag[] {
  const pattern = /<velkrin-studio-copy(?=[\s/>])([^>]*?)(?:\/>|>.*?<\/velkrin-studio-copy>)/gis;
  return findOutsideFiles(text, pattern).flatMap(([element, attributes = ""]) => {
    const from = findAttribute(attributes, "from");
    const to = findAttribute(attributes, "to");
    if (from && to) {
      return { from: readPath(from), to: readPath(to), description: readDescription(attributes) };
    }
    logger.warn(
      "Found <velkrin-studio-copy> tag without valid 'from' or 'to' attributes:",
      element,
    );
    return [];
  });
}

export function parseChatSummary(text: string): string | undefined {
  const pattern = /<velkrin-studio-chat-summary>(.*?)<\/velkrin-studio-chat-summary>/gs;
  return decodeXmlText(findOutsideFiles(text, pattern)[0]?.[1]?.trim() ?? "") || undefined;
}

export function parseCommandTags(text: string): string[] {
  const pattern = /<velkrin-studio-command type="([^"]+)"[^>]*><\/velkrin-studio-command>/g;
  return findOutsideFiles(text, pattern).map(([, type = ""]) => decodeXmlAttribute(type));
}

const actionNouns: [parse: (text: string) => unknown[], one: string, many: string][] = [
  [parseWriteTags, "write", "writes"],
  [parseRenameTags, "rename", "renames"],
  [parseDeleteTags, "delete", "deletes"],
  [parseAddDependencyTags, "dependency install", "dependency installs"],
  [parseExecuteSqlTags, "SQL query", "SQL queries"],
  [parseSearchReplaceTags, "search-replace", "search-replaces"],
  [parseCopyTags, "copy", "copies"],
];

/** For example "1 write, 2 deletes". */
export function summarizeResponseActions(text: string): string {
  return actionNouns
    .flatMap(([parse, one, many]) => {
      const count = parse(text).length;
      return count === 0 ? [] : `${count} ${count === 1 ? one : many}`;
    })
    .join(", ");
}

export function asksOnlyForSql(text: string): boolean {
  return actionNouns.every(([parse]) => parse(text).length > 0 === (parse === parseExecuteSqlTags));
}

// An opening tag without a path, such as one that the prose mentions, begins no element: it must
// not take the closing tag of the real one after it.
const fileElement =
  /<(velkrin-studio-(?:write|search-replace))(?=\s)(?=[^>]*[\s"]path="[^">])([^>]*)>(.*?)<\/\1>/gis;
const fileEnd = /<\/velkrin-studio-(?:write|search-replace)>/gi;

function parseFileTags(answer: string, name: string): FileTag[] {
  const text = closedPart(answer, fileEnd);
  const pathless = new RegExp(`<${name}(?=[\\s/>])[^>]*>.*?</${name}>`, "gis");
  for (const [element] of findOutsideFiles(text, pathless)) {
    logger.warn(`Found <${name}> tag without a valid 'path' attribute:`, element);
  }
  return [...text.matchAll(fileElement)].flatMap(([, found = "", attributes = "", body = ""]) => {
    const path = findAttribute(attributes, "path");
    if (!path || found.toLowerCase() !== name) return [];
    return {
      path: readPath(path),
      content: readBody(body),
      description: readDescription(attributes),
    };
  });
}

/** A tag inside the text of a file, such as a README that quotes one, is never carried out. */
function findOutsideFiles(text: string, pattern: RegExp): RegExpExecArray[] {
  if (text.search(pattern) === -1) return [];
  return [...removeElements(text, fileElement, fileEnd).matchAll(pattern)];
}

function findAttribute(attributes: string, name: string): string | undefined {
  for (const [, key, value] of attributes.matchAll(/(?<![\w-])([\w-]+)="([^"]*)"/g)) {
    if (key === name && value) return value;
  }
  return undefined;
}

function readDescription(attributes: string): string | undefined {
  const description = findAttribute(attributes, "description");
  return description && decodeXmlAttribute(description);
}

export function readPath(value: string): string {
  return decodeXmlAttribute(value).replaceAll("\\", "/");
}

/** Removes a Markdown fence around the body, and keeps one that closes a code block inside it. */
function readBody(body: string): string {
  const text = decodeXmlText(body.trim());
  if (!text.includes("```")) return text;
  const isFence = (line = "") => line.startsWith("```");
  const lines = text.split("\n");
  const isWrapped = isFence(lines[0]);
  if (isWrapped) lines.shift();
  if (isFence(lines.at(-1)) && (isWrapped || lines.filter(isFence).length % 2 === 1)) lines.pop();
  return lines.join("\n");
}
