/*
 * Stands in for the host in tests of screens, with apps, chats, collections and settings held in
 * memory. Tests seed it through the add methods, and the registered answers read and change the
 * same fields, so a request sees what was seeded and a test can inspect what a request did.
 * Membership in a collection is stored on the app alone and worked out when collections are
 * listed. Changes mostly replace records instead of altering them, so a record fetched earlier may
 * be out of date.
 */
import { type AppCollection, appCollectionContracts } from "#bridge/contracts/app-collection.ts";
import { appContracts, type AppListItem } from "#bridge/contracts/app.ts";
import { chatContracts, type ChatListItem } from "#bridge/contracts/chat.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { defaultUserSettings, type UserSettings } from "#bridge/shared/settings-record.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";

type AppSeed = Partial<AppListItem> & Pick<AppListItem, "name">;
type ChatSeed = Partial<ChatListItem>;

/** The apps, chats and collections of a user, kept as the host keeps them, for tests of screens. */
export class TestLibrary extends TestHost {
  apps: AppListItem[] = [];
  chats: ChatListItem[] = [];
  /**
   * The `appIds` in these records stay empty; `#membersOf` gives the real members.
   */
  collections: AppCollection[] = [];
  settings: UserSettings = defaultUserSettings("");
  /**
   * One counter for apps, chats and collections, so the first generated id is 101 and no two kinds
   * share one. A reset doesn't turn it back.
   */
  #lastId = 100;

  /**
   * The fields and private methods of this class exist only after `super()` has returned, so the
   * answers can't be registered any earlier.
   */
  constructor() {
    super();
    this.reset();
  }

  /** An empty library that answers every request again. */
  reset(): void {
    this.apps = [];
    this.chats = [];
    this.collections = [];
    this.settings = defaultUserSettings("");
    // Empties the array in place, so whoever holds it sees it empty too.
    this.requests.length = 0;
    // Registering again drops answers that a test put in place of these.
    this.#answerForSettings();
    this.#answerForApps();
    this.#answerForChats();
    this.#answerForCollections();
  }

  addApp(seed: AppSeed): AppListItem {
    // The seed is spread last and wins over the generated id and the path, which otherwise equals
    // the name.
    const app = { ...blankApp, id: ++this.#lastId, path: seed.name, ...seed };
    this.apps.push(app);
    return app;
  }

  addChat(seed: ChatSeed = {}): ChatListItem {
    const chat = { ...blankChat, id: ++this.#lastId, createdAt: new Date(), ...seed };
    this.chats.push(chat);
    return chat;
  }

  addCollection(name: string, ...apps: AppListItem[]): AppCollection {
    // Checked before anything is stored, so a refused name leaves the library as it was.
    if (this.collections.some((other) => other.name === name))
      throw new VelkrinStudioError(
        "A collection with that name already exists",
        ErrorKind.Conflict,
      );
    const now = new Date();
    const collection = { id: ++this.#lastId, name, appIds: [], createdAt: now, updatedAt: now };
    this.collections.push(collection);
    // Puts new objects in `apps`; the ones the caller passed in keep their old `collectionId`.
    this.#assign(
      collection.id,
      apps.map(({ id }) => id),
    );
    return collection;
  }

  #answerForSettings(): void {
    this.answer(settingsContracts.getUserSettings, () => this.settings);
    this.answer(settingsContracts.setUserSettings, (changes) => {
      // Merges the top level only: a nested object in the changes replaces the stored one whole.
      this.settings = { ...this.settings, ...changes };
      return this.settings;
    });
    this.answer(miscContracts.getEnvVars, () => ({}));
  }

  #answerForApps(): void {
    this.answer(appContracts.listApps, () => ({ apps: this.apps }));
    // An empty query is contained in every name and so returns all apps.
    this.answer(appContracts.searchApps, (query) =>
      this.apps
        .filter(({ name }) => name.toLowerCase().includes(query.toLowerCase()))
        .map((app) => ({ ...app, matchedChatTitle: null, matchedChatMessage: null })),
    );
  }

