/*
 * Runs the agent's tools inside test turns and checks the text that they return. A turn started by
 * startTestTurn offers the tools that its app, chat mode and settings allow, and its call function
 * runs one of them by name. The web tools talk to a small local service defined here, the history
 * tools read messages that the tests insert into the database, and tools that wait for the user
 * get their answer through nextRequest. Several tests check what a tool must hold back: local
 * addresses, chats of other apps, or chats held with another provider.
 */
import { gzipSync } from "node:zlib";
import { describe, expect, test, vi } from "vitest";
import { agentContracts } from "#bridge/contracts/agent.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { db, mcpServers, messages } from "#host/core/database/index.ts";
import { type RunningApp, runningApps } from "#host/runner/servers/running-apps.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import type { LocalService } from "#testing/services/server.ts";
import type { AgentServices } from "../services.ts";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import { startTestTurn, type TestTurnOptions } from "../test-support/test-turn.ts";

/**
 * One hit as the search page has it. The escaped ampersand and the line break inside the link
 * check that the tool decodes and tidies what it lists, and the second link must not count as a
 * hit.
 */
const result = (index: number) =>
  `<h2><a rel="nofollow" class="result__a" href="//go/?to=${index}&amp;x=1">\n<b>Hit</b> ${index}</a></h2><a class="result__url" href="#">url</a>`;
/**
 * Functions, not values, because a stream can be read only once and each request needs a fresh
 * one. The two raw bytes are not valid UTF-8, so they come out right only if the tool follows the
 * charset that the page or feed declares.
 */
const pages: Record<string, () => string | ReadableStream> = {
  "/html/": () => Array.from({ length: 10 }, (_, index) => result(index)).join(""),
  "/page": () =>
    '<html><style>p {}</style><h1>Title</h1>\n\n<SCRIPT src=x>if (a < b) hide()</script><p>Text &amp; more <s class="old">then</s>',
  "/old": () => new Blob(['<meta charset="euc-kr">', Buffer.from("b0a1", "hex")]).stream(),
  "/feed": () =>
    new Blob(['<?xml version="1.0" encoding="euc-kr"?>', Buffer.from("b0a1", "hex")]).stream(),
  "/endless": () =>
    new ReadableStream({ pull: (stream) => stream.enqueue(Buffer.alloc(10_000, "x")) }),
};
const web: LocalService = {
  path: "/web",
  // Points the search tool at this service instead of a real search engine.
  env: (url) => ({ MORVINT_WEB_SEARCH_URL: url }),
  respond(_request, path) {
    // Leads away from the service's own address, to a port that no preview has been given.
    if (path === "/elsewhere") return Response.redirect("http://127.0.0.1:9/");
    // The location is relative on purpose: seen from /web/moved it means /web/page, so the tool
    // has to resolve it against the address that it asked for.
    if (path === "/moved")
      return new Response(null, { status: 302, headers: { location: "page" } });
    if (path === "/compressed")
      return new Response(gzipSync("Unpacked"), { headers: { "content-encoding": "gzip" } });
    // An unknown path answers 404 but still has a body, which web_fetch is expected to pass on.
    return new Response(pages[path]?.() ?? "Gone", { status: path in pages ? 200 : 404 });
  },
};

const server = serveForTests(web);
const host = startTestHost();

// toMatchObject checks only the parts named here: the empty properties object asks that there be
// one, whatever it holds. The list of required fields must be there too, even for a tool without
// input.
test("each tool has an object schema that every provider accepts", () => {
  const { tools } = startTestTurn(host, host.addApp());
  for (const { inputSchema } of Object.values(tools))
    expect(inputSchema.jsonSchema).toMatchObject({
      type: "object",
      properties: {},
      required: expect.any(Array),
    });
  // Some providers reject a request whose schemas use these.
  expect(
    JSON.stringify(Object.values(tools).map(({ inputSchema }) => inputSchema.jsonSchema)),
  ).not.toMatch(/\$ref|\$schema|anyOf|additionalProperties/);
});

