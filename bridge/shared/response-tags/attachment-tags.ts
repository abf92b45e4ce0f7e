import { parseTagAttributes } from "./parser.ts";

/** A file that went with a prompt, as the host has stored it in the message. */
export interface MessageAttachment {
  name: string;
  /** The file's media type. */
  type: string;
  url: string;
  path: string;
  attachmentType: "upload-to-codebase" | "chat-context";
}

const attachmentTag = /<velkrin-studio-attachment\s([^<>]*)><\/velkrin-studio-attachment>/g;

export function parseMessageAttachments(text: string): MessageAttachment[] {
  return Array.from(text.matchAll(attachmentTag), ([, attributeText = ""]) => {
    const attributes = parseTagAttributes(attributeText);
    const { name = "", type = "", url = "", path = "" } = attributes;
    const isUpload = attributes["attachment-type"] === "upload-to-codebase";
    return {
      name,
      type,
      url,
      path,
      attachmentType: isUpload ? "upload-to-codebase" : "chat-context",
    };
  });
}

/** With the line breaks around them: the model is to read a stored prompt just as it was first sent. */
const attachmentLines = new RegExp(`\\n?${attachmentTag.source}\\n?`, "g");

export const stripAttachmentTags = (text: string): string =>
  text.replaceAll(attachmentLines, "").trim();

/**
 * For what the model reads beside the user's words. Cards and files that it holds may be by somebody else:
 * after an end tag of theirs, the rest would pass for the user's.
 */
export const systemReminder = (text: string): string =>
  `<system-reminder>\n${text.replaceAll(/<(?=\/?system-reminder)/gi, "＜")}\n</system-reminder>`;

/** Takes from the end of a prompt what was added for the model. */
export function splitPrompt(text: string): { written: string; additions: string } {
  const additions = /\n\n<system-reminder>\n[^]*<\/system-reminder>$/.exec(text)?.[0] ?? "";
  return { written: text.slice(0, text.length - additions.length), additions };
}

/** A stored prompt as the user wrote it. */
export const writtenPromptOf = (text: string): string =>
  stripAttachmentTags(splitPrompt(text).written);

/** For a model that reads the message as part of a report. */
export const nameAttachments = (text: string): string =>
  text.replaceAll(attachmentTag, (_, attributes: string) => {
    const { name = "" } = parseTagAttributes(attributes);
    return `[attached: ${name}]`;
  });
