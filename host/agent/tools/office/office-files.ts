import { stat } from "node:fs/promises";
import { relative } from "node:path";
import { escapeXmlAttribute } from "#bridge/shared/escaping.ts";
import { RESPONSE_TAG_PREFIX } from "#bridge/shared/response-tags/vocabulary.ts";
import { resolveAttachment } from "#host/apps/files/media-manifest.ts";
import {
  largeFileLimit,
  locateEntry,
  readProjectFile,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import { maskSecrets } from "#host/base/secret-files.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { locateFile } from "#host/chat/applier/locate.ts";
import { describeLostLines, isPartOfText } from "#host/chat/applier/omitted-code.ts";
import { readPresentTexts } from "#host/chat/known-files/file-news.ts";
import type { KnownFiles } from "#host/chat/known-files/known-files.ts";
import { describeUnseenText } from "#host/chat/known-files/unseen-text.ts";
import { isSealedFile, type OfficeKind, officeKindOf } from "#host/office/documents/codec/index.ts";
import { readOfficeText } from "#host/office/documents/parsing/parse-office-file.ts";
import { type ToolCall, ToolFailure } from "../../tool-set/tool.ts";
import { locateToRead } from "../files/locate-to-read.ts";

/**
 * Shows a card with a preview in the chat, and returns its tag for the result. The result alone
 * would not do: only the sub-agent reads it.
 */
export function announceOfficeFile({ writeTag }: ToolCall, path: string): string {
  const tag = `<${RESPONSE_TAG_PREFIX}office-file path="${escapeXmlAttribute(path)}" />`;
  writeTag?.(tag);
  return tag;
}

/** The name of a new file, whose other extension is replaced. */
export function withOfficeExtension(path: string, kind: OfficeKind): string {
  return path.toLowerCase().endsWith(`.${kind}`)
    ? path
    : `${path.replace(anyExtension, "")}.${kind}`;
}

/**
 * The file that an edit changes: the one that is named. What a prompt attached stays as it was sent, and
 * the changed file gets its name in the project.
 */
export function nameOfEdited(name: string, kind: OfficeKind): string {
  const path = name.replace(attachmentPrefix, "");
  return anyExtension.test(path) ? path : `${path}.${kind}`;
}

const anyExtension = /\.[a-z][a-z\d]*$/i;
const attachmentPrefix = /^attachments:/;

/**
 * Returns the path relative to the app, and what the new text may lack. Pass what the model knows if it has written
 * the file alone.
 */
export async function writeOfficeFile(
  appPath: string,
  name: string,
  bytes: Uint8Array,
  { flushNew = true, knownFiles }: { flushNew?: boolean; knownFiles?: KnownFiles } = {},
): Promise<{ path: string; loss?: string }> {
  const { relativePath: path } = await locateFile(appPath, name);
  await assertReplacesOwn(appPath, path);
  if (knownFiles) await assertIsKnown(knownFiles, appPath, path);
  const loss = knownFiles && (await findLostText(appPath, path, bytes));
  await writeProjectFile(appPath, path, bytes, { flushNew });
  return { path, loss };
}

/** What a new file would replace. Null when there is none. */
export const readOldFile = (appPath: string, path: string) =>
  readProjectFile(appPath, path, { maxBytes: largeFileLimit });

/** Refuses to replace an office file whose content only the user has. */
export async function assertReplacesOwn(appPath: string, path: string): Promise<void> {
  const old = await readOldFile(appPath, path);
  const isOwn = !old || (await isSealedFile(old).catch(() => false));
  if (!isOwn)
    throw new Error(
      `${path} is the user's own file, or somebody has changed it since it was written here. Writing it anew would lose what is in it, so nothing was written. Change it with "changes" of ${editToolOf(path)}, or take another name.`,
    );
}

/** Two chats may both name their letter "Letter.docx". */
async function assertIsKnown(known: KnownFiles, appPath: string, path: string): Promise<void> {
  const present = (await readPresentTexts(appPath, [path])).get(path);
  if (present !== undefined && !known.hasSeen(present) && !known.hasMade(path))
    throw new ToolFailure(
      `Nothing was written: there already is a ${path}, and you have not seen what it holds. Take another name for another file. To write this one anew, read it first.`,
    );
}

const largestWritten = 1024 * 1024;

/** Refuses to replace a text by a part of it, and says what another one may lack. */
async function findLostText(
  appPath: string,
  path: string,
  bytes: Uint8Array,
): Promise<string | undefined> {
  const old = await readOldFile(appPath, path);
  const kind = officeKindOf(path);
  // A large one is made of a table in a file, and not of the words of a model.
  if (!old?.length || !kind || bytes.length > largestWritten) return undefined;
  // Undefined for what is too large to be read.
  const before = await readOwnText(kind, old).catch(() => undefined);
  const after = await readOwnText(kind, bytes);
  const textPath = kind === "xlsx" ? "a.csv" : "a.md";
  if (before === undefined || isPartOfText(textPath, before, after))
    throw new ToolFailure(
      `Nothing was written: most of what ${path} holds would be gone. Add or change single places with "changes" of ${editToolOf(path)}, or write all of the text. If the user wants the rest gone, delete the file first.`,
    );
  return describeLostLines(textPath, before, after);
}

/** Without the addresses of cells and the numbers of slides, which those above move. */
const readOwnText = async (kind: OfficeKind, bytes: Uint8Array) =>
  (await readOfficeText(kind, bytes, "text"))
    .replaceAll(/^## (?:Slide \d+|Sheet ".*")$/gm, "")
    .replaceAll(/\b[A-Z]+\d+: /g, "")
    .trim();

const editToolOf = (name: string) =>
  ({ docx: "edit_document", xlsx: "edit_spreadsheet", pptx: "edit_presentation" })[
    officeKindOf(name) ?? "docx"
  ];

interface Patch<Result> {
  kind: OfficeKind;
  /** The changes say where by the numbers of rows or slides, which the model has to know. */
  usesPlaces: boolean;
  change(bytes: Uint8Array, isSealed: boolean): Promise<Result & { bytes: Uint8Array }>;
}

/** Changes a file that stays as it is in all else. Returns its path relative to the app, too. */
export async function patchOfficeFile<Result>(
  appPath: string,
  name: string,
  { kind, usesPlaces, change }: Patch<Result>,
  knownFiles: KnownFiles,
): Promise<Result & { path: string }> {
  const { relativePath, fullPath } = await locateFile(appPath, nameOfEdited(name, kind));
  const lastChange = await stat(fullPath).catch(() => null);
  // Without its prefix, it is a file of the project first.
  const isAttached = attachmentPrefix.test(name) || !lastChange;
  const attachment = isAttached && (await resolveAttachment(appPath, name));
  if (attachment && lastChange && lastChange.mtimeMs < Date.parse(attachment.createdAt))
    throw new ToolFailure(
      `Nothing was changed: the project already had another ${relativePath} when ${name} was attached. Copy the attachment to a new name, or over that file if it is its new version, and change the copy.`,
    );
  // After its first change, an attachment has a file in the project.
  const source =
    attachment && !lastChange
      ? (await locateEntry(appPath, relative(appPath, attachment.filePath))).relativePath
      : relativePath;
  const refusal = usesPlaces && (await describeUnseenText(knownFiles, appPath, { path: source }));
  if (refusal) throw new ToolFailure(refusal);
  const bytes = await readProjectFile(appPath, source, { maxBytes: largeFileLimit });
  if (!bytes) throw new ToolFailure(`File not found: ${name}`);
  const result = await change(bytes, await isSealedFile(bytes));
  await writeProjectFile(appPath, relativePath, result.bytes);
  return { ...result, path: relativePath };
}

export async function readAppFile(appPath: string, name: string, noun = "File"): Promise<Buffer> {
  const place = await locateToRead(appPath, name);
  const bytes = await readProjectFile(appPath, place, { maxBytes: largeFileLimit });
  if (!bytes) throw new ToolFailure(`${noun} not found: ${name}`);
  return bytes;
}

/** Whether the model has read all that a file holds now. */
export async function hasRead(known: KnownFiles, appPath: string, name: string): Promise<boolean> {
  const path = relative(appPath, await locateToRead(appPath, name));
  const present = (await readPresentTexts(appPath, [path])).get(path);
  return present !== undefined && known.hasSeen(present);
}

/** The text of a table from which a file is made; null for what is no text. A model can read that file whole. */
export async function readTableText(appPath: string, name: string, noun?: string) {
  const text = decodeText(await readAppFile(appPath, name, noun))?.text ?? null;
  if (text !== null && maskSecrets(text, name) !== text)
    throw new ToolFailure(`${name} holds secrets, and the new file would show them.`);
  return text;
}

/** For a model. */
export async function readOfficeFile(appPath: string, name: string): Promise<string> {
  const kind = officeKindOf(name);
  if (!kind) throw new ToolFailure(`Unsupported file type: ${name}`);
  return maskSecrets(await readOfficeText(kind, await readAppFile(appPath, name)), name);
}