// Each tool offered in an ordinary turn must be on the page, or the user could not set his consent
// for it. The page may list more. The two positions also pin down the order of the list.
test("the permissions page lists every tool, and allows those that only read", async () => {
  const tools = await host.window.request(agentContracts.getTools, undefined);
  const listed = tools.map(({ name }) => name);
  expect(Object.keys(startTestTurn(host, host.addApp()).tools)).toSatisfy((offered: string[]) =>
    offered.every((name) => listed.includes(name)),
  );
  expect([tools[0], tools[7]]).toMatchObject([
    { name: "read_file", consent: "always" },
    { name: "write_file", consent: "ask" },
  ]);
});

test("a turn lacks the tools that it could not use", () => {
  const namesOf = (options: TestTurnOptions) =>
    Object.keys(startTestTurn(host, host.addApp(), options).tools);
  // Collects the names that are there although they should not be, so a failure shows exactly
  // which ones.
  const lacks = (options: TestTurnOptions, ...names: string[]) =>
    expect(names.filter((name) => namesOf(options).includes(name))).toEqual([]);
  lacks({}, "list_mcp_servers");
  lacks({ settings: { selectedImageModel: undefined } }, "generate_image");
  lacks({ settings: { agentToolConsents: { grep: "never" } } }, "grep");
  lacks({ isChatProject: true }, "git_diff", "run_type_checks", "add_dependency");
  lacks({ isChatProject: true, chatMode: "plan" }, "write_plan", "exit_plan");
  // Guards against a chat project that loses too much: it still writes files.
  expect(namesOf({ isChatProject: true })).toContain("write_file");

  // A small context window drops these tools by default, but what the user has set up brings them
  // back: a chosen image model the one, an enabled MCP server the other.
  const small = { contextWindow: 32_768 };
  lacks(small, "spawn_subagent", "generate_image");
  const selectedImageModel = { provider: "openai", name: "painter" };
  expect(namesOf({ ...small, settings: { selectedImageModel } })).toContain("generate_image");
  db.insert(mcpServers).values({ name: "Docs", transport: "http", enabled: true }).run();
  expect(namesOf(small)).toEqual(expect.arrayContaining(["list_mcp_servers", "spawn_subagent"]));
  // The server is still enabled here, so it is the ask mode alone that takes these tools away.
  lacks({ chatMode: "ask" }, "list_mcp_servers", "spawn_subagent");
  // An enabled server left behind would change which tools later turns offer.
  db.delete(mcpServers).run();
});

