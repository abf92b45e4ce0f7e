import type { ChatListItem } from "#bridge/contracts/chat.ts";

/** The keys of their texts, in the order in which the groups are shown. */
const labels = [
  "favoriteChats",
  "groupToday",
  "groupYesterday",
  "groupThisWeek",
  "groupOlder",
] as const;

export interface ChatGroup {
  label: (typeof labels)[number];
  chats: ChatListItem[];
}

/** Sorts chats by age, in days of the calendar, with the favourites in front. */
export function groupChats(chats: readonly ChatListItem[], now: Date): ChatGroup[] {
  const daysAgo = (days: number) =>
    new Date(now.getFullYear(), now.getMonth(), now.getDate() - days);
  const ages = [
    { label: "groupToday", since: daysAgo(0) },
    { label: "groupYesterday", since: daysAgo(1) },
    { label: "groupThisWeek", since: daysAgo(6) },
  ] as const;
  const byLabel = Map.groupBy(chats, ({ isFavorite, createdAt }) =>
    isFavorite
      ? "favoriteChats"
      : (ages.find(({ since }) => createdAt >= since)?.label ?? "groupOlder"),
  );
  return labels.flatMap((label) => {
    const members = byLabel.get(label);
    return members ? [{ label, chats: members }] : [];
  });
}