  #answerForChats(): void {
    this.answer(proposalContracts.describeSql, () => ({
      changesSchema: true,
      deletesData: true,
      lastingAt: { service: "Neon" as const, database: "br-1", isProduction: true },
    }));
    // Without an app id the chats of all apps are returned, newest first. Chats created in the
    // same millisecond keep the order in which they were added.
    this.answer(chatContracts.getChats, (appId) =>
      this.chats
        .filter((chat) => appId === undefined || chat.appId === appId)
        .toSorted((a, b) => Number(b.createdAt) - Number(a.createdAt)),
    );
    this.answer(chatContracts.createChat, (input) => {
      const appId = typeof input === "number" ? input : input.appId;
      return this.addChat({ appId, title: null }).id;
    });
    // `chatId` is split off so that it isn't written into the chat as a field. An unknown id
    // changes nothing.
    this.answer(chatContracts.updateChat, ({ chatId, ...changes }) => {
      this.chats = this.chats.map((chat) => (chat.id === chatId ? { ...chat, ...changes } : chat));
    });
    this.answer(chatContracts.setChatFavorite, ({ chatId, isFavorite }) => {
      this.chats = this.chats.map((chat) => (chat.id === chatId ? { ...chat, isFavorite } : chat));
      return { isFavorite };
    });
    this.answer(chatContracts.deleteChat, (chatId) => {
      this.chats = this.chats.filter(({ id }) => id !== chatId);
    });
    this.answer(chatContracts.clearAppChats, (appId) => {
      const kept = this.chats.filter((chat) => chat.appId !== appId);
      // With five chats, three of them of this app, two are kept and the count is 3.
      const deletedCount = this.chats.length - kept.length;
      this.chats = kept;
      return { deletedCount };
    });
  }

  #answerForCollections(): void {
    this.answer(appCollectionContracts.list, () =>
      this.collections
        .map((collection) => ({ ...collection, appIds: this.#membersOf(collection.id) }))
        .toSorted((a, b) => (a.name < b.name ? -1 : 1)),
    );
    this.answer(appCollectionContracts.create, ({ name, appIds = [] }) => {
      // Throws on a taken name, before any app has been moved.
      const collection = this.addCollection(name);
      this.#assign(collection.id, appIds);
      return { ...collection, appIds };
    });
    this.answer(appCollectionContracts.update, ({ id, name, appIds }) => {
      this.collections = this.collections.map((each) =>
        each.id === id ? { ...each, name } : each,
      );
      // Without a list this is just a renaming. An empty list goes on and leaves the collection
      // with no apps.
      if (!appIds) return;
      // Frees the old members first, or those missing from the new list would stay. With members
      // 101 and 102 and a new list of 102 and 103, 101 ends up in no collection.
      this.#assign(null, this.#membersOf(id));
      this.#assign(id, appIds);
    });
    this.answer(appCollectionContracts.delete, (id) => {
      // Otherwise these apps would point to a collection that is gone.
      this.#assign(null, this.#membersOf(id));
      this.collections = this.collections.filter((collection) => collection.id !== id);
    });
    this.answer(appCollectionContracts.assignApps, ({ collectionId, appIds }) =>
      this.#assign(collectionId, appIds),
    );
  }

  #membersOf(collectionId: number): number[] {
    return this.apps.filter((app) => app.collectionId === collectionId).map(({ id }) => id);
  }

  #assign(collectionId: number | null, appIds: readonly number[]): void {
    // An app has a single `collectionId`, so assigning it also takes it out of its former
    // collection. Ids that match no app are ignored.
    this.apps = this.apps.map((app) => (appIds.includes(app.id) ? { ...app, collectionId } : app));
  }
}

/**
 * Generated ids start above 100, so a chat seeded without `appId` belongs to no app unless a test
 * gives one the id 1.
 */
const blankChat: Omit<ChatListItem, "id" | "createdAt"> = {
  appId: 1,
  title: "Chat",
  chatMode: null,
  isFavorite: false,
  totalTokens: 0,
};

/**
 * The two dates are made once, when the module loads, so apps seeded without dates share them.
 */
const blankApp: Omit<AppListItem, "id" | "name" | "path"> = {
  type: "app",
  createdAt: new Date(),
  updatedAt: new Date(),
  githubOrg: null,
  githubRepo: null,
  githubBranch: null,
  supabaseProjectId: null,
  supabaseParentProjectId: null,
  supabaseOrganizationSlug: null,
  neonProjectId: null,
  neonDevelopmentBranchId: null,
  neonPreviewBranchId: null,
  neonActiveBranchId: null,
  selectedDatabaseBranchType: null,
  vercelProjectId: null,
  vercelProjectName: null,
  vercelDeploymentUrl: null,
  vercelTeamId: null,
  installCommand: null,
  startCommand: null,
  previewUrl: null,
  isFavorite: false,
  testingEnabled: false,
  collectionId: null,
};
