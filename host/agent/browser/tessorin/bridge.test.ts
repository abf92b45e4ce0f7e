/*
 * Tests the bridge as a whole: a tool call goes from the MCP client over HTTP to the bridge, on
 * through a socket to a test extension, and back. The tests share the two ports, the server record
 * in the database and the extension's time limits. So each begins with the bridge on and a new
 * extension connected, and ends with the limits restored and the bridge off.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, request as sendRequest } from "node:http";
import { text } from "node:stream/consumers";
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import { browserEvents } from "#bridge/contracts/browser.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { db, mcpServers } from "#host/core/database/index.ts";
import { decryptSecretRecord } from "#host/core/secret-records.ts";
import { startTestHost } from "#testing/host.ts";
import { freePort } from "#testing/ports.ts";
import { mcpClientManager } from "../../mcp/client-manager.ts";
import { listRecipesForDomain, recipeFingerprint } from "../recipes/store.ts";
import { TestExtension } from "../test-support/test-extension.ts";
import { extensionTimes } from "./extension-link.ts";

const host = startTestHost();
const ports = { mcp: 0, extension: 0 };
/**
 * A copy, because tests change extensionTimes in place and a mere reference would change with it.
 */
const defaultTimes = { ...extensionTimes };
let extension: TestExtension;

const status = () => host.window.request(settingsContracts.getTessorinBridgeStatus, undefined);
const rows = () => db.select().from(mcpServers).all();
const setBridge = (enableBrowserTessorinBridge: boolean) =>
  host.window.request(settingsContracts.setUserSettings, { enableBrowserTessorinBridge });

/** As a sub-agent calls it. Returns the result, or the text of the failure. */
async function call(name: string, args: object = {}): Promise<unknown> {
  const tools = await mcpClientManager.listTools(rows()[0]?.id ?? 0);
  const { isError, content } = (await tools[name]!.execute(args, {})) as {
    isError?: boolean;
    content: [{ text: string }];
  };
  // A failed call comes back as an ordinary result with isError set. Its text is a plain message,
  // which JSON.parse would reject.
  return isError ? content[0].text : JSON.parse(content[0].text);
}

beforeAll(async () => {
  // The ports must be in the environment before beforeEach first turns the bridge on.
  Object.assign(ports, { mcp: await freePort(), extension: await freePort() });
  process.env.MORVINT_TESSORIN_MCP_PORT = String(ports.mcp);
  process.env.MORVINT_TESSORIN_EXTENSION_PORT = String(ports.extension);
});
beforeEach(async () => {
  await setBridge(true);
  // The bridge has to listen before the extension can connect, so this comes after the setting.
  extension = await TestExtension.connect(ports.extension);
});
afterEach(async () => {
  Object.assign(extensionTimes, defaultTimes);
  await setBridge(false);
});

test("the setting stops and starts the bridge, its record and its client", async () => {
  expect(await status()).toEqual({ running: true, extensionConnected: true, lastError: null });
  expect(await call("read_page")).toEqual({ url: "https://shop.test/" });

  // Listens before the bridge stops, or the close could pass unseen. The event brings a code and a
  // reason, which become texts below.
  const closed = once(extension.socket, "close");
  await setBridge(false);
  expect((await closed).map(String)).toEqual(["1000", "bridge stopped"]);
  expect(await status()).toMatchObject({ running: false, extensionConnected: false });
  // The record stays when the bridge stops, and is only disabled.
  expect(rows()).toMatchObject([{ name: "Tessorin", enabled: false }]);

  // As a run with another port has left it.
  db.update(mcpServers).set({ url: "http://127.0.0.1:1/mcp" }).run();
  // The three changes overlap, and the last one must win. The record must also get the present
  // port in place of the old address.
  await Promise.all([setBridge(true), setBridge(false), setBridge(true)]);
  expect(rows()).toMatchObject([{ enabled: true, url: `http://127.0.0.1:${ports.mcp}/mcp` }]);
  expect(await call("find_recipe")).toEqual({ found: false, error: "domain is required" });
});

