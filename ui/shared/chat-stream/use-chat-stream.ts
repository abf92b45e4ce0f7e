import { useSearch } from "@tanstack/react-router";
import { useStore } from "jotai";
import { useMemo } from "react";
import { chatTurnLimits } from "#bridge/shared/chat-turns/request.ts";
import type { QueuedChatTurn } from "#bridge/shared/chat-turns/chat-stream.ts";
import { validateAttachmentLimits } from "./attachment-limits.ts";
import { closedErrorsAtom } from "#ui/base/state/chats.ts";
import { withoutEntry } from "#ui/base/state/collections.ts";
import { includePlannerTasksAtom } from "#ui/base/state/composer.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { encodeAttachments } from "./attachments.ts";
import type { ChatQueueChange, ChatSubmitRequest } from "./chat-stream.ts";
import { isChatStreamActive } from "./manager.ts";
import { useChatStreamManager } from "./provider.ts";
import { useChatStreamState } from "./state-hooks.ts";

export type ChatStreamControls = ReturnType<typeof useChatStream>;

/**
 * A prompt that waits for its turn. Its files stay encoded until somebody edits it: they may be large,
 * and many views follow the queue.
 */
export interface QueuedMessage extends Omit<QueuedChatTurn, "itemId" | "intentId" | "persistence"> {
  id: string;
}

type QueuedMessageEdit = Partial<
  Pick<ChatSubmitRequest, "prompt" | "attachments" | "selectedComponents">
>;

/**
 * What the composer does with the turns of a chat. All but `streamMessage` concerns the chat of the
 * "/chat" page; without `hasChatId` there is none.
 */
export function useChatStream({ hasChatId = true } = {}) {
  const store = useStore();
  const manager = useChatStreamManager();
  const chatId = useSearch({ strict: false, select: ({ id }) => (hasChatId && id) || null });
  const state = useChatStreamState(chatId);
  const queue = state?.queue;
  const queuedMessages = useMemo(() => queue?.map(toQueuedMessage) ?? [], [queue]);

  const submit = (request: ChatSubmitRequest): boolean => {
    const refusal = refusalOf(request);
    if (refusal) showError(refusal);
    else manager.submit({ ...request, includePlannerTasks: store.get(includePlannerTasksAtom) });
    return !refusal;
  };
  /** Resolves to whether the host made the change; a failure shows as a toast. */
  const changeQueue = async (change: ChatQueueChange): Promise<boolean> => {
    if (chatId === null) return false;
    try {
      // The user decided on what this view shows.
      await manager.dispatchQueueEvent(chatId, change, state?.queueRevision);
      return true;
    } catch (error) {
      showError(error);
      return false;
    }
  };
  const resumeQueue = () => changeQueue({ type: "RESUME_QUEUE" });

  return {
    /** Begins a turn, or queues it behind the running one, and returns at once. */
    streamMessage(request: Omit<ChatSubmitRequest, "chatId"> & { chatId?: number | null }) {
      const { attachments = [], chatId: target, prompt, onSettled } = request;
      if (!target || (prompt.trim() === "" && attachments.length === 0)) return;
      if (!submit({ ...request, chatId: target })) onSettled?.({ success: false });
    },
    isStreaming: isChatStreamActive(state),
    /** A cancelled turn is about to end. */
    isCancellationSettling:
      state?.phase === "cancelling" ||
      (state?.phase === "finalizing" && state.lastCompletion?.outcome === "cancelled"),
    cancelStream() {
      if (chatId !== null && state?.capabilities.canCancel)
        manager.ensure(chatId).send({ type: "cancel" });
    },
    error: state?.error ?? null,
    /** Shows a failure of this window as one of the chat. */
    setError(error: string | null) {
      if (chatId === null || !error) return;
      // The user may have closed one that said the same.
      store.set(closedErrorsAtom, (all) => withoutEntry(all, chatId));
      manager.ensure(chatId).send({ type: "external-error", error });
    },

    queuedMessages,
    isPaused: state?.queuePaused ?? false,
    /** Whether the prompt was taken. */
    queueMessage: (item: Omit<ChatSubmitRequest, "chatId">): boolean =>
      chatId !== null && submit({ ...item, chatId }),
    async updateQueuedMessage(itemId: string, changes: QueuedMessageEdit): Promise<boolean> {
      const item = queuedMessages.find((one) => one.id === itemId);
      if (!item) return false;
      const { prompt, selectedComponents } = { ...item, ...changes };
      const refusal = refusalOf({ attachments: changes.attachments, prompt });
      if (refusal) {
        showError(refusal);
        return false;
      }
      try {
        const attachments = changes.attachments
          ? await encodeAttachments(changes.attachments)
          : item.attachments;
        const edit = { itemId, prompt, attachments, selectedComponents };
        return await changeQueue({ type: "EDIT_QUEUE_ENTRY", ...edit });
      } catch (error) {
        showError(error);
        return false;
      }
    },
    removeQueuedMessage: (itemId: string) => changeQueue({ type: "REMOVE_QUEUE_ENTRY", itemId }),
    async reorderQueuedMessages(fromIndex: number, toIndex: number): Promise<void> {
      const item = queuedMessages[fromIndex];
      if (item) await changeQueue({ type: "REORDER_QUEUE_ENTRY", itemId: item.id, toIndex });
    },
    pauseQueue: () => changeQueue({ type: "PAUSE_QUEUE" }),
    resumeQueue,
    clearPauseOnly: resumeQueue,
  };
}

/** Why the host would not take the prompt. */
export function refusalOf({
  attachments = [],
  prompt,
}: Pick<ChatSubmitRequest, "attachments" | "prompt">): string | null {
  if (prompt.length > chatTurnLimits.prompt)
    return String(phrase("home:machines.promptTooLong", { limit: chatTurnLimits.prompt }));
  const limits = validateAttachmentLimits(attachments.map(({ file }) => file));
  return limits.ok ? null : limits.message;
}

function toQueuedMessage(turn: QueuedChatTurn): QueuedMessage {
  const { itemId: id, intentId: _, persistence: __, ...shown } = turn;
  return { ...shown, id };
}
