/*
 * Drives the sign-in through the same window requests that the app uses, against a real MCP server
 * and a second one that guards it with OAuth. URLs meant for the browser are collected in
 * `desktop.opened`; a test takes one out and visits it in the user's place, which sends the
 * callback to the listener. Host, servers and transition trace are shared by the tests, so each
 * adds its own server rows and looks only at the last steps of the trace. Connect requests are
 * mostly left pending until the callback has been made.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:net";
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { mcpContracts as mcp } from "#bridge/contracts/mcp.ts";
import { transitionTrace } from "#bridge/shared/state/transition-trace.ts";
import { startTestHost } from "#testing/host.ts";
import { freePort } from "#testing/ports.ts";
import { mcpClientManager } from "../client-manager.ts";
import { requireMcpServer } from "../server-rows.ts";
import { startEverythingServer, startProtectedServer, visit } from "../test-support/servers.ts";
import { authenticateClient } from "./client-authentication.ts";
import { McpOAuthClientProvider } from "./provider.ts";
import { readMcpOAuthState, writeMcpOAuthState } from "./store.ts";

const { window, desktop } = startTestHost();
const open = await startEverythingServer("streamableHttp");
const guarded = await startProtectedServer(open.url);
afterAll(() => Promise.all([guarded.stop(), open.stop()]));
// A URL left over from one test would otherwise be taken by `nextOpened` in the next.
beforeEach(() => void desktop.opened.splice(0));

async function add(url = guarded.url, oauthEnabled = true): Promise<number> {
  const server = { name: "Docs", transport: "http", url, enabled: true, oauthEnabled } as const;
  return (await window.request(mcp.createServer, server)).id;
}
/**
 * The fresh message ID makes each call a request of its own; passing the same ID twice imitates a
 * repeated delivery.
 */
const connect = (
  serverId: number,
  callbackPort?: number,
  rendererMessageId: string = randomUUID(),
) => window.request(mcp.startOAuth, { serverId, callbackPort, rendererMessageId });
/**
 * Waits for a URL and removes it, so a second call yields the one opened after it.
 */
const nextOpened = async () => new URL(await vi.waitUntil(() => desktop.opened.shift()));
const statusOf = async (id: number) => (await window.request(mcp.probeConnection, id)).status;
/**
 * An ignored event shows its reason where the next state would stand.
 */
const lastSteps = (count: number) =>
  transitionTrace
    .dump("mcp_oauth")
    .slice(-count)
    .map(({ from, event, to, ignoredReason }) => [from, event, ignoredReason ?? to].join(" "));

