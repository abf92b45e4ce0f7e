/*
 * Checks how two chats take turns in the user's own browser, with a stub extension that only logs
 * operation names. The log shows the order in which calls got through, and a refused click leaves
 * no entry.
 */
import { expect, test } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { BrowserSessions } from "./embedded/sessions.ts";
import { startBrowserTurn } from "./test-support/tool-caller.ts";
import { createBrowserAutomationTool } from "./tool.ts";

const host = startTestHost();

test("chats of two windows share the user's own browser, and press nothing on each other's page", async () => {
  writeSettings({ enableBrowserTessorinBridge: true, webAutomationSessionSource: "external" });
  const calls: string[] = [];
  const tool = createBrowserAutomationTool({
    sessions: new BrowserSessions(() => Promise.reject(new Error("Nobody needs a page here."))),
    extension: { callTessorinTool: async (name) => calls.push(name) },
  });
  const other = startBrowserTurn(host, tool, 1, { chatId: 2 });
  let search: Promise<string> | undefined;
  const requestToolConsent = async () => {
    // Not awaited here: this search queues behind the script's lock, which is held until consent
    // returns, so waiting would deadlock.
    search = other.run("search_google", { query: "bank" });
    // Gives the search time to reach the extension, which it would do before the script if no lock
    // held it.
    await new Promise(setImmediate);
    return true;
  };
  const { run } = startBrowserTurn(host, tool, 1, { requestToolConsent });

  await run("search_google", { query: "tea" });
  await run("execute_js", { code: "document.forms[0].submit()" });
  await search;
  // The other chat has waited for the answer to the question about this page.
  expect(calls).toEqual(["search_google", "execute_js", "search_google"]);
  // The other chat's search made it the last agent to find its page.
  expect(await run("click", { index: 0 })).toMatch(/^Nothing was done/);
  // An agent goes back to its own tab.
  await run("switch_tab", { tabId: 1 });
  // Passes because switching tabs made this chat the last agent again.
  await run("click", { index: 0 });
  expect(await other.run("click", { index: 0 })).toMatch(/^Nothing was done/);
  expect(calls.slice(3)).toEqual(["switch_tab", "click_element"]);
});
