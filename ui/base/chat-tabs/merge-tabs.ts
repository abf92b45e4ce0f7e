import type { LegacyChatTabSession } from "./session-record.ts";

export const mostChatTabs = 100;

/** The tabs that a window has opened since it loaded, while the list of chats was on its way. */
export interface OpenedTabs {
  order: readonly number[];
  openIds: ReadonlySet<number>;
  closedIds: ReadonlySet<number>;
  selectedChatId: number | null;
}

/** Puts the opened tabs behind the stored ones; where there are too many, stored ones give way. */
export function mergeChatTabs(
  stored: LegacyChatTabSession,
  opened: OpenedTabs,
  existingIds: ReadonlySet<number>,
): LegacyChatTabSession {
  const selected =
    opened.selectedChatId !== null && existingIds.has(opened.selectedChatId)
      ? opened.selectedChatId
      : null;
  const candidates = [...opened.order, ...opened.openIds];
  if (selected !== null) candidates.push(selected);
  const inMemory = orderedUniqueMembers(candidates, existingIds);
  if (selected !== null && !inMemory.includes(selected)) inMemory.splice(-1, 1, selected);

  const openChatIds = orderedUniqueMembers(
    [...stored.openChatIds, ...inMemory],
    existingIds,
    Number.POSITIVE_INFINITY,
  );
  while (openChatIds.length > mostChatTabs)
    openChatIds.splice(
      openChatIds.findLastIndex((chatId) => !inMemory.includes(chatId)),
      1,
    );

  const openIds = new Set(openChatIds);
  const closedChatIds = orderedUniqueMembers(
    [...stored.closedChatIds, ...opened.closedIds].filter((chatId) => !openIds.has(chatId)),
    existingIds,
  );
  const storedSelection =
    stored.selectedChatId !== null && openIds.has(stored.selectedChatId)
      ? stored.selectedChatId
      : null;
  return { ...stored, openChatIds, selectedChatId: selected ?? storedSelection, closedChatIds };
}

/** The first occurrences of the members, in order. */
function orderedUniqueMembers(
  ids: Iterable<number>,
  members: ReadonlySet<number>,
  limit = mostChatTabs,
): number[] {
  return [...new Set(ids)].filter((id) => members.has(id)).slice(0, limit);
}
