/*
 * Tests MCP servers from the window's requests down to real processes and local HTTP servers. Most
 * tests add a server through the shared test host, then probe it or call a tool, which starts the
 * program or connects. Programs written for a test record their process ids in a file, so that a
 * test can count starts and see that nothing is left running. The tests share one database, so the
 * one that resets it has to stay at the end.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { eq } from "drizzle-orm";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  maskedMcpValue,
  mcpContracts as mcp,
  type McpServerCreateInput,
} from "#bridge/contracts/mcp.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { db, mcpServers } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { mcpClientManager } from "./client-manager.ts";
import { listServerTools } from "./discovery.ts";
import { requireMcpServer } from "./server-rows.ts";
import { everythingScript, startEverythingServer } from "./test-support/servers.ts";

const host = startTestHost();
const { window } = host;

/**
 * Without further input this is a bare Node process over stdio; a test overrides only what it is
 * about.
 */
const add = (input: Partial<McpServerCreateInput>) =>
  window.request(mcp.createServer, {
    name: "Server",
    transport: "stdio",
    command: process.execPath,
    enabled: true,
    ...input,
  });
const probe = (id: number) => window.request(mcp.probeConnection, id);
/**
 * Listing the tools also connects. A tool that isn't there gives undefined and not an error, so a
 * check of the text then fails.
 */
const call = async (id: number, tool: string, input = {}) =>
  JSON.stringify(await (await mcpClientManager.listTools(id))[tool]?.execute(input, {}));

/** A server whose script starts a child that ignores SIGTERM, and notes both process ids. */
async function addWithChild(name: string, script: string) {
  const file = join(host.home, name);
  // Code under -e can use child_process, fs and readline without importing them. Each start
  // appends two numbers, for example "812 813 ", which pids reads as [812, 813]. A second start
  // would make it four.
  const start = `const stubborn = child_process.spawn("sh", ["-c", "trap '' TERM; sleep 600"]);
    fs.appendFileSync(${JSON.stringify(file)}, process.pid + " " + stubborn.pid + " ");`;
  const { id } = await add({ args: ["-e", start + script] });
  const pids = () =>
    existsSync(file) ? readFileSync(file, "utf8").trim().split(" ").map(Number) : [];
  // Processes end some time after the request that ends them, hence the polling.
  return { id, pids, expectAllGone: () => expect.poll(() => pids().filter(isRunning)).toEqual([]) };
}

function isRunning(pid: number): boolean {
  try {
    // The state letter follows the program's name in brackets, as in "812 (node) Z". Z is a
    // process that has ended but was not yet collected by its parent, so it doesn't count as
    // running.
    return !/\) Z/.test(readFileSync(`/proc/${pid}/stat`, "utf8"));
  } catch {
    // A process that is gone has no such file, and the read throws.
    return false;
  }
}

test("a program gets its secrets, which are stored encrypted, and the new ones after a change", async () => {
  const { id } = await add({
    args: JSON.stringify([everythingScript]),
    envJson: { KEY: "first-key" },
  });
  expect(await call(id, "get-env")).toContain("first-key");
  // Looks at the raw row, where the value must not appear in any column.
  expect(JSON.stringify(requireMcpServer(id))).not.toMatch(/first-key|plain:/);

  await window.request(mcp.updateServer, { id, envJson: '{"KEY":"second-key"}' });
  // A process keeps the environment that it was started with, so the new key shows that the
  // program was started again.
  expect(await call(id, "get-env")).toContain("second-key");

  await window.request(mcp.setToolConsent, { serverId: id, toolName: "echo", consent: "always" });
  // Overwrites the "always" of echo and adds an entry for get-env. The other tools stay at "ask"
  // and are filtered out below.
  await window.request(mcp.setAllToolConsents, {
    serverId: id,
    toolNames: ["echo", "get-env"],
    consent: "denied",
  });
  const { tools } = await window.request(mcp.listTools, id);
  expect(tools.filter(({ consent }) => consent !== "ask")).toMatchObject([
    { name: "echo", consent: "denied" },
    { name: "get-env", consent: "denied" },
  ]);
});

