/*
 * Makes sure that additions from the catalog can overlap. The first addition is held open by a
 * promise while the second starts, then it succeeds, and its toast must still appear. Both entries
 * use http, so no confirmation comes in between.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { mcpContracts as mcp, type McpServer } from "#bridge/contracts/mcp.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { PluginCatalog } from "./plugin-catalog.tsx";

test("a second plugin can be added while the first still is", async () => {
  const entries = ["docs", "maps"].map((slug) => ({
    slug,
    name: slug,
    transport: "http" as const,
    url: "https://example.com",
  }));
  const added: string[] = [];
  const first = Promise.withResolvers<McpServer>();
  const host = new TestHost();
  host.answer(mcp.listServers, () => []);
  // The server list above stays empty throughout, so a changed button can't come from a server
  // that has appeared.
  host.answer(mcp.listCatalog, () => ({ entries, addedSlugs: [] }));
  host.answer(mcp.probeCallbackPort, () => ({ port: 50_000 }));
  host.answer(mcp.addFromCatalog, ({ slug }) => {
    added.push(slug);
    // "docs" waits for the test, "maps" never finishes.
    return slug === "docs" ? first.promise : new Promise(() => {});
  });
  await renderWithToasts(PluginCatalog);
  const add = page.getByRole("button", { name: "Add", exact: true });
  await add.first().click();
  await expect.element(page.getByRole("button", { name: "Adding…" })).toBeVisible();
  // The locator is evaluated anew. The first button now reads "Adding…", and with the exact name
  // "Add" just the second one is left to click.
  await add.click();
  await expect.poll(() => added).toEqual(["docs", "maps"]);
  await expect.element(add).not.toBeInTheDocument();
  // The older addition finishes while the newer one is still running, the case in which its
  // success could get lost.
  first.resolve({ name: "docs" } as McpServer);
  await expect.element(page.getByText('Added "docs"')).toBeVisible();
});
