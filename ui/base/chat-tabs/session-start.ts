/*
 * Hands down and cleans up the chat tabs in storage. One function copies the latest session to a
 * window that has none; the other drops the sessions of windows that can't be restored, splits up
 * shared tab instances and removes old transfer receipts. Both rank sessions in the same order,
 * newest first, and a storage failure in either is logged rather than thrown, so that the caller
 * goes on.
 */
import {
  chatTabStorageKey,
  readChatTabWindowSession,
  readJson,
  receiptKeyPrefix,
  sessionKeyPrefix,
  transferReceiptSchema,
  writeChatTabWindowSession,
} from "./session-storage.ts";
import type { ChatTabWindowSession } from "./session-record.ts";

const receiptLifetimeMs = 24 * 60 * 60 * 1000;

/** Gives a window without tabs of its own those of the window that changed its tabs last. */
export function promotePriorChatTabWindowSession(storage: Storage, windowSessionId: string): void {
  try {
    // A window with a readable session keeps it, so a second call changes nothing.
    if (readChatTabWindowSession(storage, windowSessionId)) return;
    const [latest] = keysWith(storage, sessionKeyPrefix)
      .flatMap((key) => readChatTabWindowSession(storage, key.slice(sessionKeyPrefix.length)) ?? [])
      .toSorted(latestFirst);
    // The copy keeps its tab instance ids, so two records share them until pruning leaves them to
    // one.
    if (latest) writeChatTabWindowSession(storage, { ...latest, windowSessionId });
  } catch (error) {
    console.error("Failed to promote a prior chat tab window session", error);
  }
}

/** Forgets the tabs of closed windows, and leaves every tab instance to one window only. */
export function pruneChatTabWindowSessions(
  storage: Storage,
  restorableWindowSessionIds: readonly string[],
): void {
  try {
    const restorableKeys = new Set(restorableWindowSessionIds.map(chatTabStorageKey));
    for (const key of keysWith(storage, sessionKeyPrefix))
      if (!restorableKeys.has(key)) storage.removeItem(key);

    const sessions = restorableWindowSessionIds.flatMap(
      (id) => readChatTabWindowSession(storage, id) ?? [],
    );
    const owned = new Set<string>();
    // The newest session claims its tabs first. If it holds a and b, and an older one b and c, the
    // older is rewritten with c alone.
    for (const session of sessions.toSorted(latestFirst)) {
      const tabs = session.tabs.filter(({ tabInstanceId }) => !owned.has(tabInstanceId));
      if (tabs.length < session.tabs.length)
        writeChatTabWindowSession(storage, { ...session, tabs, ...selectionAmong(tabs, session) });
      for (const { tabInstanceId } of tabs) owned.add(tabInstanceId);
    }

    const oldestKept = Date.now() - receiptLifetimeMs;
    for (const key of keysWith(storage, receiptKeyPrefix)) {
      // A receipt that can't be parsed goes as well, whatever its age.
      const receipt = transferReceiptSchema.safeParse(readJson(storage, key));
      if (!receipt.success || receipt.data.removedAt < oldestKept) storage.removeItem(key);
    }
  } catch (error) {
    console.error("Failed to prune chat tab window sessions", error);
  }
}

/** When two sessions changed at the same time, the one with the greater id comes first. */
function latestFirst(a: ChatTabWindowSession, b: ChatTabWindowSession): number {
  return b.updatedAt - a.updatedAt || (b.windowSessionId > a.windowSessionId ? 1 : -1);
}

/**
 * When the selected tab went to another session, the selection becomes null rather than moving to
 * a neighbour.
 */
function selectionAmong(
  tabs: ChatTabWindowSession["tabs"],
  { selectedTabInstanceId }: ChatTabWindowSession,
): Pick<ChatTabWindowSession, "selectedTabInstanceId"> {
  const survived = tabs.some(({ tabInstanceId }) => tabInstanceId === selectedTabInstanceId);
  return { selectedTabInstanceId: survived ? selectedTabInstanceId : null };
}

function keysWith(storage: Storage, prefix: string): string[] {
  return Object.keys(storage).filter((key) => key.startsWith(prefix));
}
