/*
 * Checks without any rendering how apps are spread over the places of the sidebar and what a
 * search then finds among them. Both tests share one list, in which each app stands for a case of
 * its own.
 */
import { expect, test } from "vitest";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import type { AppListItem } from "#bridge/contracts/app.ts";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { searchProjects, sortProjects } from "./sort-projects.ts";

/**
 * Fills in only the fields that sorting and searching read; the cast hides that the others are
 * absent.
 */
const app = (name: string, fields: Partial<AppListItem> = {}) =>
  ({ name, type: "app", collectionId: null, isFavorite: false, ...fields }) as AppListItem;

const apps = [
  app("Tides", { isFavorite: true, collectionId: 1 }),
  app("Night Bus", { collectionId: 1 }),
  app("Seeds", { collectionId: 9 }),
  app("Tide research", { type: "chat", collectionId: 1 }),
  app("Chats", { type: "chat", isDefaultChatProject: true }),
];
const names = (list: readonly AppListItem[] = []) => list.map(({ name }) => name);

test("every project has its places, also one whose collection is gone", () => {
  // Collection 2 has no members and so gets no entry in the map. Seeds names collection 9, which
  // is not passed, and therefore counts as unfiled. Tides is in two places, as favourite and as
  // member.
  const sorted = sortProjects(apps, [{ id: 1 }, { id: 2 }] as AppCollection[]);
  expect({
    ...sorted,
    codeApps: names(sorted.codeApps),
    favorites: names(sorted.favorites),
    unfiled: names(sorted.unfiled),
    chatProjects: names(sorted.chatProjects),
    byCollection: [...sorted.byCollection].map(([id, members]) => [id, names(members)]),
  }).toEqual({
    codeApps: ["Tides", "Night Bus", "Seeds"],
    favorites: ["Tides"],
    unfiled: ["Seeds"],
    chatProjects: ["Tide research"],
    byCollection: [[1, ["Tides", "Night Bus", "Tide research"]]],
    defaultChatProject: apps[4],
  });
});

test("a search looks at names and titles", () => {
  const chats = [{ title: "High TIDE" }, { title: null }] as ChatListItem[];
  const found = searchProjects(sortProjects(apps, []), chats, " tide ");
  expect([names(found.codeApps), names(found.chatProjects), found.chats]).toEqual([
    ["Tides"],
    ["Tide research"],
    [chats[0]],
  ]);
});