test("a port that is taken leaves everything stopped, and says why", async () => {
  // Turned off first, so that the other server can take the extension's port.
  await setBridge(false);
  // As the last run has left it. Its port may be that of another program by now.
  db.update(mcpServers).set({ enabled: true }).run();
  const other = createServer().listen(ports.extension, "127.0.0.1");
  onTestFinished(() => void other.close());
  await once(other, "listening");
  await setBridge(true);
  expect(await status()).toMatchObject({
    running: false,
    lastError: expect.stringContaining("EADDRINUSE"),
  });
  // A record left enabled would send the client to a port where the bridge does not listen.
  expect(rows()).toMatchObject([{ enabled: false }]);
  // The MCP port was free, so a bridge that had started only halfway would answer here.
  await expect(fetch(`http://127.0.0.1:${ports.mcp}/mcp`)).rejects.toThrow("fetch failed");
});

/**
 * A valid body, so that the rows which use it are refused for their path or headers.
 */
const initialize = JSON.stringify({
  jsonrpc: "2.0",
  id: 1,
  method: "initialize",
  params: {
    protocolVersion: "2025-06-18",
    capabilities: {},
    clientInfo: { name: "t", version: "1" },
  },
});

// Each row spoils one thing in the request. An empty message is contained in any answer, so there
// only the status counts.
test.each([
  ["a query", "/mcp?a", {}, initialize, 404, ""],
  ["broken JSON", "/mcp", {}, "{", 400, "Parse error: invalid JSON body"],
  ["no session", "/mcp", {}, "{}", 400, "No valid session ID provided"],
  ["a page's origin", "/mcp", { origin: "https://evil.test" }, initialize, 403, "Forbidden"],
  ["another user's token", "/mcp", { authorization: "Bearer x" }, initialize, 401, "Unauthorized"],
  ["a rebound name", "/mcp", { host: "evil.test" }, initialize, 403, "Forbidden"],
  ["a form's content type", "/mcp", { "content-type": "text/plain" }, initialize, 415, ""],
])("the endpoint refuses a request with %s", async (_what, path, extra, body, code, message) => {
  // The record's own headers let the request in as the client's would. The row's come last, so
  // that they replace those of the same name.
  const headers = {
    "content-type": "application/json",
    accept: "application/json, text/event-stream",
    ...decryptSecretRecord(rows()[0]?.headersEncrypted ?? null),
    ...extra,
  };
  const request = sendRequest({
    host: "127.0.0.1",
    port: ports.mcp,
    path,
    method: "POST",
    headers,
    agent: false,
  });
  const [response] = (await once(request.end(body), "response")) as [IncomingMessage];
  expect(response.statusCode).toBe(code);
  expect(await text(response)).toContain(message);
});

test("only an extension may connect, and a new one replaces the old", async () => {
  // The second argument is the origin. That of a web page is turned away with 403 before there is
  // a connection.
  await expect(TestExtension.connect(ports.extension, "https://evil.test")).rejects.toThrow("403");
  const closed = once(extension.socket, "close");
  const next = await TestExtension.connect(ports.extension);
  expect((await closed).map(String)).toEqual(["1000", "replaced by new connection"]);
  // A message that cannot be parsed must not end the connection: the call after it still arrives.
  next.socket.send("not JSON");
  await call("go_back");
  expect(next.calls).toMatchObject([{ type: "tool_call", tool: "go_back", args: {} }]);
});

test("each way in which a call fails gives its message and one failed event", async () => {
  const window = host.openWindow();
  extension.reply = () => ({ type: "tool_error", error: "No such element" });
  expect(await call("click_element", { index: 1 })).toBe("No such element");
  extension.reply = () => ({ type: "other" });
  expect(await call("go_back")).toBe("Unknown Tessorin tool error");
  // Null leaves the call without an answer, so the limit of one millisecond ends it.
  extension.reply = () => null;
  extensionTimes.callTimeoutMs = 1;
  expect(await call("go_back")).toMatch(/^Tessorin tool call timed out/);
  // Brings back the usual call limit and shortens only the wait for a connection. Otherwise the
  // last call below could time out before its disconnection is noticed.
  Object.assign(extensionTimes, defaultTimes, { connectWaitMs: 1 });
  extension.socket.close();
  await expect.poll(status).toMatchObject({ extensionConnected: false });
  expect(await call("go_back")).toMatch(/^The Tessorin browser extension is not connected\./);
  const leaving = await TestExtension.connect(ports.extension);
  // The connection breaks while the call is waiting, which must fail it at once rather than at the
  // time limit.
  leaving.reply = () => {
    leaving.socket.terminate();
    return null;
  };
  expect(await call("go_back")).toBe("Tessorin extension disconnected");

  const events = window.received(browserEvents.automation.channel);
  const pair = [{ phase: "started" }, { phase: "failed" }];
  // Five failed calls give ten events. Number 7 is the end of the fourth call, 2 * 3 + 1, made
  // without an extension; its message is shorter than the text that the caller got.
  expect(events).toMatchObject(Array.from({ length: 5 }, () => pair).flat());
  expect(events[7]).toMatchObject({ message: "Tessorin browser extension is not connected." });
});

