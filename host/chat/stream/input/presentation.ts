// How the model learns of a turn's attachments in each mode.
import { readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import type { FilePart, UserModelMessage } from "ai";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { imageMimeTypeForPath, type TurnAttachment } from "./attachments.ts";

const logger = createLogger("chat_stream_handlers");

const textExtensions = new Set([".md", ".txt", ".json", ".csv", ".js", ".ts", ".html", ".css"]);

const copyInstructions = `When files are attached for upload to the codebase, copy them into the project with this tag:

<velkrin-studio-copy from="/absolute/path/to/.morvint/media/file.ext" to="path/in/project/file.ext" description="Upload file to codebase"></velkrin-studio-copy>

Use the absolute path that the user's message gives for the attachment as \`from\`, and choose a fitting project-relative destination as \`to\`.`;

const visionInstructions = `# Image Analysis Instructions
This conversation includes one or more image attachments.
1. When the user asks about an image, analyze it.
2. When the user asks for a description, describe what the image shows.
3. Use images as references when you answer coding or design questions.
4. For diagrams and wireframes, work out the structure that they show.
5. For screenshots of code or errors, identify the issue.`;

const isUpload = ({ attachmentType }: TurnAttachment) => attachmentType === "upload-to-codebase";
const isImage = ({ path }: TurnAttachment) => imageMimeTypeForPath(path) !== undefined;
const readsFromDisk = (mode: ChatMode) => mode === "ask" || mode === "local-agent";

/** What the system prompt gains by the attachments; empty for nothing. */
export function attachmentInstructions(attachments: TurnAttachment[], mode: ChatMode): string {
  if (readsFromDisk(mode)) return "";
  if (attachments.some(isUpload)) return mode === "build" ? copyInstructions : "";
  return attachments.some(({ mimeType }) => mimeType.startsWith("image/"))
    ? visionInstructions
    : "";
}

/** Images reach the model in every mode; other files are inlined or only named. */
export async function buildUserMessage(
  prompt: string,
  { folder, attachments }: { folder: string; attachments: TurnAttachment[] },
  mode: ChatMode,
): Promise<UserModelMessage> {
  if (attachments.length === 0) return { role: "user", content: prompt };
  const section = readsFromDisk(mode)
    ? listOnDisk(attachments, mode === "local-agent")
    : `\n\nAttachments:\n${(await Promise.all(attachments.map((file) => inline(folder, file)))).join("")}`;
  const images = await Promise.all(attachments.map((file) => toImageParts(folder, file)));
  return { role: "user", content: [{ type: "text", text: prompt + section }, ...images.flat()] };
}

async function inline(folder: string, attachment: TurnAttachment): Promise<string> {
  const { name, mimeType } = attachment;
  const filePath = join(folder, attachment.path);
  if (isUpload(attachment)) {
    return (
      `\n\nFile to upload to codebase: "${name}" (path: ${filePath})\n` +
      "Copy this file into the codebase at the appropriate place: with the `copy_file` tool when tools are available, otherwise with a `velkrin-studio-copy` tag.\n"
    );
  }
  const line = `- ${name} (${mimeType})\n`;
  const bytes = textExtensions.has(extname(filePath).toLowerCase()) && (await read(filePath));
  return bytes ? `${line}Full content of ${name}:\n\`\`\`\n${bytes.toString()}\n\`\`\`\n\n` : line;
}

function listOnDisk(attachments: TurnAttachment[], canCopy: boolean): string {
  const listed = attachments.filter((file) => !isImage(file) || (canCopy && isUpload(file)));
  if (listed.length === 0) return "";
  const header = listed.every(isImage)
    ? "Attachments available on disk for copying into the codebase:"
    : "Attachments available on disk (use attachments:<name> with read_file):";
  const lines = listed.map((file) => {
    const hint =
      canCopy && isUpload(file)
        ? "; if this should become part of the project, use copy_file from this attachment path"
        : "";
    return `- attachments:${file.logicalName} (${formatByteSize(file.sizeBytes)}, ${file.mimeType}${hint})`;
  });
  return `\n\n${[header, ...lines].join("\n")}\n`;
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
  const bytes = mediaType && (await read(join(folder, path)));
  return bytes ? [{ type: "file", mediaType, data: bytes.toString("base64") }] : [];
}

async function read(filePath: string): Promise<Buffer | undefined> {
  try {
    return await readFile(filePath);
  } catch (error) {
    logger.error("Error reading an attachment:", error);
    return undefined;
  }
}
