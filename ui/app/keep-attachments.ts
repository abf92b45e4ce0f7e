import type { EntityDisposalRegistry } from "#bridge/shared/entity-disposal.ts";
import { withoutEntry } from "#ui/base/state/collections.ts";
import { type ChatAttachment, composerAttachmentsAtom } from "#ui/base/state/composer.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { readDraftAttachments, heldDraftsAtom, writeDraftAttachments } from "#ui/shared/drafts.ts";

// Files that wait in a composer may be large, so the browser keeps them and not the host. Each page
// has a list of its own and holds a lock of its name: a list without one was left behind by a page
// that was reloaded, closed or killed, and the next page takes it over.

const lists = "attachments";
const ownList = crypto.randomUUID();
const reloadMs = 1_000;

const resultOf = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.addEventListener("success", () => resolve(request.result));
    request.addEventListener("error", () => reject(request.error));
  });

async function inLists<T>(work: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  const opening = indexedDB.open("drafts");
  opening.addEventListener("upgradeneeded", () => opening.result.createObjectStore(lists));
  const database = await resultOf(opening);
  try {
    return await resultOf(work(database.transaction(lists, "readwrite").objectStore(lists)));
  } finally {
    database.close();
  }
}

/** Lists of earlier versions name no chat. */
type KeptAttachment = ChatAttachment & { chatId?: number | null };

/** Brings back what was attached before, and keeps each change until the returned function is called. */
export function keepAttachments(
  store: WindowStateStore,
  entityDisposal: EntityDisposalRegistry,
): () => void {
  void navigator.locks.request(ownList, () => new Promise(() => {}));
  const save = () => {
    const sent = [...store.get(heldDraftsAtom)].flatMap(([chatId, drafts]) =>
      drafts.map(({ attachments }) => [chatId, attachments] as const),
    );
    const files: KeptAttachment[] = [...sent, ...store.get(composerAttachmentsAtom)].flatMap(
      ([chatId, attachments]) => attachments.map((one) => ({ ...one, chatId })),
    );
    const saved: Promise<unknown> =
      files.length > 0
        ? inLists((all) => all.put(files, ownList))
        : inLists((all) => all.delete(ownList));
    saved.catch(console.error);
  };
  const ends = [
    ...[composerAttachmentsAtom, heldDraftsAtom].map((cell) => store.sub(cell, save)),
    // Nobody could take these out any more.
    entityDisposal.onChatDeleted((chatId) =>
      store.set(composerAttachmentsAtom, (all) => withoutEntry(all, chatId)),
    ),
  ];
  takeLeftLists(store).catch(console.error);
  return () => {
    for (const end of ends) end();
  };
}

async function takeLeftLists(store: WindowStateStore): Promise<void> {
  for (const name of (await inLists((all) => all.getAllKeys())) as string[]) {
    const take = async () => {
      const files = (await inLists((all) => all.get(name))) as KeptAttachment[] | undefined;
      for (const [chatId, left] of Map.groupBy(files ?? [], (file) => file.chatId ?? null))
        writeDraftAttachments(store, chatId, [...left, ...readDraftAttachments(store, chatId)]);
      await inLists((all) => all.delete(name));
    };
    // The lock of a page that is being reloaded ends a moment after it.
    const signal = AbortSignal.timeout(reloadMs);
    await navigator.locks.request(name, { signal }, take).catch(() => {});
  }
}