test("a task becomes a recipe, which needs all its variables", async () => {
  // The reply reads this anew at each call, so assigning another list changes the page under a
  // later replay.
  let page = ["News", "Kind"];
  extension.reply = ({ tool }) => {
    const elements = page.map((name, index) => ({ index, tag: "input", text: name }));
    return { type: "tool_result", result: { url: "https://shop.test/", elements, tool } };
  };
  // The search opens a page, without which no recipe would be saved. The reading then tells that
  // number 1 is "Kind", by which a replay finds the field again.
  await call("search_google", { query: "tea" });
  await call("read_page");
  await call("input_text", { index: 1, text: "green" });
  await call("done", { text: "Buy tea ", success: true });
  // The space after "Buy tea" in the call makes no difference, since the fingerprint trims the
  // instruction.
  const fingerprint = recipeFingerprint("Buy tea", "shop.test");
  expect(await call("find_recipe", { domain: "shop.test" })).toMatchObject({
    found: true,
    recipes: [{ fingerprint }],
  });

  // The error names only what is missing, while the list gives all the variables that the recipe
  // takes.
  expect(await call("run_recipe", { fingerprint, variables: { query: "a" } })).toEqual({
    completed: false,
    error: "Missing recipe variables: input_1",
    variables: ["query", "input_1"],
  });
  const variables = { query: "a", input_1: 'say "hi"' };
  const save_as = { instruction: "Again", domain: "copy.test" };
  expect(await call("run_recipe", { fingerprint, variables, save_as })).toMatchObject({
    completed: true,
    savedFingerprint: recipeFingerprint("Again", "copy.test"),
  });
  expect(extension.calls.at(-1)?.args).toEqual({ index: 1, text: 'say "hi"' });
  // "Kind" moves from number 1 to 0, and the text must follow it there.
  page = ["Kind", "Remarks"];
  await call("run_recipe", { fingerprint, variables });
  expect(extension.calls.at(-1)?.args).toEqual({ index: 0, text: 'say "hi"' });
  // One success from saving and two from completed runs. The run that lacked a variable counts as
  // neither success nor failure.
  expect(listRecipesForDomain("shop.test")).toMatchObject([{ successCount: 3, failureCount: 0 }]);
  await call("run_recipe", { fingerprint, variables });
  // Finishing after a replay saves the task again, and its filled-in texts become the same two
  // variables.
  await call("done", { text: "Buy tea", success: true });
  expect(listRecipesForDomain("shop.test")).toMatchObject([{ variables: ["query", "input_1"] }]);

  // The replies give shop.test as the address of every page, so the recipe is filed there and not
  // under order.test.
  await call("go_to_url", { url: "https://order.test/" });
  await call("click_element", { index: 0 });
  await call("done", { text: "Order", success: true });
  const order = recipeFingerprint("Order", "shop.test");
  // A replay leaves clicks to the model, so it ends after the first of the two steps and names the
  // one that is next.
  expect(await call("run_recipe", { fingerprint: order })).toMatchObject({
    completed: false,
    results: { length: 1 },
    stepsLeft: "click_element",
  });
  expect(extension.calls.at(-1)).toMatchObject({ tool: "go_to_url" });

  // Steps count from 0, so 1 is the nested run_recipe, which is not allowed as a step.
  expect(
    await call("run_recipe", { steps: [{ tool: "go_back" }, { tool: "run_recipe" }] }),
  ).toMatchObject({
    failedAtStep: 1,
    error: "Invalid step tool: run_recipe",
  });
});

test("a task of more than fifty steps saves nothing, and the next one does", async () => {
  const step = { tool: "go_to_url", args: { url: "https://long.test/" } };
  // One step over the limit, so the "done" that follows has nothing to save. It must still clear
  // the way for the short task after it.
  await call("run_recipe", { steps: Array.from({ length: 51 }, () => step) });
  await call("done", { text: "Long", success: true });
  await call(step.tool, step.args);
  await call("done", { text: "Short", success: true });
  expect(listRecipesForDomain("long.test")).toMatchObject([{ instruction: "Short" }]);
});
