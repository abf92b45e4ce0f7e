import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { escapeXmlAttribute } from "#bridge/shared/escaping.ts";
import { RESPONSE_TAG_PREFIX } from "#bridge/shared/response-tags/vocabulary.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { locateFile } from "#host/chat/applier/locate.ts";
import { type OfficeKind, officeKindOf } from "#host/office/documents/codec/index.ts";
import { parseOfficeFile } from "#host/office/documents/parsing/parse-office-file.ts";
import type { ToolCall } from "../../tool-set/tool.ts";

/**
 * Shows a card with a preview in the chat, and returns its tag for the result. The result alone
 * would not do: only the sub-agent reads it.
 */
export function announceOfficeFile({ writeTag }: ToolCall, path: string): string {
  const tag = `<${RESPONSE_TAG_PREFIX}office-file path="${escapeXmlAttribute(path)}" />`;
  writeTag?.(tag);
  return tag;
}

/** Any other extension is replaced. */
export function withOfficeExtension(name: string, kind: OfficeKind): string {
  return officeKindOf(name) === kind ? name : `${name.replace(/\.[^./\\]+$/, "")}.${kind}`;
}

/** Returns the path relative to the app. */
export async function writeOfficeFile(
  appPath: string,
  name: string,
  bytes: Uint8Array,
): Promise<string> {
  const { relativePath, fullPath } = await locateFile(appPath, name);
  await mkdir(dirname(fullPath), { recursive: true });
  await writeWholeFile(fullPath, bytes, { flushNew: false });
  return relativePath;
}

/** Undefined when there is no such file. */
export async function readAppFile(appPath: string, name: string): Promise<Buffer | undefined> {
  const { fullPath } = await locateFile(appPath, name);
  return (await findEntry(fullPath)) && readFile(fullPath);
}

/** With its structure: Markdown for documents and slides, cells with addresses for sheets. */
export async function readOfficeText(appPath: string, name: string): Promise<string> {
  const bytes = await readAppFile(appPath, name);
  if (!bytes) return `File not found: ${name}`;
  const kind = officeKindOf(name);
  if (!kind) return `Unsupported file type: ${name}`;
  const { documentToMarkdown, presentationToMarkdown, workbookToText } =
    await import("#host/office/documents/model/to-markdown.ts");
  if (kind === "xlsx") return workbookToText(await parseOfficeFile(kind, bytes));
  if (kind === "pptx") return presentationToMarkdown(await parseOfficeFile(kind, bytes));
  return documentToMarkdown(await parseOfficeFile(kind, bytes));
}