test.each([
  ["http", "streamableHttp"],
  ["sse", "sse"],
] as const)(
  "a server over %s is connected afresh after it has restarted",
  async (transport, mode) => {
    let server = await startEverythingServer(mode);
    // Reads the variable when the test ends, so it stops the second server if that one has been
    // started by then.
    onTestFinished(() => server.stop());
    const { id } = await add({ transport, url: server.url });
    expect(await call(id, "echo", { message: "one" })).toContain("Echo: one");
    await server.stop();
    // With the server down, the probe must notice it and not answer from the earlier connection.
    expect(await probe(id)).toMatchObject({ status: "error" });
    // The same port again, because the stored address still points to it.
    server = await startEverythingServer(mode, server.port);
    expect(await call(id, "echo", { message: "two" })).toContain("Echo: two");
  },
);

test("callers share one process, a crashed one is replaced, and deleting the server leaves none", async () => {
  const server = await addWithChild("crash", `import(${JSON.stringify(everythingScript)})`);
  await Promise.all([probe(server.id), probe(server.id), probe(server.id)]);
  // One program and its child. Three separate starts would have left six ids.
  expect(server.pids()).toHaveLength(2);
  // Kills only the program, whose id comes first. The child ignores SIGTERM and has to be ended by
  // the transport.
  process.kill(Number(server.pids()[0]), "SIGKILL");
  await server.expectAllGone();
  expect(await call(server.id, "echo", { message: "again" })).toContain("again");
  await window.request(mcp.deleteServer, server.id);
  await server.expectAllGone();
});

// The second program writes 12 million bytes without a line end, which the read buffer refuses.
// The third writes a million lines that are valid JSON but no messages, far above the 5000 that
// the transport lets pass.
test.each([
  ["exits", "console.error('No key'); process.exit(3)", "The server exited (3).\nNo key"],
  ["floods", "process.stdout.write(Buffer.alloc(12e6, 'x'))", "sent too much"],
  ["floods with lines", "process.stdout.write('1\\n'.repeat(1e6))", "is no MCP message"],
])("a program that %s is reported and ended", async (name, script, message) => {
  const server = await addWithChild(name, script);
  expect(await probe(server.id)).toEqual({
    status: "error",
    error: expect.stringContaining(message),
  });
  await server.expectAllGone();
});

test("what a program says before it exits is reported without its secrets", async () => {
  const { id } = await add({
    args: ["-e", "console.error('No access to ' + process.env.DATABASE); process.exit(1)"],
    envJson: { DATABASE: "postgres://me:secret@db" },
  });
  // The whole address is one value of the environment, so it is replaced as a whole by a single
  // mask.
  expect((await probe(id)).error).toBe("The server exited (1).\nNo access to ••••••••");
});

test("a program goes on after an answer that is not valid", async () => {
  // A minimal server that looks up its answer by method. Notifications have no id and get none.
  // The content type "drawing" is unknown to the protocol, so only the tool call fails.
  const answers = `const results = {
      initialize: { protocolVersion: "2025-06-18", capabilities: { tools: {} }, serverInfo: { name: "a", version: "1" } },
      "tools/list": { tools: [{ name: "draw", inputSchema: { type: "object" } }] },
      "tools/call": { content: [{ type: "drawing" }] },
    };
    readline.createInterface({ input: process.stdin }).on("line", (line) => {
      const { id, method } = JSON.parse(line);
      if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result: results[method] }));
    });`;
  const server = await addWithChild("invalid", answers);
  await expect(call(server.id, "draw")).rejects.toThrow("Invalid result for tools/call");
  expect(await probe(server.id)).toMatchObject({ status: "ok" });
  // Still the two ids of the first start: the probe used the program that had given the invalid
  // answer.
  expect(server.pids()).toHaveLength(2);
});

test("a program that hangs does not hold up the listing, and a change ends its start", async () => {
  // The empty script answers nothing, while the child keeps the program alive, so the start stays
  // pending.
  const server = await addWithChild("hang", "");
  const waiting = probe(server.id);
  // Waits until both ids are written, so that the change below meets a program that is really
  // running.
  await vi.waitUntil(() => server.pids().length === 2);
  expect(await listServerTools(server.id, 10)).toMatchObject({ tools: [], status: "error" });
  await window.request(mcp.updateServer, { id: server.id, enabled: false });
  // The pending probe ends with the cancellation as its error and doesn't wait for a time limit.
  expect((await waiting).error).toBe(`MCP client initialization cancelled for server ${server.id}`);
  await server.expectAllGone();
});

