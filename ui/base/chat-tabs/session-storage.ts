/*
 * Keeps the chat tabs of each window as one JSON record in local storage and serves two kinds of
 * callers. `chatTabSessionStorage` turns records into a view of plain chat ids and back, logs
 * failures and falls back to the initial value. The functions that hand tabs over work on tab
 * instances and throw instead, so that no tab gets lost unnoticed. Both act on
 * `ownWindowSessionId`, so `configureChatTabStorage` has to run first. Receipts of transfers lie
 * beside the records under a prefix of their own.
 */
import { z } from "zod";
import { type ChatTabOwnership, primaryWindowSessionId } from "#bridge/shared/window-sessions.ts";
import {
  type ChatTabWindowSession,
  isChatTabWindowSession,
  isLegacyChatTabSession,
  type LegacyChatTabSession,
  toChatTabWindowSession,
  toLegacyChatTabView,
} from "./session-record.ts";

// All windows share one local storage, so each keeps its tabs under a key of its own.

export const sessionKeyPrefix = "chat-tab-session-v2:";
export const receiptKeyPrefix = "chat-tab-transfer-removal-v1:";
const legacySessionKey = "chat-tab-session";
/**
 * Its mere presence ends the migration; the value, the id of the window that took the tabs, is not
 * compared here.
 */
const legacyMigratedKey = "chat-tab-session-legacy-migrated-v2";

/**
 * Until the page is configured, reads and writes go to the primary window's record.
 */
let ownWindowSessionId = primaryWindowSessionId;
let mayMigrate = false;

export const chatTabStorageKey = (windowSessionId: string): string =>
  sessionKeyPrefix + windowSessionId;

/** Once a page, when the host has told it its session. */
export function configureChatTabStorage(
  windowSessionId: string,
  options: { mayMigrateLegacySession: boolean },
): void {
  ownWindowSessionId = windowSessionId;
  mayMigrate = options.mayMigrateLegacySession;
}

export const currentWindowSessionId = (): string => ownWindowSessionId;

/** Undefined for an absent key and for a text that is not JSON. */
export function readJson(storage: Storage, key: string): unknown {
  try {
    // An absent key becomes an empty text, which `JSON.parse` rejects, so it ends in the catch
    // like broken JSON. A `getItem` that throws ends there too.
    return JSON.parse(storage.getItem(key) ?? "");
  } catch {
    return undefined;
  }
}

export function readChatTabWindowSession(
  storage: Storage,
  windowSessionId: string,
): ChatTabWindowSession | null {
  const value = readJson(storage, chatTabStorageKey(windowSessionId));
  // The id in the record is checked against the one in the key, so another window's record under
  // this key is refused. Null means absent or unreadable; `requireOwnSession` tells the two apart.
  return isChatTabWindowSession(value, windowSessionId) ? value : null;
}

export function writeChatTabWindowSession(storage: Storage, session: ChatTabWindowSession): void {
  // The key is taken from the record itself, so the two can't disagree. A full storage makes
  // `setItem` throw, and that reaches the caller.
  storage.setItem(chatTabStorageKey(session.windowSessionId), JSON.stringify(session));
}

/** This window's record. Whoever hands tabs over must not take an unreadable one for an empty one. */
function requireOwnSession(): ChatTabWindowSession | null {
  const session = readChatTabWindowSession(localStorage, ownWindowSessionId);
  // Without this second look at the raw text, `writeAdoptedChatTab` would replace an unreadable
  // record with one that holds a single tab.
  if (!session && localStorage.getItem(chatTabStorageKey(ownWindowSessionId)) !== null)
    throw new Error("The chat tab session could not be read");
  return session;
}

export function readOwnChatTabs(): ChatTabOwnership[] {
  return requireOwnSession()?.tabs ?? [];
}

export function findOwnChatTab(chatId: number): ChatTabOwnership | undefined {
  return readOwnChatTabs().find((tab) => tab.chatId === chatId);
}

export function assertChatTabPresence(tabInstanceId: string, expected: "present" | "absent"): void {
  // Reads the storage again, so it tells whether an earlier write or removal has really arrived
  // there.
  const isPresent = readOwnChatTabs().some((tab) => tab.tabInstanceId === tabInstanceId);
  if (expected === "present" && !isPresent)
    throw new Error("The adopted chat tab was not persisted");
  if (expected === "absent" && isPresent)
    throw new Error("The transferred chat tab was not removed from storage");
}

/** Puts a tab from another window in front and selects it. */
export function writeAdoptedChatTab(tab: ChatTabOwnership): void {
  const session = requireOwnSession();
  const tabs = session?.tabs ?? [];
  // Taking out the same instance first makes a repeated adoption move the tab to the front instead
  // of doubling it.
  const others = tabs.filter(({ tabInstanceId }) => tabInstanceId !== tab.tabInstanceId);
  // A chat has at most one tab in a window: with `b:1` stored, adopting `a:1` throws before
  // anything is written.
  if (others.some(({ chatId }) => chatId === tab.chatId))
    throw new Error("The destination already has a tab for this chat");
  // This also works without an earlier record: the new one then holds just this tab and no closed
  // chats. Otherwise the adopted chat leaves the closed ones, so [1, 3] becomes [3] for chat 1.
  writeChatTabWindowSession(localStorage, {
    version: 2,
    windowSessionId: ownWindowSessionId,
    tabs: [{ tabInstanceId: tab.tabInstanceId, chatId: tab.chatId }, ...others],
    selectedTabInstanceId: tab.tabInstanceId,
    closedChatIds: session?.closedChatIds.filter((chatId) => chatId !== tab.chatId) ?? [],
    updatedAt: Date.now(),
  });
}

