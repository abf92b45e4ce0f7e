/*
 * Checks, against a new in-memory database for each test, that the view of an app leaves out its
 * cookie secret, and that asking twice for the default chat project yields the same one.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { apps, closeDatabase, db, initializeDatabase } from "#host/core/database/index.ts";
import { loadApp, toAppView } from "./app-records.ts";
import { ensureDefaultChatProject } from "./default-chat-project.ts";

beforeEach(() => void initializeDatabase(":memory:"));
afterEach(closeDatabase);

test("windows never see an app's secrets", () => {
  const { id } = db
    .insert(apps)
    .values({ name: "Shop", path: "shop", neonProductionAuthCookieSecret: "s3cret" })
    .returning()
    .get();
  const view = toAppView(loadApp(id));
  expect(view).toMatchObject({ id, name: "Shop", path: "shop", type: "app", isFavorite: false });
  // Searching the whole JSON text would also find the secret under another key or nested deeper.
  expect(JSON.stringify(view)).not.toContain("s3cret");
});

test("there is one default project for chats", () => {
  const project = ensureDefaultChatProject();
  expect(project).toMatchObject({
    name: "Chats",
    type: "chat",
    path: "",
    directory: expect.stringMatching(/default-workspace$/),
  });
  expect(ensureDefaultChatProject()).toEqual(project);
});
