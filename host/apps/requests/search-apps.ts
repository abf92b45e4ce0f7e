import { desc, eq, inArray, max } from "drizzle-orm";
import { type AppSearchHit, appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { apps, chats, contains, db, messageContains, messages } from "#host/core/database/index.ts";

const appColumns = { id: apps.id, name: apps.name, createdAt: apps.createdAt };

export function registerSearchApps(): void {
  registerContractHandler(appContracts.searchApps, (_event, text) => searchApps(text));
}

/** Finds apps by their names, the titles of their chats and what was said in these. */
export function searchApps(text: string): AppSearchHit[] {
  const hits = [...searchNames(text), ...searchTitles(text), ...searchMessages(text)];
  // One entry an app: what a message says replaces a title, and that a bare name.
  const byApp = new Map(hits.map((hit) => [hit.id, hit]));
  return [...byApp.values()].toSorted((a, b) => Number(b.createdAt) - Number(a.createdAt));
}

function searchNames(text: string): AppSearchHit[] {
  return db
    .select(appColumns)
    .from(apps)
    .where(contains(apps.name, text))
    .orderBy(desc(apps.createdAt))
    .all()
    .map((app) => ({ ...app, matchedChatTitle: null, matchedChatMessage: null }));
}

function searchTitles(text: string): AppSearchHit[] {
  return db
    .select({ ...appColumns, matchedChatTitle: chats.title })
    .from(chats)
    .innerJoin(apps, eq(apps.id, chats.appId))
    .where(contains(chats.title, text))
    .orderBy(desc(apps.createdAt), chats.id)
    .all()
    .map((app) => ({ ...app, matchedChatMessage: null }));
}

function searchMessages(text: string): AppSearchHit[] {
  // Only the newest message of each app is read whole: there may be thousands.
  const newest = db
    .select({ id: max(messages.id) })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(messageContains(messages.content, text))
    .groupBy(chats.appId);
  return db
    .select({
      ...appColumns,
      matchedChatTitle: chats.title,
      matchedChatMessage: messages.content,
    })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .innerJoin(apps, eq(apps.id, chats.appId))
    .where(inArray(messages.id, newest))
    .orderBy(desc(apps.createdAt))
    .all();
}
