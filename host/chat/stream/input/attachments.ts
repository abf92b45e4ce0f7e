import { createHash } from "node:crypto";
import { extname, join, posix, relative } from "node:path";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import type { ChatStreamRequest, EncodedAttachment } from "#bridge/shared/chat-turns/request.ts";
import {
  parseMessageAttachments,
  stripAttachmentTags,
} from "#bridge/shared/response-tags/attachment-tags.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import {
  findMediaByName,
  findSameMedia,
  storeMediaManifestEntries,
} from "#host/apps/files/media-manifest.ts";
import { saveMediaFile } from "#host/apps/files/save-media-file.ts";
import type { MentionedMedia } from "../../mentions/media.ts";

export interface TurnApp {
  appId: number;
  appPath: string;
}

/** A file in the app's media folder that belongs to a turn: uploaded with it, or mentioned. */
export interface TurnAttachment {
  /** As the user knows it. */
  name: string;
  /** Tools find the file as "attachments:<logicalName>". */
  logicalName: string;
  storedFileName: string;
  /** Relative to the app's folder, which may be renamed before the file is read. */
  path: string;
  mimeType: string;
  sizeBytes: number;
  attachmentType: EncodedAttachment["attachmentType"];
}

type StoredFile = Omit<TurnAttachment, "logicalName">;

const imageTypes: Partial<Record<string, string>> = {
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".png": "image/png",
  ".gif": "image/gif",
  ".webp": "image/webp",
};

/** Undefined for a file that models cannot look at. */
export const imageMimeTypeForPath = (path: string) => imageTypes[extname(path).toLowerCase()];

/** Browsers save pictures as "photo.jfif" or without an ending, where only their type tells what they are. */
function endingFor({ name, type }: EncodedAttachment): string {
  const known = Object.keys(imageTypes).find((ending) => imageTypes[ending] === type);
  return (!imageMimeTypeForPath(name) && known) || extname(name);
}

/** Stores the uploads, and lists them and the mentioned media in the app's manifest. */
export async function storeTurnAttachments(
  { chatId, attachments: uploads = [] }: ChatStreamRequest,
  media: readonly MentionedMedia[],
  { appId, appPath }: TurnApp,
): Promise<TurnAttachment[]> {
  if (uploads.length + media.length === 0) return [];
  const files: StoredFile[] = [];
  for (const upload of uploads) {
    const file = await storeUpload(upload, appPath);
    const { attachmentType, mimeType, sizeBytes } = file;
    sendTelemetryEvent("attachment.stored", { appId, chatId, attachmentType, mimeType, sizeBytes });
    files.push(file);
  }
  files.push(...media.map((file) => describeMedia(file, appPath)));

  const createdAt = new Date().toISOString();
  const entries = await storeMediaManifestEntries(
    appPath,
    files.map(({ name, storedFileName, mimeType, sizeBytes }) => ({
      requestedLogicalName: name,
      originalName: name,
      storedFileName,
      mimeType,
      sizeBytes,
      createdAt,
    })),
  );
  return files.map((file, index) => ({ ...file, logicalName: entries[index]!.logicalName }));
}

/** The request's schema has checked the data URL. Equal content is stored once. */
async function storeUpload(upload: EncodedAttachment, appPath: string): Promise<StoredFile> {
  const { name, type: mimeType, data, attachmentType } = upload;
  const bytes = Buffer.from(data.slice(data.indexOf(",") + 1), "base64");
  const file = { name, mimeType, sizeBytes: bytes.length, attachmentType };
  // A prompt that is sent again brings the pictures that it mentioned: under new names nobody knew them.
  const known = await findSameMedia(appPath, name, bytes);
  if (known)
    return {
      ...file,
      storedFileName: known.storedFileName,
      path: relative(appPath, known.filePath),
    };
  const storedFileName = createHash("sha256").update(bytes).digest("hex") + endingFor(upload);
  const { relativePath: path } = await saveMediaFile(appPath, storedFileName, bytes);
  return { ...file, storedFileName, path };
}

function describeMedia(
  { fileName, filePath, sizeBytes }: MentionedMedia,
  appPath: string,
): StoredFile {
  return {
    name: fileName,
    storedFileName: fileName,
    path: relative(appPath, filePath),
    mimeType: imageMimeTypeForPath(fileName) ?? "application/octet-stream",
    sizeBytes,
    attachmentType: "chat-context",
  };
}

/** Shows the attachment in the stored message. */
export function formatAttachmentTag(
  attachment: TurnAttachment,
  { appId, appPath }: TurnApp,
): string {
  const fileName = encodeURIComponent(attachment.storedFileName);
  const tag = formatResponseTag("attachment", {
    name: attachment.name,
    type: attachment.mimeType,
    url: `velkrin-studio-media://media/app-id/${appId}/.morvint/media/${fileName}`,
    path: join(appPath, attachment.path),
    "attachment-type": attachment.attachmentType,
  });
  return `\n${tag}\n`;
}

/** Takes a stored prompt apart again. Of files that have been deleted since, its text tells. */
export async function readStoredPrompt(
  stored: string,
  appPath: string,
): Promise<{ text: string; attachments: TurnAttachment[] }> {
  const tags = parseMessageAttachments(stored);
  if (tags.length === 0) return { text: stored, attachments: [] };
  const found = tags.map(async ({ name, url, attachmentType }) => {
    // Not decoded: a user may have pasted anything that looks like such a tag.
    const fileName = posix.basename(url);
    const file = await findMediaByName(appPath, (own) => encodeURIComponent(own) === fileName);
    return file ? [{ ...file, name, path: relative(appPath, file.filePath), attachmentType }] : [];
  });
  const attachments = await Promise.all(found);
  const lost = tags.filter(({ name }, index) => name && attachments[index]?.length === 0);
  const notes = lost.map(({ name }) => `[attached: ${name}, which is gone by now]`);
  return {
    text: [stripAttachmentTags(stored), ...notes].filter(Boolean).join("\n\n"),
    attachments: attachments.flat(),
  };
}
