import { and, desc, eq, gt, inArray, lte, max, sql } from "drizzle-orm";
import { type AppSearchHit, appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { apps, chats, contains, db, messageContains, messages } from "#host/core/database/index.ts";

/** So many are read in a few milliseconds. */
const messagesAtOnce = 300;

const appColumns = { id: apps.id, name: apps.name, createdAt: apps.createdAt };

export function registerSearchApps(): void {
  registerContractHandler(appContracts.searchApps, (_event, text) => searchApps(text));
}

/** Finds apps by their names, the titles of their chats and what was said in these. */
export async function searchApps(text: string): Promise<AppSearchHit[]> {
  const newest = await findNewestMessages(text);
  const hits = [...searchNames(text), ...searchTitles(text), ...readMessages(newest)];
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

/**
 * The newest message of each app that holds the text. Some have written for years: between two parts of all
 * messages, others get their turn.
 */
async function findNewestMessages(text: string): Promise<number[]> {
  const findInPart = db
    .select({ appId: chats.appId, id: max(messages.id) })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(
      and(
        gt(messages.id, sql.placeholder("after")),
        lte(messages.id, sql.placeholder("last")),
        messageContains(messages.content, text),
      ),
    )
    .groupBy(chats.appId)
    .prepare();
  const newest = new Map<number, number>();
  const last =
    db
      .select({ id: max(messages.id) })
      .from(messages)
      .get()?.id ?? 0;
  for (let after = 0; after < last; after += messagesAtOnce) {
    await pauseWhenBusy();
    for (const { appId, id } of findInPart.all({ after, last: after + messagesAtOnce }))
      if (id !== null) newest.set(appId, id);
  }
  return [...newest.values()];
}

/** Only these are read whole: there may be thousands of others. */
function readMessages(ids: number[]): AppSearchHit[] {
  return db
    .select({
      ...appColumns,
      matchedChatTitle: chats.title,
      matchedChatMessage: messages.content,
    })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .innerJoin(apps, eq(apps.id, chats.appId))
    .where(inArray(messages.id, ids))
    .orderBy(desc(apps.createdAt))
    .all();
}
