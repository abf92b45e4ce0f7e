import { atom, useAtomValue } from "jotai";
import { useMemo } from "react";
import type { SelectedComponent } from "#bridge/shared/chat-turns/request.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { ChatSubmitRequest } from "./chat-stream/chat-stream.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import { withEntry } from "#ui/base/state/collections.ts";
import {
  type ChatAttachment,
  composerAttachmentsAtom,
  homeChatInputValueAtom,
} from "#ui/base/state/composer.ts";
import { selectedComponentsAtom } from "#ui/base/state/panels.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

/** What stands in a chat's composer. */
export interface Draft {
  text: string;
  attachments: readonly ChatAttachment[];
  selectedComponents?: SelectedComponent[];
}

export const emptyDraft: Draft = { text: "", attachments: [] };

export function useDraftText(chatId: number): string {
  return useAtomValue(
    useMemo(() => atom((get) => get(chatDraftInputsAtom).get(chatId) ?? ""), [chatId]),
  );
}

export function useDraftAttachments(chatId: number | null): readonly ChatAttachment[] {
  return useAtomValue(
    useMemo(
      () => atom((get) => get(composerAttachmentsAtom).get(chatId) ?? emptyDraft.attachments),
      [chatId],
    ),
  );
}

/** Without a chat these are the attachments of the home screen. */
export function readDraftAttachments(
  store: WindowStateStore,
  chatId: number | null,
): readonly ChatAttachment[] {
  return store.get(composerAttachmentsAtom).get(chatId) ?? emptyDraft.attachments;
}

export function writeDraftAttachments(
  store: WindowStateStore,
  chatId: number | null,
  attachments: readonly ChatAttachment[],
): void {
  store.set(composerAttachmentsAtom, (all) => withEntry(all, chatId, attachments));
}

export function writeDraftText(store: WindowStateStore, chatId: number, text: string): void {
  store.set(chatDraftInputsAtom, (drafts) => withEntry(drafts, chatId, text));
}

export function readDraft(store: WindowStateStore, chatId: number): Draft {
  return {
    text: store.get(chatDraftInputsAtom).get(chatId) ?? "",
    attachments: readDraftAttachments(store, chatId),
    selectedComponents: store.get(selectedComponentsAtom),
  };
}

export function writeDraft(store: WindowStateStore, chatId: number, draft: Draft): void {
  writeDraftText(store, chatId, draft.text);
  writeDraftAttachments(store, chatId, draft.attachments);
  // The selection belongs to the chat that is shown.
  if (store.get(selectedChatIdAtom) === chatId)
    store.set(selectedComponentsAtom, draft.selectedComponents ?? []);
}

const joinTexts = (drafts: readonly Draft[]) =>
  drafts
    .map(({ text }) => text)
    .filter((text) => text.trim() !== "")
    .join("\n\n");

/** Puts a draft back in front of whatever the user has written since. */
export function restoreDraft(store: WindowStateStore, chatId: number, draft: Draft): void {
  const current = readDraft(store, chatId);
  writeDraft(store, chatId, {
    text: joinTexts([draft, current]),
    attachments: [...draft.attachments, ...current.attachments],
    selectedComponents: current.selectedComponents?.length
      ? current.selectedComponents
      : draft.selectedComponents,
  });
}

/** Leaves in the home composer what was dictated since the prompt was sent. */
export function clearHomeDraft(
  store: WindowStateStore,
  { prompt, attachments }: { prompt: string; attachments: readonly ChatAttachment[] },
): void {
  store.set(homeChatInputValueAtom, (text) =>
    text.trim().startsWith(prompt) ? text.trim().slice(prompt.length).trim() : "",
  );
  const others = readDraftAttachments(store, null).filter((one) => !attachments.includes(one));
  writeDraftAttachments(store, null, others);
}

/**
 * Drafts that stand in no composer, by chat: sent and not stored by the host yet, or set aside. A
 * reload brings them back.
 */
export const heldDraftsAtom = atom<ReadonlyMap<number, readonly Draft[]>>(new Map());

/**
 * Returns what lets go of the draft. It returns false when the draft has gone to another window with
 * the chat's tab.
 */
export function holdDraft(store: WindowStateStore, chatId: number, draft: Draft): () => boolean {
  const read = () => store.get(heldDraftsAtom).get(chatId) ?? [];
  const write = (drafts: readonly Draft[]) =>
    store.set(heldDraftsAtom, (all) => withEntry(all, chatId, drafts));
  write([...read(), draft]);
  return () => {
    const isHeld = read().includes(draft);
    if (isHeld) write(read().filter((one) => one !== draft));
    return isHeld;
  };
}

/** All that the user has written in a chat and the host has not stored. */
export function readWholeDraft(store: WindowStateStore, chatId: number): Draft {
  const drafts = [...(store.get(heldDraftsAtom).get(chatId) ?? []), readDraft(store, chatId)];
  return { text: joinTexts(drafts), attachments: drafts.flatMap(({ attachments }) => attachments) };
}

/** The callbacks of a submission that put its draft back unless the host stored or queued it. */
export function restoreWhenRefused(store: WindowStateStore, chatId: number, draft: Draft) {
  const release = holdDraft(store, chatId, draft);
  return {
    onAccepted: () => void release(),
    onAcceptanceError: (error) => showError(errorMessage(error)),
    onSettled: ({ success, queued }) => {
      if (release() && !success && !queued) restoreDraft(store, chatId, draft);
    },
  } satisfies Partial<ChatSubmitRequest>;
}

/** The deleted chat that the window still shows: what was typed there goes into the next new chat. */
export const shownDeletedChatAtom = atom<number | null>(null);
