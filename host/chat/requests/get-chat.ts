/*
 * Answers two requests for one chat: the whole of it, or just its end so that a long chat opens
 * with few messages. Both go through describeChat, which joins the stored row with the type of its
 * app, the referenced apps and the messages. The end also says whether anything was left out.
 */
import { and, count, eq, inArray } from "drizzle-orm";
import { type Chat, chatContracts, messagesPerPage } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { apps, chats, db, messages } from "#host/core/database/index.ts";
import {
  chatNotFound,
  parseReferencedAppIds,
  parseStoredChatMode,
} from "../records/chat-record.ts";
import { messagesOf } from "../records/load-messages.ts";

export function registerGetChat(): void {
  registerContractHandler(chatContracts.getChat, (_event, chatId) => describeChat(chatId));
  registerContractHandler(chatContracts.getChatEnd, (_event, chatId) => {
    const [all] = db
      .select({ count: count() })
      .from(messages)
      .where(eq(messages.chatId, chatId))
      .all();
    const total = all?.count ?? 0;
    // Whole pages are left out, so that those that are shown stay as they are when the others come.
    const newest = messagesPerPage + (total % messagesPerPage || messagesPerPage);
    // With 25 messages to a page, 110 give 25 + 10 = 35 shown and 75 left out, which are three
    // full pages. A total of 50 gives 25 + 25, so the chat is whole. An empty chat is whole too.
    return { chat: describeChat(chatId, newest), isWhole: newest >= total };
  });
}

/**
 * Without newestMessages no limit is passed on to messagesOf.
 */
function describeChat(chatId: number, newestMessages?: number): Chat {
  const chat = db.query.chats
    .findFirst({ where: eq(chats.id, chatId), with: { app: { columns: { type: true } } } })
    .sync();
  if (!chat) throw chatNotFound();
  return {
    id: chat.id,
    appId: chat.appId,
    appType: chat.app.type,
    title: chat.title ?? "",
    initialCommitHash: chat.initialCommitHash,
    chatMode: parseStoredChatMode(chat.chatMode),
    modelSelection: chat.modelSelection,
    referencedApps: findReferencedApps(chat.referencedAppIds),
    messages: messagesOf(chat.id, newestMessages),
  };
}

/** In the order in which they were referenced, without those that are gone. */
function findReferencedApps(stored: unknown): Chat["referencedApps"] {
  const ids = parseReferencedAppIds(stored);
  const found = db
    .select({ id: apps.id, name: apps.name })
    .from(apps)
    .where(and(inArray(apps.id, ids), eq(apps.type, "app")))
    .all();
  // The query returns rows in no certain order, so the stored ids lead: for [2, 9, 1] app 2 comes
  // before app 1, and 9 matches nothing.
  return ids.flatMap((id) => found.filter((app) => app.id === id));
}
