/*
 * Finds the last prompt among a chat's messages and turns stored content back into what was sent.
 * The attachment tags are cut from the text, and the same tags say which files to fetch. One file
 * that cannot be read fails the whole prompt.
 */
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { toPagePath } from "#bridge/shared/transport/scheme-path.ts";
import type { ChatAttachment } from "./attachments.ts";
import {
  parseMessageAttachments,
  stripAttachmentTags,
} from "#bridge/shared/response-tags/attachment-tags.ts";
import { phrase } from "#ui/base/translations/translator.ts";

export const lastPromptOf = (messages: readonly ChatMessage[]) =>
  messages.findLast(({ role }) => role === "user");

export interface Prompt {
  prompt: string;
  attachments: ChatAttachment[];
}

/** A stored prompt as it was sent: its text, and its files instead of the tags that name them. */
export async function readPrompt({ content }: ChatMessage): Promise<Prompt> {
  const prompt = stripAttachmentTags(content);
  const files = parseMessageAttachments(content).map(
    async ({ name, type, url, attachmentType }) => {
      const path = toPagePath(url);
      // An address that `toPagePath` gives back unchanged is not fetched; the null response then
      // ends in the same error as a failed request.
      const response = path === url ? null : await fetch(path);
      if (!response?.ok)
        throw new Error(
          String(phrase("chat:transcript.lastTurn.couldNotReadAttachment", { name })),
        );
      return { file: new File([await response.blob()], name, { type }), type: attachmentType };
    },
  );
  return { prompt, attachments: await Promise.all(files) };
}