describe("the web tools", () => {
  // With a preview address, the app counts as running there, which lets the web tools reach that
  // one local address. Only the proxy is filled in, hence the cast. Each call has an app of its
  // own, so no preview carries over to the next.
  function call(name: string, input: object, preview?: string) {
    const app = host.addApp();
    const proxy = { url: preview, originalUrl: "http://127.0.0.1:1" };
    if (preview) runningApps.set(app.id, { proxy } as RunningApp);
    return startTestTurn(host, app, { chatMode: "ask" }).call(name, input);
  }

  test("web_search lists the first eight results", async () => {
    // Drops the first and last line, which only frame the list. The page has ten hits counted from
    // 0, so the eighth and last one listed is "Hit 7".
    const lines = (await call("web_search", { query: "a & b" })).split("\n").slice(1, -1);
    expect([lines.length, lines[7]]).toEqual([8, "- Hit 7: //go/?to=7&x=1"]);
    // The ampersand has to be sent as %26; a bare one would end the q parameter after "a ".
    expect(server.requests.at(-1)).toMatchObject({
      path: "/web/html/?q=a%20%26%20b",
      headers: { "user-agent": expect.stringContaining("VelkrinStudio") },
    });
  });

  // A refusal comes with status 202, which counts as success in HTTP, so the tool cannot go by an
  // error status alone. Told that nothing was found, the model would draw the wrong conclusion.
  test("web_search tells a search that was refused from one that found nothing", async () => {
    const search = () => call("web_search", { query: "tea" });
    server.script(/html/, () => new Response("Are you human?", { status: 202 }));
    expect(await search()).toMatch(/^Error searching the web for "tea": .+refused/);
    server.script(/html/, () => new Response("No results."));
    expect(await search()).toBe('No search results found for "tea".');
  });

  // The first page covers several rules at once: style and script vanish, even with tags in
  // capitals and a "<" inside the script, white space shrinks to single spaces, and struck-out
  // text keeps its marks.
  test.each([
    ["web_crawl", "/page", "Title Text &amp; more ~~ then ~~"],
    ["web_crawl", "/old", "가"],
    ["web_crawl", "/feed", "가"],
    ["web_fetch", "/missing", "Gone"],
    ["web_fetch", "/compressed", "Unpacked"],
  ])("%s reads %s", async (name, path, text) => {
    const url = `${server.url}/web${path}`;
    // The expected text is wrapped by the same function that marks outside text, together with its
    // address, so a tool that returned the bare page would fail.
    expect(await call(name, { url }, server.url)).toBe(markOutsideText(text, url));
  });

  test("a page tells where redirects have led, for its links", async () => {
    // The address in the mark must be that of /web/page and not the one asked for, or relative
    // links on the page would be resolved from the wrong place.
    const moved = await call("web_crawl", { url: `${server.url}/web/moved` }, server.url);
    expect(moved).toBe(
      markOutsideText("Title Text &amp; more ~~ then ~~", `${server.url}/web/page`),
    );
  });

  // The page never ends, so the tool has to stop reading by itself. A part holds 99,700
  // characters: the first ends at 99,700 and the second, read from there, at 199,400. Each read is
  // a turn of its own, so the offset alone tells where to go on.
  test("a long page is read in parts", async () => {
    const read = (offset?: number) =>
      call("web_crawl", { url: `${server.url}/web/endless`, offset }, server.url);
    expect(await read()).toMatch(
      /\nx+\n\[Characters 0 to 99700 of \d+\. Read on with offset 99700/,
    );
    expect(await read(99_700)).toMatch(/Read on with offset 199400/);
  });

  test.each([
    ["this machine", () => server.url],
    ["this machine by another name", () => server.url.replace(/127\.0\.0\.1|localhost/, "0x7f.1")],
    ["this machine, without a protocol", () => server.url.replace(/^http:/, "")],
    ["this machine, with encryption", () => server.url.replace("http:", "https:")],
    ["a service of the cloud provider", () => "http://169.254.169.254/latest/meta-data"],
    ["a page that redirects to this machine", () => `${server.url}/web/elsewhere`, true],
  ])("%s is not reached", async (_title, url, isPreview = false) => {
    // In the other cases the app does have a preview, but at another port, so one allowed local
    // address does not open the rest. The redirect case starts at the allowed address and must be
    // stopped at the second one.
    const preview = isPreview ? server.url : "http://localhost:1";
    const reason = isPreview ? "has moved to http://127.0.0.1:9/" : "or in its network";
    expect(await call("web_fetch", { url: url() }, preview)).toContain(reason);
  });

  test("a local file is not fetched", async () => {
    expect(await call("web_fetch", { url: "file:///etc/passwd" })).toMatch(/^Error fetching file:/);
  });
});

test("the history tools see the chats of their own app only", async () => {
  const app = host.addApp();
  // Both chats mention teal, but the second belongs to another app and must show up nowhere below.
  const [earlier, foreign] = [
    host.addChat(app.id, { title: "Colors" }),
    host.addChat(host.addApp().id),
  ];
  db.insert(messages)
    .values([
      { chatId: earlier, role: "user", content: "Make it\n  TEAL please" },
      { chatId: earlier, role: "assistant", content: "Done" },
      { chatId: foreign, role: "user", content: "teal too" },
    ])
    .run();
  const { call, chatId, requestId } = startTestTurn(host, app);
  // The answer that this very turn is writing. It contains the word searched for, and carries the
  // turn's request id so that the tools can leave it out.
  const answer = { chatId, role: "assistant" as const, content: "I look for teal", requestId };
  db.insert(messages).values(answer).run();

  // The search matches regardless of case and puts the message on one line, while read_chat below
  // keeps its line breaks.
  expect(await call("search_chats", { query: "teal" })).toBe(
    `- Chat #${earlier} ("Colors") [1, user]: ...Make it TEAL please...`,
  );
  // A limit of 0 still shows one message, so the model always gets further, and the closing note
  // says where to go on.
  expect(await call("read_chat", { chat_id: earlier, limit: 0 })).toBe(
    `Chat #${earlier}: Colors\n[1, user] Make it\n  TEAL please\n\n(2 messages in all. Go on with from: 2.)`,
  );
  expect(await call("read_chat", { chat_id: foreign })).toBe(
    `No chat #${foreign} found in this project.`,
  );
  // Taken before the call, so that the second synchronize returns only what set_chat_summary has
  // published since.
  const { currentEpoch } = queryInvalidationBus.synchronize();
  await call("set_chat_summary", { summary: "Now" });
  expect(queryInvalidationBus.synchronize(currentEpoch).invalidations).toMatchObject([
    { scopes: [{ family: "chats" }] },
  ]);
  // The turn's own chat has its new title but counts as empty, as its only message is the answer
  // being written.
  expect((await call("explore_chat_history")).split("\n")).toEqual([
    `- Chat #${chatId} "Now": (empty)`,
    `- Chat #${earlier} "Colors": user: Make it TEAL please | assistant: Done`,
  ]);
});

test.each([
  ["search_chats", { query: "secret" }],
  ["read_chat", {}],
  ["explore_chat_history", {}],
])(
  "%s shows what was said to a model of the user's own to no other provider",
  async (tool, input) => {
    const app = host.addApp();
    const addChat = (provider: string) =>
      host.addChat(app.id, { modelSelection: { provider, name: "m", effortLevel: "medium" } });
    // own is declared further down; that works because read is first called after it has been set.
    const read = (provider: string) =>
      startTestTurn(host, app, { chatId: addChat(provider) }).call(tool, {
        chat_id: own,
        ...input,
      });
    const own = addChat("ollama");
    addChat("openrouter");
    db.insert(messages).values({ chatId: own, role: "user", content: "A secret" }).run();
    // The same provider may see the text, which proves that the tool does find it. The other one
    // is told that something was left out, so it does not take the history for complete.
    expect(await read("ollama")).toContain("A secret");
    const seen = await read("openrouter");
    expect(seen).toContain("Left out");
    expect(seen).not.toContain("A secret");
  },
);

test("a search finds what older chats said of a word that this one is full of", async () => {
  const app = host.addApp();
  const earlier = host.addChat(app.id, { createdAt: new Date(0) });
  const { call, chatId } = startTestTurn(host, app);
  // The numbers make the 20 messages differ. With the one from the older chat they give 21 lines,
  // few enough that no closing note is added.
  const ofThisChat = Array.from({ length: 20 }, (_, at) => `${at + 1} teal`);
  const say = (id: number, content: string) => ({ chatId: id, role: "user" as const, content });
  db.insert(messages)
    .values([...ofThisChat.map((text) => say(chatId, text)), say(earlier, "No teal, ever")])
    .run();
  const search = async () => (await call("search_chats", { query: "teal" })).split("\n");
  expect(await search()).toHaveLength(21);

  // Now over 300 matches of this chat compete with a single old one. The newest must come first,
  // and the old chat must still be among the first six lines rather than being pushed out.
  const noise = Array.from({ length: 300 }, () => say(chatId, "teal"));
  db.insert(messages)
    .values([...noise, say(chatId, "The last teal")])
    .run();
  const found = await search();
  expect(found.slice(0, 6).join()).toMatch(/The last teal.*No teal, ever/);
  // The last line is the note itself, so the number of messages shown is one less than the number
  // of lines.
  expect(found.at(-1)).toBe(`(More than these ${found.length - 1} messages match.)`);
});

test("a search finds what one of many old chats said, also by words that stand apart", async () => {
  const app = host.addApp();
  const oldest = host.addChat(app.id, { createdAt: new Date(0) });
  // Forty newer chats, so a search that looked only at the latest ones would miss the oldest.
  for (let count = 0; count < 40; count++) host.addChat(app.id);
  const content = "The owner of the hut wants his invoices by e-mail";
  db.insert(messages).values({ chatId: oldest, role: "user", content }).run();
  const { call } = startTestTurn(host, app);
  // First two words that stand side by side, then two that stand apart and in the other order. In
  // the last search only "invoices" occurs, which is not enough: every word has to be found.
  expect(await call("search_chats", { query: "hut wants" })).toContain(content);
  expect(await call("search_chats", { query: "invoices owner" })).toContain("his invoices by");
  expect(await call("search_chats", { query: "invoices guest" })).toMatch(/^No chat messages/);
});

test("the questionnaire reaches the user only when the window can show it", async () => {
  const turn = startTestTurn(host, host.addApp());
  // Sends the same empty options each time: a radio question is refused for it before the user
  // sees anything, while a text question needs none and goes through.
  const ask = (type: string) =>
    turn.call("planning_questionnaire", {
      questions: [{ id: "q", type, question: "Which?", options: [] }],
    });
  expect(await ask("radio")).toBe(
    "Error asking questionnaire: options are required for radio and checkbox questions",
  );
  // Answers come back keyed by the question's id, so two questions that share one could not be
  // told apart.
  const question = { id: "q", type: "text", question: "Which?" };
  expect(await turn.call("planning_questionnaire", { questions: [question, question] })).toBe(
    "Error asking questionnaire: each question needs an id of its own",
  );
  // Both run together because the tool's call settles only once the request is answered; awaiting
  // it first would wait forever. Answers of null mean that the user has skipped the questions.
  const [skipped] = await Promise.all([
    ask("text"),
    turn.nextRequest({ kind: "questionnaire", answers: null }),
  ]);
  expect(skipped).toBe("No response received from the user.");
  const reason = { wasSkipped: true };
  // A skipped questionnaire is reported as a failed call, but marked so that it can be told from
  // an error.
  expect(turn.onToolCallFailed).toHaveBeenLastCalledWith("planning_questionnaire", reason);
});

test("a model is told which of its options the user has not seen", async () => {
  const turn = startTestTurn(host, host.addApp());
  const options = ["Calm", "Playful", "Plain", "Dark"];
  const [answer] = await Promise.all([
    turn.call("planning_questionnaire", {
      questions: [{ id: "look", type: "radio", question: "Which look?", options }],
    }),
    turn.nextRequest({ kind: "questionnaire", answers: { look: "Calm" } }),
  ]);
  // Of the four options only the last is reported as not shown. Without that, the model could take
  // "Calm" for a choice made against "Dark" too.
  expect(JSON.parse(answer)).toEqual({ look: "Calm", optionsNotShown: ["Dark"] });
});

test("list_mcp_servers lists the enabled servers, also one that fails or is silent", async ({
  onTestFinished,
}) => {
  const rows = ["Docs", "Broken", "Silent", "Off"].map((name) => ({
    name,
    transport: "http" as const,
    enabled: name !== "Off",
  }));
  // The rows come back in the order of their insertion, so the first two are Docs and Broken.
  const [docs, broken] = db.insert(mcpServers).values(rows).returning().all();
  const tool = { inputSchema: {}, execute: async () => "" };
  const mcp: AgentServices["mcp"] = {
    async listTools(id) {
      if (id === docs?.id) return { search: tool, read: tool };
      if (id === broken?.id) throw new Error("refused");
      // Never settles, like a server that accepts the connection and says nothing; any id but the
      // first two ends here.
      return new Promise(() => {});
    },
  };
  const turn = startTestTurn(host, host.addApp(), { services: { mcp } });
  // Only these two timers are faked, so the clock and the other timers go on as usual. The real
  // ones are put back even if the test fails.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const listing = turn.call("list_mcp_servers");
  // Waits until the time limit for the silent server is set. Running the timers any earlier would
  // fire nothing, and the listing would hang.
  await expect.poll(() => vi.getTimerCount()).toBe(1);
  vi.runAllTimers();
  // The failing and the silent server each get a line with their reason and do not cost the others
  // theirs; the disabled one is missing.
  expect(await listing).toBe(
    [
      "Available MCP Servers:",
      '- "Docs": Tools: search, read',
      '- "Broken": Status: Offline (refused)',
      '- "Silent": Status: Offline (no answer yet; it may still be starting)',
    ].join("\n"),
  );
});
