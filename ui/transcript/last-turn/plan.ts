import type { ChatMessage } from "#bridge/contracts/chat.ts";
import type { VersionRecord } from "#bridge/contracts/version.ts";
import { toPagePath } from "#bridge/shared/transport/scheme-path.ts";
import type { ChatAttachment } from "#ui/machines/chat-stream/attachments.ts";
import { listInterveningVersions } from "./version-rules.ts";
import {
  parseMessageAttachments,
  stripAttachmentTags,
} from "#ui/shared/messages/attachment-tags.ts";

/** How the code and the chat go back to before the last turn. */
export interface Rollback {
  versionId: string;
  /** The newest version that the user saw; the host refuses when there is a newer one. */
  expectedHeadOid?: string;
  /** The first message that is removed. */
  firstMessageId?: number;
  /** What is reverted besides the answer's own commit. */
  extraCommits: VersionRecord[];
}

/**
 * Undo may also go back to where the answer began; retry only ever reverts the answer's own commit.
 * Returns null when there is no version to go back to.
 */
export function planRollback(
  kind: "undo" | "retry",
  messages: readonly ChatMessage[],
  versions: readonly VersionRecord[],
): Rollback | null {
  const { commitHash, sourceCommitHash } = messages.at(-1) ?? {};
  const position = versions.findIndex(({ oid }) => oid === commitHash);
  const before = position < 0 ? undefined : versions[position + 1]?.oid;
  const versionId = before ?? (kind === "undo" ? sourceCommitHash : null);
  if (!versionId) return null;
  const ownCommitHashes = commitHash ? [commitHash] : [];
  return {
    versionId,
    expectedHeadOid: versions[0]?.oid,
    firstMessageId: lastPromptOf(messages)?.id,
    extraCommits:
      listInterveningVersions({ versions, targetOid: versionId, ownCommitHashes }) ?? [],
  };
}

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
      const response = path === url ? null : await fetch(path);
      if (!response?.ok) throw new Error(`Could not read the attachment "${name}".`);
      return { file: new File([await response.blob()], name, { type }), type: attachmentType };
    },
  );
  return { prompt, attachments: await Promise.all(files) };
}
