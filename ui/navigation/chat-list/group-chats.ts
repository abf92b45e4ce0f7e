import { differenceInCalendarDays } from "date-fns";
import type { ChatListItem } from "#bridge/contracts/chat.ts";

/** In the order in which they are shown; each chat stands in the first group that takes it. */
const groups = [
  { label: "favoriteChats", takes: ({ isFavorite }: ChatListItem) => isFavorite },
  { label: "groupToday", takes: (_chat: ChatListItem, age: number) => age === 0 },
  { label: "groupYesterday", takes: (_chat: ChatListItem, age: number) => age === 1 },
  { label: "groupThisWeek", takes: (_chat: ChatListItem, age: number) => age < 7 },
  { label: "groupOlder", takes: () => true },
] as const;

export interface ChatGroup {
  /** The key of its text. */
  label: (typeof groups)[number]["label"];
  chats: ChatListItem[];
}

/** Sorts chats by age, in days of the calendar, with the favourites in front. */
export function groupChats(chats: readonly ChatListItem[], now: Date): ChatGroup[] {
  const groupOf = (chat: ChatListItem) => {
    const age = differenceInCalendarDays(now, chat.createdAt);
    return groups.find(({ takes }) => takes(chat, age));
  };
  const byGroup = Map.groupBy(chats, groupOf);
  return groups.flatMap((group) => {
    const members = byGroup.get(group);
    return members ? [{ label: group.label, chats: members }] : [];
  });
}
