import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import type { AppListItem } from "#bridge/contracts/app.ts";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { matchesName } from "../dialogs/matches-name.ts";

export interface SortedProjects {
  codeApps: readonly AppListItem[];
  favorites: readonly AppListItem[];
  /** The apps of each collection that has any, by its id; of chat projects too. */
  byCollection: ReadonlyMap<number, readonly AppListItem[]>;
  /** Neither favourites nor in any collection. */
  unfiled: readonly AppListItem[];
  chatProjects: readonly AppListItem[];
  /** Holds the chats that belong to no project of the user. */
  defaultChatProject: AppListItem | undefined;
}

/** Sorts all apps into the places where the sidebar lists them, in the order given. */
export function sortProjects(
  apps: readonly AppListItem[],
  collections: readonly AppCollection[],
): SortedProjects {
  const own = apps.filter(({ isDefaultChatProject }) => !isDefaultChatProject);
  const codeApps = own.filter(({ type }) => type !== "chat");
  const collectionIds = new Set(collections.map(({ id }) => id));
  const collectionOf = ({ collectionId }: AppListItem) =>
    collectionId !== null && collectionIds.has(collectionId) ? collectionId : null;
  const byCollection = new Map<number, readonly AppListItem[]>();
  for (const [id, members] of Map.groupBy(apps, collectionOf))
    if (id !== null) byCollection.set(id, members);
  return {
    codeApps,
    favorites: codeApps.filter(({ isFavorite }) => isFavorite),
    byCollection,
    unfiled: codeApps.filter((app) => !app.isFavorite && collectionOf(app) === null),
    chatProjects: own.filter(({ type }) => type === "chat"),
    defaultChatProject: apps.find(({ isDefaultChatProject }) => isDefaultChatProject),
  };
}

export interface FoundProjects {
  codeApps: readonly AppListItem[];
  chatProjects: readonly AppListItem[];
  chats: readonly ChatListItem[];
}

/** What of it has a search text in its name. A chat without a title is not found. */
export function searchProjects(
  { codeApps, chatProjects }: SortedProjects,
  chats: readonly ChatListItem[],
  search: string,
): FoundProjects {
  const matches = matchesName(search);
  return {
    codeApps: codeApps.filter(matches),
    chatProjects: chatProjects.filter(matches),
    chats: chats.filter(({ title }) => matches({ name: title ?? "" })),
  };
}