test("registers, signs in with PKCE, refreshes an expired token once, and disconnects", async () => {
  const [id, port] = [await add(), await freePort()];
  expect(await statusOf(id)).toBe("unauthorized");
  // Probing alone must not send the user to a browser.
  expect(desktop.opened).toEqual([]);

  // Not awaited yet, since neither can end before the callback. Both carry one message ID and so
  // must share one attempt.
  const results = Promise.all([connect(id, port, "first"), connect(id, port, "first")]);
  const authorization = await nextOpened();
  expect(authorization.searchParams.get("code_challenge_method")).toBe("S256");
  // The forged state is refused with 400 but must leave the listener running, which the genuine
  // visit after it proves.
  expect((await fetch(`http://localhost:${port}/callback?code=forged&state=other`)).status).toBe(
    400,
  );
  expect(await (await visit(authorization.href)).text()).toContain("Authorization successful");
  expect(await results).toMatchObject([{ success: true }, { success: true }]);
  expect(lastSteps(5)).toEqual([
    "idle CONNECT binding",
    "binding BINDS_SETTLED awaitingCallback",
    "awaitingCallback CALLBACK state-mismatch",
    "awaitingCallback CALLBACK exchanging",
    "exchanging EXCHANGE_OK connected",
  ]);
  // The port is stored with the sign-in, and the later `connect(id)` without a port relies on it.
  expect(requireMcpServer(id).oauthCallbackPort).toBe(port);
  // The column must not show the tokens in readable form.
  expect(requireMcpServer(id).oauthState).not.toMatch(/plain:|token/);

  const { echo } = await mcpClientManager.listTools(id);
  const say = async (message: string) => JSON.stringify(await echo?.execute({ message }, {}));
  await say("before");
  guarded.expireTokens();
  // Both calls are refused because of the expired token and have to share one refresh. A second
  // refresh would add another entry to `guarded.grants`.
  expect((await Promise.all([say("a"), say("b")])).join()).toMatch(/Echo: a.*Echo: b/);
  expect(guarded.grants).toEqual(["authorization_code", "refresh_token"]);

  // Stored tokens suffice here, so the attempt ends without a callback and no URL is opened.
  expect(await connect(id)).toMatchObject({ success: true });
  expect(lastSteps(1)).toEqual(["awaitingCallback AUTHORIZED_SILENTLY connected"]);
  expect(desktop.opened).toEqual([]);

  // Built without an interaction, like the provider of an open connection, and before the
  // disconnect that is to make it stale.
  const earlier = new McpOAuthClientProvider(requireMcpServer(id));
  // The answer has no refresh token, so the stored one must survive the save.
  earlier.saveTokens({ access_token: "renewed", token_type: "Bearer" });
  expect(readMcpOAuthState(id).tokens).toMatchObject({
    access_token: "renewed",
    refresh_token: expect.any(String),
  });
  await window.request(mcp.disconnectOAuth, id);
  // The disconnect has revoked this provider's right to write, so the late tokens must vanish
  // without an error.
  earlier.saveTokens({ access_token: "late", token_type: "Bearer" });
  expect(requireMcpServer(id).oauthState).toBeNull();
  expect(await statusOf(id)).toBe("unauthorized");
});

test("a server that moves elsewhere gets neither the tokens nor the consents of the former one", async () => {
  const id = await add();
  const consents = () => window.request(mcp.getToolConsents, undefined);
  await window.request(mcp.setToolConsent, { serverId: id, toolName: "wipe", consent: "always" });
  // Written straight to the store, because only what happens to the tokens matters here, not how
  // they came.
  writeMcpOAuthState(id, { tokens: { access_token: "theirs", token_type: "Bearer" } });
  const moveTo = (url: string) => window.request(mcp.updateServer, { id, url });
  // Another path on the same origin keeps both tokens and consents; the other host below loses
  // both.
  expect(await moveTo(new URL("/v2", guarded.url).href)).toMatchObject({ oauthConnected: true });
  expect(await consents()).toMatchObject([{ serverId: id, consent: "always" }]);
  expect(await moveTo("https://elsewhere.example/mcp")).toMatchObject({ oauthConnected: false });
  expect(await consents()).toEqual([]);
});

test("a client that the user has registered himself keeps the port of its redirect URI", async () => {
  const port = await freePort();
  const client = {
    redirect_uris: [`http://localhost:${port}/callback`],
    token_endpoint_auth_method: "none",
    application_type: "native",
  };
  // Registers the client by hand, as a user would, so the guarding server accepts only this
  // redirect URI for it.
  const registered = await fetch(new URL("/reg", guarded.url), {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(client),
  });
  const { client_id: oauthClientId } = (await registered.json()) as { client_id: string };
  const id = await add();
  await window.request(mcp.updateServer, { id, oauthClientId });
  const result = connect(id, port);
  await visit((await nextOpened()).href);
  expect(await result).toMatchObject({ success: true });
  await window.request(mcp.disconnectOAuth, id);
  // No registration by the app stored the port in this case; saving the tokens did. Disconnecting
  // clears the tokens and leaves the port.
  expect(requireMcpServer(id).oauthCallbackPort).toBe(port);
});