test("a disabled program runs only while its tools are listed", async () => {
  const server = await addWithChild("disabled", `import(${JSON.stringify(everythingScript)})`);
  await window.request(mcp.updateServer, { id: server.id, enabled: false });
  // Two probes at once, since the first to finish must not end the program under the other.
  const probes = await Promise.all([probe(server.id), probe(server.id)]);
  expect(probes).toMatchObject([{ status: "ok" }, { status: "ok" }]);
  await server.expectAllGone();
});

test("a program that is not installed is named", async () => {
  const { id } = await add({ command: "no-such-server" });
  expect((await probe(id)).error).toBe(
    'Could not start "no-such-server": no program with this name was found.',
  );
});

test("a wrong address is reported with its reason, and without the server's error page", async () => {
  const server = await startEverythingServer("streamableHttp");
  const { id } = await add({ transport: "http", url: `${server.url}/wrong` });
  const refused = await probe(id);
  await server.stop();
  // The text before the status may contain no "<", which keeps markup from the server's page out
  // of it.
  expect(refused.error).toMatch(/^[^<]+\(HTTP 404\)$/);
  expect((await probe(id)).error).toMatch(/^Could not reach the server \(.+\)\.$/);
});

test.each([
  [{ args: "[" }, 'Invalid JSON for "args"'],
  [{ args: "[1]" }, '"args" must be an array of strings.'],
  [{ headersJson: '{"a":1}' }, '"headersJson" must be an object of string values.'],
  [{ envJson: '{"KEY": secret}' }, /^Invalid JSON for "envJson": (?!.*secret)/],
])("%j is refused", (input, message) => expect(add(input)).rejects.toThrow(message));

test("secrets that can't be decrypted are flagged, and keep the server from starting", async () => {
  const { id } = await add({});
  // Written past the handlers, as they would encrypt the value properly.
  db.update(mcpServers).set({ envEncrypted: "broken" }).where(eq(mcpServers.id, id)).run();
  const servers = await window.request(mcp.listServers, undefined);
  expect(servers.at(-1)).toMatchObject({
    envJson: null,
    envUnreadable: true,
    headersUnreadable: false,
  });
  expect((await probe(id)).error).toMatch(
    /^Could not decrypt the environment variables for "Server"/,
  );
});

test("a start encrypts what an older version stored in plain text", async () => {
  const { id } = await add({});
  db.update(mcpServers)
    .set({ envJson: { KEY: "old" } })
    .where(eq(mcpServers.id, id))
    .run();
  await host.subsystems.start(readSettings());
  // The plain column is emptied, and the reveal below shows that the value itself was kept.
  expect(requireMcpServer(id).envJson).toBeNull();
  const reveal = () => window.request(mcp.revealValues, { serverId: id, field: "envJson" });
  expect(await reveal()).toEqual({ KEY: "old" });

  const seen = (await window.request(mcp.listServers, undefined)).at(-1)?.envJson;
  expect(seen).toEqual({ KEY: maskedMcpValue });
  // Sends the mask back for KEY, as a window does that never saw the value. A mask means
  // unchanged, so KEY stays "old" while OTHER is added.
  await window.request(mcp.updateServer, { id, envJson: { ...seen, OTHER: "new" } });
  expect(await reveal()).toEqual({ KEY: "old", OTHER: "new" });

  db.update(mcpServers).set({ envEncrypted: "broken" }).where(eq(mcpServers.id, id)).run();
  // The mask now stands for a value that can't be read, so the change is refused and the mask
  // isn't stored as the value.
  const change = window.request(mcp.updateServer, { id, envJson: { ...seen } });
  await expect(change).rejects.toThrow("can't be read now");
});

// Last, since it takes the database.
test("a reset ends the programs, which hold the deleted secrets", async () => {
  const server = await addWithChild("reset", `import(${JSON.stringify(everythingScript)})`);
  await mcpClientManager.listTools(server.id);
  // Makes sure that both processes are alive, or the check after the reset would prove nothing.
  expect(server.pids().filter(isRunning)).toHaveLength(2);
  await window.request(systemContracts.resetAll, undefined);
  await server.expectAllGone();
});