export function removeChatTabInstance(tabInstanceId: string): void {
  const session = requireOwnSession();
  const tabs = session?.tabs.filter((tab) => tab.tabInstanceId !== tabInstanceId);
  // An unknown instance leaves the record and its `updatedAt` as they are, so a removal can be
  // repeated without harm.
  if (!session || !tabs || tabs.length === session.tabs.length) return;
  const { selectedTabInstanceId } = session;
  // When the selected tab goes, the selection becomes null; no neighbour is chosen here.
  writeChatTabWindowSession(localStorage, {
    ...session,
    tabs,
    selectedTabInstanceId: selectedTabInstanceId === tabInstanceId ? null : selectedTabInstanceId,
    updatedAt: Date.now(),
  });
}

/**
 * Proof that the source window has given a tab up. It is in the shared storage, where the
 * destination finds it even when the host's confirmation got lost.
 */
export const transferReceiptSchema = z.object({ tabInstanceId: z.string(), removedAt: z.number() });
type ChatTabTransferReceipt = z.infer<typeof transferReceiptSchema>;

export function writeTransferReceipt(transferId: string, tabInstanceId: string): void {
  // The time lets the pruning at window start drop receipts that are more than a day old.
  const receipt: ChatTabTransferReceipt = { tabInstanceId, removedAt: Date.now() };
  localStorage.setItem(receiptKeyPrefix + transferId, JSON.stringify(receipt));
}

export function hasTransferReceipt(transferId: string, tabInstanceId: string): boolean {
  const value = readJson(localStorage, receiptKeyPrefix + transferId);
  // `safeParse` also takes the undefined of an absent or broken receipt, which then counts as no
  // proof.
  const receipt = transferReceiptSchema.safeParse(value);
  return receipt.success && receipt.data.tabInstanceId === tabInstanceId;
}

/**
 * A failure is logged and not thrown, so tidying up can't make the caller's transfer fail.
 */
export function clearTransferReceipt(transferId: string): void {
  try {
    localStorage.removeItem(receiptKeyPrefix + transferId);
  } catch (error) {
    console.error("Failed to clear chat tab transfer receipt", error);
  }
}

/** What a stored cell needs; the name that it passes is ignored, the key is this window's. */
interface ChatTabSessionStorage {
  getItem(name: string, initialValue: LegacyChatTabSession): LegacyChatTabSession;
  setItem(name: string, value: LegacyChatTabSession): void;
  removeItem(name: string): void;
}

/**
 * The storage is fetched anew inside the `try` of each call, because merely reading `localStorage`
 * can throw where the browser denies access.
 */
function createChatTabSessionStorage(getStorage: () => Storage | undefined): ChatTabSessionStorage {
  return {
    getItem(_name, initialValue) {
      try {
        const storage = getStorage();
        if (!storage) return initialValue;
        const session = readChatTabWindowSession(storage, ownWindowSessionId);
        // A readable record of this window wins; the old tabs are looked at only without one.
        if (session) return toLegacyChatTabView(session);
        return migrateLegacySession(storage) ?? initialValue;
      } catch (error) {
        console.error("Failed to read chat tab window session", error);
        return initialValue;
      }
    },
    setItem(_name, value) {
      try {
        const storage = getStorage();
        if (!storage) return;
        // The record as it stands goes into the conversion so that chats which stay open keep
        // their tab instances. An unreadable one counts as none here and is overwritten.
        const existing = readChatTabWindowSession(storage, ownWindowSessionId) ?? undefined;
        writeChatTabWindowSession(
          storage,
          toChatTabWindowSession(value, ownWindowSessionId, existing),
        );
      } catch (error) {
        console.error("Failed to persist chat tab window session", error);
      }
    },
    removeItem() {
      try {
        // The migration marker stays, so the old tabs don't come back after this.
        getStorage()?.removeItem(chatTabStorageKey(ownWindowSessionId));
      } catch (error) {
        console.error("Failed to remove chat tab window session", error);
      }
    },
  };
}

/** Takes over the tabs of the time when there was one window; once an installation. */
function migrateLegacySession(storage: Storage): LegacyChatTabSession | undefined {
  if (!mayMigrate || storage.getItem(legacyMigratedKey) !== null) return undefined;
  const legacy = readJson(storage, legacySessionKey);
  // No marker is set in this case, so a later load may try again.
  if (!isLegacyChatTabSession(legacy)) return undefined;
  // The record is written before the marker. In the other order, a failed write would leave the
  // marker alone in storage, and the old tabs would never be taken over.
  writeChatTabWindowSession(storage, toChatTabWindowSession(legacy, ownWindowSessionId));
  storage.setItem(legacyMigratedKey, ownWindowSessionId);
  return legacy;
}

export const chatTabSessionStorage = createChatTabSessionStorage(() => globalThis.localStorage);
