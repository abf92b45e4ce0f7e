// How the model learns of a turn's attachments in each mode.
import { extname, join } from "node:path";
import type { FilePart, UserModelMessage } from "ai";
import { codeBlock } from "#bridge/shared/code-block.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { readTextForModel } from "#host/apps/files/bounded-reader.ts";
import { isMail, readShownMail } from "#host/apps/files/shown-mail.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectFile } from "#host/base/project-folder.ts";
import {
  describeClosedDocument,
  isClosedDocument,
  officeKindOf,
} from "#host/office/documents/codec/index.ts";
import { imageMimeTypeForPath, type TurnAttachment } from "./attachments.ts";

const logger = createLogger("chat_stream_handlers");

/** Of files that the app is to have, only these texts come with the prompt, and no drawing or font. */
const textExtensions = new Set([".md", ".txt", ".json", ".csv", ".js", ".ts", ".html", ".css"]);

/** What the model can do with a file that was attached; empty in plan mode, which only reads. */
const useInstructions: Record<ChatMode, string> = {
  "local-agent": "`read_file` and `copy_file` take these names.",
  ask: "`read_file` takes these names.",
  plan: "",
  build:
    'To use one in the app, copy it first: <velkrin-studio-copy from="attachments:NAME" to="public/NAME"></velkrin-studio-copy> Pages load it from /NAME.',
};

/** The modes in which a text comes with its prompt, and how the model gets at what does not fit there. */
const inlineModes: Partial<Record<ChatMode, string>> = {
  plan: "`read_file` takes this name, too.",
  build:
    "Tell the user what you have not seen, and that you can read all of it in Agent mode, which they choose next to the chat input.",
};

export const inlinesTexts = (mode: ChatMode) => inlineModes[mode] !== undefined;

interface Files {
  folder: string;
  attachments: TurnAttachment[];
  withImages?: boolean;
  /** In characters, for each text that is inlined. */
  textRoom?: number;
}

/** Images reach the model in every mode. */
export async function buildUserMessage(
  prompt: string,
  { folder, attachments, withImages = true, textRoom = Infinity }: Files,
  mode: ChatMode,
): Promise<UserModelMessage> {
  if (attachments.length === 0) return { role: "user", content: prompt };
  const howToReadOn = inlineModes[mode];
  const inlined = howToReadOn ? { folder, textRoom, howToReadOn } : undefined;
  const [files, images] = await Promise.all([
    Promise.all(attachments.map((file) => describe(file, inlined))),
    Promise.all(withImages ? attachments.map((file) => toImageParts(folder, file)) : []),
  ]);
  const limits = await Promise.all(attachments.map((file) => describeLimits(folder, file)));
  const lines = ["Attachments:", ...files, useInstructions[mode], ...limits];
  const section = lines.filter(Boolean).join("\n");
  const text = [prompt, section].filter(Boolean).join("\n\n");
  return { role: "user", content: [{ type: "text", text }, ...images.flat()] };
}

/** What nobody can do with a file of this kind. Phones take pictures that hardly any browser shows. */
async function describeLimits(folder: string, file: TurnAttachment): Promise<string | undefined> {
  const name = file.logicalName;
  if (await isClosed(folder, file)) return describeClosedDocument(name);
  return /\.(?:hei[cf]|tiff?)$/i.test(name)
    ? `You cannot see ${name}, and most browsers do not show such a picture on a page. Ask the user for it as a .jpg or .png file.`
    : undefined;
}

const sourceOf = (folder: string, { logicalName, path }: TurnAttachment) => ({
  rootPath: folder,
  filePath: join(folder, path),
  displayPath: logicalName,
});

/** Many banks export a web page or a list under the name of an old workbook. */
async function isClosed(folder: string, file: TurnAttachment): Promise<boolean> {
  if (!/\.xls$/i.test(file.path)) return isClosedDocument(file.path);
  return (await readTextForModel(sourceOf(folder, file)).catch(() => null)) === null;
}

/** With its text, when it has one that is to be inlined. */
async function describe(
  file: TurnAttachment,
  inlined?: { folder: string; textRoom: number; howToReadOn: string },
): Promise<string> {
  const { logicalName, path, mimeType, sizeBytes, attachmentType } = file;
  const purpose = attachmentType === "upload-to-codebase" ? ", to be added to the app" : "";
  const line = `- attachments:${logicalName} (${mimeType}, ${formatByteSize(sizeBytes)}${purpose})`;
  const isWanted = purpose === "" || textExtensions.has(extname(path).toLowerCase());
  if (!inlined || !isWanted || imageMimeTypeForPath(path) !== undefined) return line;
  const { folder, textRoom, howToReadOn } = inlined;
  if (await isClosed(folder, file)) return line;
  const source = sourceOf(folder, file);
  const read = isMail(path) ? readShownMail : readTextForModel;
  const text = await read(source).catch(() => null);
  if (text === null && officeKindOf(path))
    return `${line}\n[Its text does not stand here. ${howToReadOn}]`;
  if (!text) return line;
  const lines = text.split("\n");
  const rest = `[The file has ${lines.length} lines. The rest does not fit here. ${howToReadOn}]`;
  return `${line}\n${codeBlock(
    "",
    fitLines(lines, textRoom, () => rest),
  )}`;
}

function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const kilobytes = bytes / 1024;
  return kilobytes < 1024
    ? `${Math.round(kilobytes)} KB`
    : `${Math.round((kilobytes / 1024) * 10) / 10} MB`;
}

async function toImageParts(folder: string, { path }: TurnAttachment): Promise<FilePart[]> {
  const mediaType = imageMimeTypeForPath(path);
  const bytes = mediaType && (await readProjectFile(folder, path).catch(logFailure));
  return bytes ? [{ type: "file", mediaType, data: bytes.toString("base64") }] : [];
}

const logFailure = (error: unknown) => logger.error("Error reading an attachment:", error);
