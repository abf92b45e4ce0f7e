import { useStore } from "jotai";
import { useEffect, useEffectEvent } from "react";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { type ChatAttachment, decodeAttachment } from "#ui/shared/chat-stream/attachments.ts";
import type { ChatStreamControls, QueuedMessage } from "#ui/shared/chat-stream/use-chat-stream.ts";
import {
  type Draft,
  emptyDraft,
  holdDraft,
  readDraft,
  restoreDraft,
  writeDraft,
} from "#ui/shared/drafts.ts";
import { useChatRef, useChatState, useOnLeaveChat } from "#ui/base/hooks/use-chat-state.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { usePreviewSelection } from "./use-preview-selection.ts";

interface QueueEdit {
  item: QueuedMessage;
  /** The files of the item, as the composer got them. */
  files: readonly ChatAttachment[];
  /** What stood in the composer before; it comes back when the edit ends. */
  setAside: Draft;
  /** Lets go of it; false when it has left this window. */
  release: () => boolean;
}

export type QueueEditing = ReturnType<typeof useQueueEditing>;

/** Takes a queued prompt into the composer and writes it back. Leaving the chat ends the edit. */
export function useQueueEditing(chatId: number, stream: ChatStreamControls) {
  const store = useStore();
  const manager = useChatStreamManager();
  const selection = usePreviewSelection();
  const editRef = useChatRef<QueueEdit | null>(chatId, null);
  const savingRef = useChatRef<Promise<boolean> | null>(chatId, null);
  const isLeftRef = useChatRef(chatId, false);
  const [editedId, setEditedId] = useChatState<string | undefined>(chatId, () => undefined);
  const isEditing = editedId !== undefined;

  // Or the host would send a prompt as it was, while the user still changes it.
  useEffect(() => {
    if (!isEditing) return undefined;
    const change = (type: "PAUSE_QUEUE" | "RESUME_QUEUE") =>
      void manager.dispatchQueueEvent(chatId, { type, reason: "edit" }).catch(console.error);
    change("PAUSE_QUEUE");
    return () => change("RESUME_QUEUE");
  }, [isEditing, manager, chatId]);

  /**
   * Unless the user chose to discard them, changes that were not saved stay in the composer. So does
   * what he has written `since`.
   */
  const end = ({ keepChanges, since = emptyDraft }: { keepChanges: boolean; since?: Draft }) => {
    if (!editRef.current) return;
    const { item, files, setAside, release } = editRef.current;
    editRef.current = null;
    setEditedId(undefined);
    if (!release()) return;
    const { text, attachments } = readDraft(store, chatId);
    const isChanged = text !== item.prompt || attachments.some((one) => !files.includes(one));
    if (keepChanges && isChanged) {
      restoreDraft(store, chatId, setAside);
      return;
    }
    if (store.get(selectedChatIdAtom) === chatId) selection.clearAndStopPicking();
    writeDraft(store, chatId, since);
    restoreDraft(store, chatId, setAside);
    if (setAside.selectedComponents?.length) selection.showInPreview();
  };

  /** Resolves to whether the host took the changes; otherwise the edit goes on. */
  const save = async ({ text, ...rest }: Draft): Promise<boolean> => {
    if (!editRef.current || savingRef.current) return false;
    const saved = readDraft(store, chatId);
    savingRef.current = stream.updateQueuedMessage(editRef.current.item.id, {
      prompt: text,
      ...rest,
    });
    const isSaved = await savingRef.current;
    savingRef.current = null;
    if (isSaved) end({ keepChanges: false, since: writtenSince(saved, readDraft(store, chatId)) });
    return isSaved;
  };

  const start = async (item: QueuedMessage) => {
    while (editRef.current) {
      if (editRef.current.item.id === item.id) return;
      if (!(await (savingRef.current ?? save(readDraft(store, chatId))))) return;
    }
    // The user has left the chat meanwhile, and nothing would bring the draft back.
    if (isLeftRef.current) return;
    const setAside = readDraft(store, chatId);
    const { prompt: text, attachments = [], selectedComponents } = item;
    const files = attachments.map(decodeAttachment);
    editRef.current = { item, files, setAside, release: holdDraft(store, chatId, setAside) };
    setEditedId(item.id);
    writeDraft(store, chatId, { text, attachments: files, selectedComponents });
    selection.showInPreview();
  };

  const interrupt = () => {
    const keep = () => end({ keepChanges: true });
    // What the host takes would otherwise be sent twice.
    if (savingRef.current) void savingRef.current.then(keep);
    else keep();
  };
  const interruptLatest = useEffectEvent(interrupt);
  const isGone = isEditing && !stream.queuedMessages.some(({ id }) => id === editedId);
  useEffect(() => {
    if (isGone) interruptLatest();
  }, [isGone]);
  useOnLeaveChat(chatId, () => {
    isLeftRef.current = true;
    interrupt();
  });

  return {
    editedId,
    start,
    save,
    interrupt,
    discard: () => end({ keepChanges: false }),
  };
}

/** The user types on while the host takes a draft. */
const writtenSince = (saved: Draft, { text, attachments }: Draft): Draft => ({
  text: text.startsWith(saved.text) ? text.slice(saved.text.length) : text,
  attachments: attachments.filter((one) => !saved.attachments.includes(one)),
});