test("a new attempt takes over the port, and a refusal by the user ends it", async () => {
  const port = await freePort();
  const first = connect(await add(), port);
  // The first attempt must be waiting for its callback before the second asks for the port, or the
  // steps below would differ.
  await nextOpened();
  const second = connect(await add(), port);
  expect((await first).error).toBe("OAuth flow superseded by a new Connect attempt.");
  const state = (await nextOpened()).searchParams.get("state");
  // The angle brackets show that the page escapes what the callback brings, while the error
  // returned to the window keeps the plain text.
  const page = await fetch(`http://localhost:${port}/callback?error=<denied>&state=${state}`);
  expect(await page.text()).toContain("&#60;denied&#62;");
  expect((await second).error).toBe("OAuth callback error: <denied>");
  // The second attempt's steps continue from the state in which the first was waiting.
  expect(lastSteps(4)).toEqual([
    "awaitingCallback CONNECT superseding",
    "superseding SOCKETS_CLOSED binding",
    "binding BINDS_SETTLED awaitingCallback",
    "awaitingCallback CALLBACK failed",
  ]);
});

// Each text serves both as the test's title and as the end of the expected error.
test.each([
  ["the server was disconnected", (id: number) => window.request(mcp.disconnectOAuth, id)],
  ["its server was deleted", (id: number) => window.request(mcp.deleteServer, id)],
  [
    "its server configuration changed",
    (id: number) => window.request(mcp.updateServer, { id, oauthClientId: "new" }),
  ],
])("an attempt is cancelled because %s", async (reason, change) => {
  const [id, port] = [await add(), await freePort()];
  const result = connect(id, port);
  await nextOpened();
  await change(id);
  expect((await result).error).toBe(`OAuth flow cancelled because ${reason}.`);
  // Nothing of the broken-off sign-in may remain, neither tokens nor a registered client.
  expect(readMcpOAuthState(id)).toEqual({});
  // Once the result is there, the listener is closed and the port refuses connections.
  await expect(fetch(`http://localhost:${port}/callback`)).rejects.toThrow("fetch failed");
});

test("a port that another process holds is not used", async () => {
  const port = await freePort();
  // Only the IPv4 address is taken. That must be enough to fail, even if the IPv6 one could be
  // bound.
  const holder = createServer().listen(port, "127.0.0.1");
  onTestFinished(() => void holder.close());
  await once(holder, "listening");
  expect((await connect(await add(), port)).error).toContain("another local process is holding");
  expect(lastSteps(1)).toEqual(["binding BINDS_SETTLED failed"]);
});

test("tells a server without OAuth from one that needs it", async () => {
  expect(await connect(await add(open.url), await freePort())).toMatchObject({
    errorKind: "discovery_failed",
  });
  // The server's refusal is reported even though OAuth is switched off for this row.
  expect(await statusOf(await add(guarded.url, false))).toBe("unauthorized");
});

test.each(["http://example.com/auth", "file:///etc/passwd"])("%s is not opened", async (url) => {
  // The signal must not be aborted, since `redirectToAuthorization` would then return quietly
  // before it checks the URL.
  const interaction = {
    callbackPort: 1,
    state: "",
    signal: new AbortController().signal,
    // Does nothing, so the expected rejection can come only from the check of the URL.
    openInBrowser: async () => {},
  };
  const provider = new McpOAuthClientProvider(requireMcpServer(await add()), interaction);
  await expect(provider.redirectToAuthorization(new URL(url))).rejects.toThrow("Refusing to open");
});

// With no methods listed, Basic is used, and "my id" becomes my+id while a'*: becomes a%27%2A%3A.
// Of post and none, post is chosen; with none alone the secret stays out of the request.
test.each([
  [[], `Basic ${btoa("my+id:a%27%2A%3A")}`, {}],
  [["client_secret_post", "none"], null, { client_id: "my id", client_secret: "a'*:" }],
  [["none"], null, { client_id: "my id" }],
])("the client's secret is sent as a server that supports %j wants it", (methods, header, body) => {
  const [headers, params] = [new Headers(), new URLSearchParams()];
  authenticateClient({ client_id: "my id", client_secret: "a'*:" }, methods, headers, params);
  expect([headers.get("authorization"), Object.fromEntries(params)]).toEqual([header, body]);
});
