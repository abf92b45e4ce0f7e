import type { Draft } from "#bridge/contracts/chat.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { begunAtom } from "#ui/base/state/begun.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import { withEntry } from "#ui/base/state/collections.ts";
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
/** After a failure, as on a full disk. */
const longPauseMs = 2_000;

/** By what they are drafts of. */
type Texts = ReadonlyMap<string, Draft>;

const nameOf = ({ field = "", chatId }: Pick<Draft, "field" | "chatId">) => `${chatId} ${field}`;

/** Values are replaced, never changed. With a photo, it would take long to write one anew at each key. */
const written = new WeakMap<object, string>();

function toJson(value: unknown): string {
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  const text = written.get(value) ?? JSON.stringify(value);
  written.set(value, text);
  return text;
}

const join = (...texts: readonly (string | undefined)[]) => texts.filter(Boolean).join("\n\n");

function readTexts(store: WindowStateStore): Texts {
  // A prompt is safe only once the host has stored it.
  const held = [...store.get(heldDraftsAtom).keys()].map(
    (chatId) => [chatId, readWholeDraft(store, chatId).text] as const,
  );
  const prompts = new Map<Draft["chatId"], string>([...store.get(chatDraftInputsAtom), ...held]);
  prompts.set(null, store.get(homeChatInputValueAtom));
  const begun = [...store.get(begunAtom)].flatMap(([field, entries]) =>
    [...entries].map(([chatId, value]) => ({ chatId, field, text: toJson(value) })),
  );
  const drafts = [...[...prompts].map(([chatId, text]) => ({ chatId, text })), ...begun];
  return new Map(drafts.map((draft) => [nameOf(draft), draft]));
}

/** Brings back what was written before the page was loaded, in this run or in an earlier one. */
export function showDrafts(store: WindowStateStore, drafts: readonly Draft[]): void {
  const texts = new Map<number, string>();
  const chatsWithFiles = new Set<number>();
  for (const { chatId, field, text, attachments } of drafts) {
    if (field) {
      const entries = store.get(begunAtom).get(field) ?? new Map<number | null, unknown>();
      const next = withEntry(entries, chatId, JSON.parse(text) as unknown);
      store.set(begunAtom, (all) => withEntry(all, field, next));
      continue;
    }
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
  let isKeeping = true;
  let timer: number | undefined;
  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    const texts = readTexts(store);
    for (const [name, draft] of new Map([...kept, ...texts])) {
      const text = texts.get(name)?.text ?? "";
      const keptText = kept.get(name)?.text ?? "";
      if (text === keptText) continue;
      ipcClient.chat.saveDraft({ ...draft, text }).catch((error: unknown) => {
        console.error(error);
        kept = withEntry(kept, name, { ...draft, text: keptText });
        if (isKeeping) timer ??= window.setTimeout(save, longPauseMs);
      });
    }
    kept = texts;
  };
  const saveSoon = () => {
    timer ??= window.setTimeout(save, pauseMs);
  };
  const cells = [begunAtom, chatDraftInputsAtom, heldDraftsAtom, homeChatInputValueAtom];
  const ends = cells.map((cell) => store.sub(cell, saveSoon));
  addEventListener("pagehide", save);
  return () => {
    isKeeping = false;
    for (const end of ends) end();
    removeEventListener("pagehide", save);
    save();
  };
}
