/*
 * Tests the search for apps by name, chat title and message, with texts that hold the wildcards of
 * SQL.
 */
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { apps, chats, db, messages } from "#host/core/database/index.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();

test("an app is found once, by the closest that was said in it", async () => {
  // Far apart, as after years: a search reads them in parts.
  let id = 0;
  // Message ids rise by 200 while the search reads 300 at a time, so Shop's ids 400, 600 and 800
  // fall into two parts.
  const add = (name: string, day: number, title: string, contents: string[]) => {
    const createdAt = new Date(2026, 0, day);
    const app = db.insert(apps).values({ name, path: name, createdAt }).returning().get();
    const chat = db.insert(chats).values({ appId: app.id, title }).returning().get();
    for (const content of contents)
      db.insert(messages)
        .values({ id: (id += 200), chatId: chat.id, role: "user", content })
        .run();
  };
  add("Sale 50%", 1, "Prices", ["nothing"]);
  add("Shop", 2, "Cheaper by 50%", [
    "Take 50% off",
    "or 50% more",
    "Hi\n\n<system-reminder>\nA card: 50%\n</system-reminder>",
  ]);
  add("Blog", 3, "A 50% title", ["500 posts"]);
  add("Other", 4, "50 percent", ["5_0%"]);
  const search = async (text: string) => {
    const hits = await host.window.request(appContracts.searchApps, text);
    return hits.map((hit) => [hit.name, hit.matchedChatTitle, hit.matchedChatMessage]);
  };
  // Newest apps come first. "500 posts" and "50 percent" would match if the percent sign were a
  // wildcard, and Shop's last message has the text only within a system reminder, which doesn't
  // count.
  expect(await search("50%")).toEqual([
    ["Blog", "A 50% title", null],
    ["Shop", "Cheaper by 50%", "or 50% more"],
    ["Sale 50%", null, null],
  ]);
  // Names match whatever the case of their letters.
  expect(await search("SHOP")).toEqual([["Shop", null, null]]);
});
