/*
 * Checks that a plugin offered by a deep link can't be added or replaced by accident. The real
 * panel is rendered inside `DeepLinkProvider`, and links arrive as host events, so the whole path
 * from event to dialog is exercised. The test then types on, sends a second link, and finally adds
 * the plugin deliberately.
 */
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { mcpContracts } from "#bridge/contracts/mcp.ts";
import { miscEvents } from "#bridge/contracts/misc.ts";
import { DeepLinkProvider } from "#ui/base/services/deep-links.tsx";
import { subscribeShellEvents } from "#ui/base/services/shell-events.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { PluginsPanel } from "./plugins-panel.tsx";
import "#ui/styles/base.css";

const host = new TestHost();
const dialog = page.getByRole("dialog");

const offer = (name: string, command: string) =>
  host.send(miscEvents.deepLinkReceived, {
    type: "add-mcp-server",
    payload: { name, config: { type: "stdio", command } },
  });

test("a program that a link offers is neither added by typing on nor exchanged by another link", async () => {
  subscribeShellEvents();
  // The creation never settles, so the dialog stays as it is and nothing after a success
  // interferes with the test.
  host.answer(mcpContracts.createServer, () => new Promise(() => {}));
  host.answer(mcpContracts.getToolConsents, () => []);
  await renderWithToasts(() => (
    <DeepLinkProvider>
      <PluginsPanel />
    </DeepLinkProvider>
  ));
  offer("News", "news-server");
  await expect.element(dialog.getByText("news-server")).toBeVisible();
  // Focus moves after the dialog appears. Without this wait the keys could go elsewhere, and the
  // test would prove nothing.
  await expect.poll(() => dialog.element().contains(document.activeElement)).toBe(true);
  // Imitates a user who was typing when the link came: had a field the focus, Enter would submit
  // the form.
  await userEvent.keyboard("on{Enter}");
  // The name is the same and the program differs, so the dialog must keep "news-server" and ask to
  // be closed first.
  offer("News", "another-program");
  await expect.element(page.getByText(/^Close this dialog first/)).toBeVisible();
  await expect.element(dialog.getByText("news-server")).toBeVisible();
  // Neither Enter nor the second link has created a server.
  expect(host.take(mcpContracts.createServer)).toEqual([]);

  await dialog.getByRole("button", { name: "Add Plugin" }).click();
  await vi.waitFor(() =>
    expect(host.take(mcpContracts.createServer)).toMatchObject([{ command: "news-server" }]),
  );
});
