import { z } from "zod";

const chatIds = z.array(z.number());

const windowSessionSchema = z.object({
  version: z.literal(2),
  /** The id in the record's key. */
  windowSessionId: z.string(),
  /** Front first. */
  tabs: z.array(z.object({ tabInstanceId: z.string(), chatId: z.number() })),
  selectedTabInstanceId: z.string().nullable(),
  closedChatIds: chatIds,
  updatedAt: z.number(),
});

/** The chat tabs of one window, as they are stored. */
export type ChatTabWindowSession = z.infer<typeof windowSessionSchema>;

const legacySessionSchema = z.object({
  /** In tab order. */
  openChatIds: chatIds,
  selectedChatId: z.number().nullable(),
  closedChatIds: chatIds,
  updatedAt: z.number(),
});

/** What a window works with; also how the tabs were stored when there was only one window. */
export type LegacyChatTabSession = z.infer<typeof legacySessionSchema>;

export const emptyChatTabSession: LegacyChatTabSession = {
  openChatIds: [],
  selectedChatId: null,
  closedChatIds: [],
  updatedAt: 0,
};

export function isChatTabWindowSession(
  value: unknown,
  windowSessionId: string,
): value is ChatTabWindowSession {
  const session = windowSessionSchema.safeParse(value);
  return session.success && session.data.windowSessionId === windowSessionId;
}

export function isLegacyChatTabSession(value: unknown): value is LegacyChatTabSession {
  return legacySessionSchema.safeParse(value).success;
}

export function toLegacyChatTabView(session: ChatTabWindowSession): LegacyChatTabSession {
  const { tabs, selectedTabInstanceId, closedChatIds, updatedAt } = session;
  const selected = tabs.find(({ tabInstanceId }) => tabInstanceId === selectedTabInstanceId);
  return {
    openChatIds: tabs.map(({ chatId }) => chatId),
    selectedChatId: selected?.chatId ?? null,
    closedChatIds,
    updatedAt,
  };
}

/** Chats that have a tab in `existing` keep its instance. */
export function toChatTabWindowSession(
  view: LegacyChatTabSession,
  windowSessionId: string,
  existing?: ChatTabWindowSession,
): ChatTabWindowSession {
  const instances = new Map(existing?.tabs.map((tab) => [tab.chatId, tab.tabInstanceId]));
  const tabs = view.openChatIds.map((chatId) => ({
    tabInstanceId: instances.get(chatId) ?? crypto.randomUUID(),
    chatId,
  }));
  const selected = tabs.find(({ chatId }) => chatId === view.selectedChatId);
  return {
    version: 2,
    windowSessionId,
    tabs,
    selectedTabInstanceId: selected?.tabInstanceId ?? null,
    closedChatIds: view.closedChatIds,
    updatedAt: view.updatedAt,
  };
}
