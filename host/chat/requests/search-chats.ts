import { and, desc, eq, sql } from "drizzle-orm";
import { type ChatSearchHit, chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { chats, contains, db, messageContains, messages } from "#host/core/database/index.ts";

const maxHitsOfAKind = 10;

const hitColumns = {
  id: chats.id,
  appId: chats.appId,
  title: chats.title,
  createdAt: chats.createdAt,
};

export function registerSearchChats(): void {
  registerContractHandler(chatContracts.searchChats, (_event, { appId, query }) =>
    searchChats(appId, query),
  );
}

/** Finds the newest chats of an app by their titles and by what was said in them. */
export async function searchChats(appId: number, query: string): Promise<ChatSearchHit[]> {
  const hits = [...searchTitles(appId, query), ...(await searchMessages(appId, query))];
  // One entry a chat: what a message says replaces the bare title.
  const byChat = new Map(hits.map((hit) => [hit.id, hit]));
  return [...byChat.values()].toSorted((a, b) => Number(b.createdAt) - Number(a.createdAt));
}

function searchTitles(appId: number, query: string): ChatSearchHit[] {
  return db
    .select(hitColumns)
    .from(chats)
    .where(and(eq(chats.appId, appId), contains(chats.title, query)))
    .orderBy(desc(chats.createdAt), desc(chats.id))
    .limit(maxHitsOfAKind)
    .all()
    .map((chat) => ({ ...chat, matchedMessageContent: null }));
}

/** Chat by chat: one query over all would read and sort every match before it gives the newest. */
async function searchMessages(appId: number, query: string): Promise<ChatSearchHit[]> {
  const ofApp = db
    .select(hitColumns)
    .from(chats)
    .where(eq(chats.appId, appId))
    .orderBy(desc(chats.createdAt), desc(chats.id))
    .all();
  // One a chat, or a chat that is all about it would hide the others.
  const newestInChat = db
    .select({ matchedMessageContent: messages.content })
    .from(messages)
    .where(
      and(eq(messages.chatId, sql.placeholder("chatId")), messageContains(messages.content, query)),
    )
    .orderBy(desc(messages.id))
    .limit(1)
    .prepare();
  const hits: ChatSearchHit[] = [];
  for (const chat of ofApp) {
    if (hits.length === maxHitsOfAKind) break;
    await pauseWhenBusy();
    const found = newestInChat.get({ chatId: chat.id });
    if (found) hits.push({ ...chat, ...found });
  }
  return hits;
}
