/*
 * Renders the detail page in a browser against a `TestHost` that answers the requests of the page.
 * `open` sets up one server with default answers; the tests add further answers, click through the
 * page and check what is shown or stored. The server object is shared and mutable, so a change
 * made by the page or by a test appears in the next listing.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { mcpContracts as mcp, type McpServer, type McpToolList } from "#bridge/contracts/mcp.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { McpPluginDetailPage } from "./plugin-detail-page.tsx";

/**
 * An inexact name matches any part of the text, so "Connect" would also find "Disconnect".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Retries until the text is visible, so awaiting it also waits for the page to catch up.
 */
const shows = (text: string) => expect.element(page.getByText(text, { exact: true })).toBeVisible();

/**
 * By default the server is remote and enabled, without OAuth or secrets. The `status` is reported
 * by every tool listing, whatever the test changes later.
 */
async function open(fields: Partial<McpServer>, status: McpToolList["status"] = "ok") {
  const server: McpServer = {
    id: 1,
    name: "Docs",
    transport: "http",
    command: null,
    args: null,
    envJson: null,
    headersJson: null,
    url: "https://example.com/mcp",
    enabled: true,
    oauthEnabled: false,
    oauthConnected: false,
    oauthCallbackPort: null,
    oauthClientId: null,
    envUnreadable: false,
    headersUnreadable: false,
    catalogSlug: null,
    createdAt: new Date(),
    updatedAt: new Date(),
    ...fields,
  };
  const host = new TestHost();
  // Matters only to tests that set `catalogSlug` to "keyed"; the entry then asks for a header
  // called Key.
  const inputs = [{ kind: "header" as const, name: "Key", label: "API key" }];
  const entry = {
    slug: "keyed",
    name: "Keyed",
    transport: "http" as const,
    url: "https://example.com",
    inputs,
  };
  // A copy for each call, so that later changes to `server` do not reach into data that the page
  // has cached.
  host.answer(mcp.listServers, () => [{ ...server }]);
  host.answer(mcp.listCatalog, () => ({ entries: [entry], addedSlugs: [] }));
  host.answer(mcp.listTools, () => ({ tools: [], status }));
  host.answer(mcp.getToolConsents, () => []);
  host.answer(mcp.probeCallbackPort, () => ({ port: 50_000 }));
  host.answer(mcp.isOauthStorageEncrypted, () => ({ available: true }));
  // Changes the shared server, so the listing that follows an update contains the patch.
  host.answer(mcp.updateServer, (patch) => ({ ...Object.assign(server, patch) }));
  await renderWithToasts(() => <McpPluginDetailPage serverId={1} />);
  return { host, server };
}

test("a server that refuses is offered OAuth, which is taken back if it has none", async () => {
  const { host, server } = await open({}, "unauthorized");
  const ports: unknown[] = [];
  host.answer(mcp.startOAuth, ({ callbackPort }) => {
    ports.push(callbackPort);
    // This is the kind of error that ends in the banner; others are shown as a toast.
    return { success: false, error: "No metadata", errorKind: "discovery_failed" as const };
  });
  await button("Enable OAuth & retry").click();
  await shows("Server doesn't support OAuth");
  // The server has no stored port, so the probed one is sent.
  expect(ports).toEqual([50_000]);
  // Listings still report a refusal, so with OAuth off again the first banner comes back.
  await button("Disable OAuth & retry").click();
  await shows("Server requires authentication");
  expect(server.oauthEnabled).toBe(false);
});

test("a sign-in whose page was closed can be cancelled and begun again", async () => {
  const { host } = await open({ oauthEnabled: true });
  // Replaced at each disconnect, so the second sign-in waits on a promise that the cancelling has
  // not settled.
  let end = Promise.withResolvers<{ success: boolean; error: string | null; errorKind: null }>();
  host.answer(mcp.startOAuth, () => end.promise);
  host.answer(mcp.disconnectOAuth, () => {
    end.resolve({ success: false, error: "Cancelled", errorKind: null });
    end = Promise.withResolvers();
    return { success: true };
  });
  await button("Connect").click();
  await button("Cancel").click();
  await button("Connect").click();
  await shows("Connecting…");
  // The first sign-in ended with this error, but after a cancel it must not be shown.
  expect(page.getByText("Cancelled").elements()).toEqual([]);
  end.resolve({ success: true, error: null, errorKind: null });
  await shows("OAuth connection successful");
});

// The header that the catalog entry asks for has a value, so the refusal is blamed on that value
// and no OAuth retry is offered.
test("a refused key is not taken for a missing sign-in", async () => {
  await open({ catalogSlug: "keyed", headersJson: { Key: "wrong" } }, "unauthorized");
  await shows("Authentication failed");
  expect(button("Enable OAuth & retry").elements()).toEqual([]);
});

// Covers both places where values are typed: the list of headers without a catalog entry, and the
// setup form with one.
test.each([null, "keyed"])(
  "values that can't be read can't be overwritten (catalog entry: %s)",
  async (catalogSlug) => {
    await open({ catalogSlug, headersUnreadable: true });
    await shows(catalogSlug ? "Finish setup" : "Headers");
    await shows("Saved values can't be read");
    // Only enabled buttons count: the list still shows its add button, though disabled, while the
    // setup form is not rendered at all.
    expect(
      page.getByRole("button", { name: /Add Header|Save/, disabled: false }).elements(),
    ).toEqual([]);
  },
);

test("a header is renamed, but not to the name of another, and another is deleted meanwhile", async () => {
  const headersJson = { A: "masked", B: "masked", Old: "masked" };
  const { host, server } = await open({ headersJson });
  host.answer(mcp.revealValues, () => ({ A: "1", B: "2" }));
  await button("Edit A").click();
  const key = page.getByLabelText("Key", { exact: true });
  // Trimmed to B, which is already the name of another row.
  await key.fill(" B ");
  await button("Save").click();
  await shows("This key already exists");
  await key.fill("C");
  // Saves and refreshes the record while the form of A is open; the typed C has to survive that.
  await button("Delete Old").click();
  await shows("Headers saved");
  await button("Save").click();
  // C has the value that was read for A, Old is gone, and B went back masked.
  await expect.poll(() => server.headersJson).toEqual({ C: "1", B: "masked" });
});

test("a row that another window deletes doesn't keep the others from being edited", async () => {
  const { host, server } = await open({ headersJson: { A: "masked", B: "masked" } });
  host.answer(mcp.revealValues, () => ({ A: "1", B: "2" }));
  await button("Edit A").click();
  await expect.element(page.getByLabelText("Key", { exact: true })).toHaveValue("A");
  // Stands for the deletion in another window; the invalidation makes the page list the servers
  // again.
  server.headersJson = { B: "masked" };
  host.invalidate([{ family: "mcp-servers" }]);
  // This button is disabled while A counts as being edited, so the click can succeed only after
  // the form of A is gone.
  await button("Edit B").click();
  await expect.element(page.getByLabelText("Key", { exact: true })).toHaveValue("B");
});
