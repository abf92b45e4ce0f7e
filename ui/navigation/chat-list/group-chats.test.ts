/*
 * Checks the borders between the age groups of `groupChats` against a fixed time, and that a
 * favourite leaves its group whatever its age.
 */
import { expect, test } from "vitest";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { groupChats } from "./group-chats.ts";

/**
 * Months count from zero, so this is 10 March 2026, 9:30 local time.
 */
const now = new Date(2026, 2, 10, 9, 30);

test.for([
  ["today at midnight", new Date(2026, 2, 10), "groupToday"],
  ["a minute before midnight", new Date(2026, 2, 9, 23, 59), "groupYesterday"],
  ["two days ago", new Date(2026, 2, 8, 23), "groupThisWeek"],
  ["six days ago", new Date(2026, 2, 4), "groupThisWeek"],
  ["seven days ago", new Date(2026, 2, 3, 23), "groupOlder"],
] as const)(
  "a chat from %s stands in its group, unless it is a favourite",
  ([, createdAt, label]) => {
    // The cast allows a partial chat: grouping reads just `createdAt` and `isFavorite`.
    const chat = { id: 1, createdAt, isFavorite: false } as ChatListItem;
    // Has the same date as the other chat, so the flag alone accounts for the different group.
    const favorite = { ...chat, id: 2, isFavorite: true };
    expect(groupChats([chat, favorite], now)).toEqual([
      { label: "favoriteChats", chats: [favorite] },
      { label, chats: [chat] },
    ]);
  },
);
