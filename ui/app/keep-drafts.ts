import type { Draft } from "#bridge/contracts/chat.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import { homeChatInputValueAtom } from "#ui/base/state/composer.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { decodeAttachment } from "#ui/shared/chat-stream/attachments.ts";
import {
  heldDraftsAtom,
  readDraftAttachments,
  readWholeDraft,
  writeDraftAttachments,
} from "#ui/shared/drafts.ts";

/** The host writes a draft to the disk, so it does not get each key. */
const pauseMs = 250;

type Texts = ReadonlyMap<Draft["chatId"], string>;

const join = (...texts: readonly (string | undefined)[]) => texts.filter(Boolean).join("\n\n");

function readTexts(store: WindowStateStore): Texts {
  const texts = new Map<Draft["chatId"], string>(store.get(chatDraftInputsAtom));
  // A prompt is safe only once the host has stored it.
  for (const chatId of store.get(heldDraftsAtom).keys())
    texts.set(chatId, readWholeDraft(store, chatId).text);
  return texts.set(null, store.get(homeChatInputValueAtom));
}

/** Brings back what was written before the page was loaded, in this run or in an earlier one. */
export function showDrafts(store: WindowStateStore, drafts: readonly Draft[]): void {
  const texts = new Map<number, string>();
  const chatsWithFiles = new Set<number>();
  for (const { chatId, text, attachments } of drafts) {
    if (chatId === null) store.set(homeChatInputValueAtom, (earlier) => join(earlier, text));
    else texts.set(chatId, join(texts.get(chatId), text));
    if (chatId === null || !attachments) continue;
    const files = attachments.map(decodeAttachment);
    writeDraftAttachments(store, chatId, [...readDraftAttachments(store, chatId), ...files]);
    chatsWithFiles.add(chatId);
  }
  store.set(chatDraftInputsAtom, texts);
  // The page keeps the files from now on, and the host would bring them back once more.
  for (const chatId of chatsWithFiles)
    ipcClient.chat.saveDraft({ chatId, text: texts.get(chatId) ?? "" }).catch(console.error);
}

/** Gives the host every draft soon after it has changed, until the returned function is called. */
export function keepDrafts(store: WindowStateStore): () => void {
  let kept = readTexts(store);
  let timer: number | undefined;
  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    const texts = readTexts(store);
    for (const chatId of new Set([...kept.keys(), ...texts.keys()])) {
      const text = texts.get(chatId) ?? "";
      if (text !== (kept.get(chatId) ?? ""))
        ipcClient.chat.saveDraft({ chatId, text }).catch(console.error);
    }
    kept = texts;
  };
  const saveSoon = () => {
    timer ??= window.setTimeout(save, pauseMs);
  };
  const cells = [chatDraftInputsAtom, heldDraftsAtom, homeChatInputValueAtom];
  const ends = cells.map((cell) => store.sub(cell, saveSoon));
  addEventListener("pagehide", save);
  return () => {
    for (const end of ends) end();
    removeEventListener("pagehide", save);
    save();
  };
}
