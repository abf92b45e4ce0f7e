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

export const stripAttachmentTags = (text: string): string =>
  text.replaceAll(attachmentTag, "").trim();

/** A stored prompt as the user wrote it: what was added for the model stands at its end. */
export const writtenPromptOf = (text: string): string =>
  stripAttachmentTags(text.replace(/\n\n<system-reminder>\n[^]*<\/system-reminder>$/, ""));

/** For a model that reads the message as part of a report. */
export const nameAttachments = (text: string): string =>
  text.replaceAll(attachmentTag, (_, attributes: string) => {
    const { name = "" } = parseTagAttributes(attributes);
    return `[attached: ${name}]`;
  });
