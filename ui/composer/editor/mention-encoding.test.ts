/*
 * Checks the string side of mentions: typed names become encodings, stored encodings are split
 * into pieces for chips, and the end of a text yields the query being typed. Decoding is also run
 * backwards, since joining its pieces must give the stored text again.
 */
import { expect, test } from "vitest";
import {
  decodeMentions,
  encodeMentions,
  findMentionQuery,
  type MentionTarget,
} from "./mention-encoding.ts";

const targets: MentionTarget[] = [
  { type: "media", value: "logo v2.png" },
  { type: "app", value: "shop" },
  { type: "app", value: "shop-admin" },
  { type: "prompt", value: "Fix", id: 1 },
  { type: "prompt", value: "Fix bugs", id: 2 },
  { type: "prompt", value: "app", id: 7 },
  { type: "file", value: "src/App.tsx" },
];

test.each([
  ["@shop and @shop-admin", "@app:shop and @app:shop-admin"],
  ["like @shop.", "like @app:shop."],
  ["@shop... yes", "@app:shop... yes"],
  ["@shop.js @shop/cart @shops", "@shop.js @shop/cart @shops"],
  ["@Fix bugs, then @Fix", "@prompt:2, then @prompt:1"],
  ["@app:shop @app", "@app:shop @prompt:7"],
  ["mail me@Fix.com，再看@Fix", "mail me@Fix.com，再看@prompt:1"],
  ["```log\n@shop\n```\nin @shop", "```log\n@shop\n```\nin @app:shop"],
  ["@logo v2.png in @src/App.tsx", "@media:logo%20v2.png in @file:src/App.tsx"],
])("%s is encoded as %s", (typed, encoded) => {
  expect(encodeMentions(typed, targets)).toBe(encoded);
});

test.each([
  ["see @app:shop.", "see [@shop]."],
  ["@app:Night Bus (2) now", "[@Night Bus (2)] now"],
  ["@prompt:2 @prompt:99", "[@Fix bugs] [@prompt:99]"],
  ["```log\n@app:Night\n```", "```log\n@app:Night\n```"],
  ["@media:logo%20v2.png @media:%E0%A4", "[@logo v2.png] [@%E0%A4]"],
  ["@file:src/App.tsx me@home", "[@src/App.tsx] me@home"],
  ["把@file:src/App.test.tsx里的标题改成红色", "把[@src/App.test.tsx]里的标题改成红色"],
  ["(@media:new%20(1).png, @file:Dockerfile)", "([@new (1).png], [@Dockerfile)]"],
])("%s is shown as %s", (encoded, shown) => {
  // "Night" comes first, yet the longer name must match. Prompt 99 has no title and shows its
  // number.
  const names = { promptTitles: new Map([[2, "Fix bugs"]]), appNames: ["Night", "Night Bus (2)"] };
  const pieces = decodeMentions(encoded, names);
  expect(pieces.map(({ text, encoding }) => (encoding ? `[${text}]` : text)).join("")).toBe(shown);
  expect(pieces.map(({ text, encoding }) => encoding ?? text).join("")).toBe(encoded);
});

// "@" may follow a Chinese character but no Latin letter; "/" needs a blank, a parenthesis or the
// start before it.
test.each([
  ["see @sh", { trigger: "@", text: "sh" }],
  ["(/fix", { trigger: "/", text: "fix" }],
  ["把@App", { trigger: "@", text: "App" }],
  ["「@商", { trigger: "@", text: "商" }],
  ["hans@web", null],
  ["josé@web", null],
  ["和/或", null],
  ["src/App", null],
])("%j asks for %j", (text, query) => expect(findMentionQuery(text)).toEqual(query));
