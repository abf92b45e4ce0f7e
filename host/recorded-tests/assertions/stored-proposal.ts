/*
 * Finds a proposal by its id in the messages of a chat and hands it to a decision, together with a
 * way to write the outcome back. The message text is the only storage used here: the proposal is a
 * tag within it, which is parsed when loading and replaced when storing.
 */
import { ErrorKind, validationError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { editMessageContent } from "#host/chat/records/edit-message.ts";
import { loadChat } from "#host/chat/records/load-chat.ts";
import { messagesOf } from "#host/chat/records/load-messages.ts";
import { type AssertionProposal, buildAssertionTag, findAssertionTag } from "./proposal-tag.ts";

export interface ProposalRef {
  appId: number;
  chatId: number;
  proposalId: string;
}

export interface StoredProposal extends AssertionProposal {
  chatId: number;
  /** Of the turn that has made it. */
  turnId: string | null | undefined;
  /** Writes the proposal with these changes into its message. */
  store(changes: Partial<AssertionProposal>): void;
}

/** Decides on one proposal of a chat at a time. */
export function withStoredProposal<T>(
  ref: ProposalRef,
  action: "applied" | "discarded",
  decide: (proposal: StoredProposal) => Promise<T> | T,
): Promise<T> {
  // Loads inside the lock, so a decision that had to wait sees the status that the one before it
  // has stored.
  return withKeyedLock(`assertion-proposal:${ref.chatId}`, () => decide(load(ref, action)));
}

function load({ appId, chatId, proposalId }: ProposalRef, action: string): StoredProposal {
  if (loadChat(chatId).appId !== appId)
    throw validationError(`Chat ${chatId} does not belong to app ${appId}`);
  // Makes the error only when it is needed, for a tag without a readable payload or one that has
  // gone by the time of storing.
  const corrupted = () =>
    validationError(`This assertion proposal is corrupted and can't be ${action}.`);

  for (const { id: messageId, requestId: turnId, content } of messagesOf(chatId)) {
    const tag = findAssertionTag(content, proposalId);
    if (!tag) continue;
    const { requestId, status, payload } = tag;
    if (!payload) throw corrupted();
    if (payload.appId !== appId)
      throw validationError("This assertion proposal belongs to a different app.");
    const proposal = { proposalId, requestId, status, payload };
    // Merges the changes with the proposal as it was loaded and not with those of an earlier
    // `store`. A second call has to repeat whatever it wants to keep.
    const store: StoredProposal["store"] = (changes) =>
      editMessageContent(chatId, messageId, (latest) => {
        // Looks for the tag again in the latest text, so that what was added to the message since
        // loading isn't lost.
        const current = findAssertionTag(latest, proposalId);
        if (!current) throw corrupted();
        return current.replacedBy(buildAssertionTag({ ...proposal, ...changes }));
      });
    return { ...proposal, chatId, turnId, store };
  }
  throw new VelkrinStudioError("This assertion proposal no longer exists.", ErrorKind.NotFound);
}
