/*
 * Checks the chat search through its contract, on a database that starts empty for each test. The
 * cases store chats of a chosen age with addChat and compare the pairs of title and matched
 * message that search returns.
 */
import { expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { apps, chats, db, messages } from "#host/core/database/index.ts";
import { startChatTestHost } from "./test-support/test-host.ts";

const { window } = startChatTestHost();

/**
 * The day is one of January 2025, so a higher number makes a newer chat, whatever the order of
 * insertion.
 */
function addChat(appId: number, title: string, day: number, ...contents: string[]): void {
  const createdAt = new Date(Date.UTC(2025, 0, day));
  const chat = db.insert(chats).values({ appId, title, createdAt }).returning().get();
  for (const content of contents) {
    db.insert(messages).values({ chatId: chat.id, role: "user", content }).run();
  }
}

async function search(query: string) {
  // App 1 is the first one that a test inserts into its empty database.
  const hits = await window.request(chatContracts.searchChats, { appId: 1, query });
  return hits.map(({ title, matchedMessageContent }) => [title, matchedMessageContent]);
}

test("finds titles and messages of one app, one hit a chat, newest first", async () => {
  db.insert(apps)
    .values(["Shop", "Blog"].map((name) => ({ name, path: name })))
    .run();
  addChat(1, "The cart", 1, "make the CART blue", "and the header");
  addChat(1, "Carton", 3, "boxes");
  // The newer message of the chat "Header" has the word in this reminder alone, so the older
  // message must be the hit.
  const forModel = "\n\n<system-reminder>\nA card: cart\n</system-reminder>";
  addChat(1, "Header", 2, `above the cart${forModel}`, `and${forModel}`);
  addChat(2, "Cart of another app", 4, "cart");
  // "Carton" matches by its title alone, hence null. "The cart" matches by both and comes once,
  // with its message.
  expect(await search("cart")).toEqual([
    ["Carton", null],
    ["Header", `above the cart${forModel}`],
    ["The cart", "make the CART blue"],
  ]);
  // While the next word is on its way.
  expect(await search("carton ")).toEqual([["Carton", null]]);
  expect(await search("nothing like it")).toEqual([]);
  // In a LIKE pattern the underscore would stand for any character and find "The cart"; here it
  // must be taken literally.
  expect(await search("the_cart")).toEqual([]);
});

test("finds words of other languages in upper and lower case, with and without accents", async () => {
  db.insert(apps).values({ name: "News", path: "news" }).run();
  addChat(1, "IŞIK HOLDİNG: İhale", 1, "Größe ÄNDERN");
  for (const query of ["ışık holding", "ihale", "İHALE", "isik"])
    expect(await search(query), query).toEqual([["IŞIK HOLDİNG: İhale", null]]);
  // Case and accents are levelled, but ß is not spelled out as ss.
  expect(await search("grösse")).toEqual([]);
  expect(await search("GRÖßE ändern")).toEqual([["IŞIK HOLDİNG: İhale", "Größe ÄNDERN"]]);
  addChat(1, "Estudio", 2);
  addChat(1, "館内　Ｗｉ－Ｆｉ（無料）", 3);
  // The last two queries mix full-width and ordinary signs, which must count as equal.
  for (const query of ["große andern", "estúdio", "館内 wi-fi(", "ＷＩ－ＦＩ"])
    expect(await search(query), query).toHaveLength(1);
});

test("gives the ten newest chats by their titles, and ten by what was said, however often", async () => {
  db.insert(apps).values({ name: "Shop", path: "shop" }).run();
  for (let day = 1; day <= 12; day++) addChat(1, `Cart ${day}`, day);
  // Two matching messages in each chat must still use up one of the ten places: days 24 to 15 come
  // from messages, days 12 to 3 from titles.
  for (let day = 13; day <= 24; day++) addChat(1, `Chat ${day}`, day, "the cart", "my cart");
  const titles = (await search("cart")).map(([title]) => title);
  expect(titles).toHaveLength(20);
  expect([titles[0], titles[9], titles[10], titles[19]]).toEqual([
    "Chat 24",
    "Chat 15",
    "Cart 12",
    "Cart 3",
  ]);
});
