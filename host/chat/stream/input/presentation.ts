// How the model learns of a turn's attachments in each mode.
import { extname, join } from "node:path";
import type { FilePart, UserModelMessage } from "ai";
import { codeBlock } from "#bridge/shared/code-block.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { readTextForModel } from "#host/apps/files/bounded-reader.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectFile } from "#host/base/project-folder.ts";
import { describeClosedDocument, isClosedDocument } from "#host/office/documents/codec/index.ts";
import { imageMimeTypeForPath, type TurnAttachment } from "./attachments.ts";

const logger = createLogger("chat_stream_handlers");

const textExtensions = new Set([".md", ".txt", ".json", ".csv", ".js", ".ts", ".html", ".css"]);

/** What the model can do with a file that was attached; empty in plan mode, which only reads. */
const useInstructions: Record<ChatMode, string> = {
  "local-agent": "`read_file` and `copy_file` take these names.",
  ask: "`read_file` takes these names.",
  plan: "",
  build:
    'To use one in the app, copy it first: <velkrin-studio-copy from="attachments:NAME" to="public/NAME"></velkrin-studio-copy>',
};

/** Images reach the model in every mode; texts are inlined where it has no tool to read them. */
export async function buildUserMessage(
  prompt: string,
  {
    folder,
    attachments,
    withImages = true,
  }: { folder: string; attachments: TurnAttachment[]; withImages?: boolean },
  mode: ChatMode,
): Promise<UserModelMessage> {
  if (attachments.length === 0) return { role: "user", content: prompt };
  const isInlined = mode === "build" || mode === "plan";
  const [files, images] = await Promise.all([
    Promise.all(attachments.map((file) => describe(file, isInlined ? folder : undefined))),
    Promise.all(withImages ? attachments.map((file) => toImageParts(folder, file)) : []),
  ]);
  const closed = attachments.flatMap(({ logicalName }) =>
    isClosedDocument(logicalName) ? describeClosedDocument(logicalName) : [],
  );
  const lines = ["Attachments:", ...files, useInstructions[mode], ...closed];
  const section = lines.filter(Boolean).join("\n");
  const text = [prompt, section].filter(Boolean).join("\n\n");
  return { role: "user", content: [{ type: "text", text }, ...images.flat()] };
}

/** With its text, when it has one and the folder is given. */
async function describe(file: TurnAttachment, folder?: string): Promise<string> {
  const { logicalName, path, mimeType, sizeBytes, attachmentType } = file;
  const purpose = attachmentType === "upload-to-codebase" ? ", to be added to the app" : "";
  const line = `- attachments:${logicalName} (${mimeType}, ${formatByteSize(sizeBytes)}${purpose})`;
  const isText = textExtensions.has(extname(path).toLowerCase());
  if (!folder || !isText) return line;
  const source = { rootPath: folder, filePath: join(folder, path), displayPath: logicalName };
  const text = await readTextForModel(source).catch(logFailure);
  return text ? `${line}\n${codeBlock("", text)}` : line;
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
