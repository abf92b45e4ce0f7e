/*
 * Adds MCP servers to the app in three ways, by hand, by link and from a catalog, and checks how
 * secrets, consent and sign-in are handled. Two real test servers run beside the app, one open and
 * one that demands a sign-in, while the catalog and the model are served locally. The tests share
 * one page variable and one app, so the second test starts from the page that the first has left
 * open.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Page } from "@playwright/test";
import { afterAll, expect, test, vi } from "vitest";
import {
  everythingScript,
  startEverythingServer,
  startProtectedServer,
  visit,
} from "#host/agent/mcp/test-support/servers.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { seeBriefly, startJourney } from "./journey.ts";

/**
 * The servers start while the module loads, because the catalog entries below already need the
 * address.
 */
const open = await startEverythingServer("streamableHttp");
const guarded = await startProtectedServer(open.url);
afterAll(() => Promise.all([guarded.stop(), open.stop()]));

const entries = [
  {
    slug: "keyed",
    name: "Keyed",
    transport: "http",
    url: open.url,
    inputs: [{ kind: "header", name: "Authorization", prefix: "Bearer ", label: "API key" }],
  },
  {
    slug: "notes",
    name: "Notes",
    transport: "stdio",
    command: "npx",
    args: ["notes@1.0.0"],
    env: { TITLE: "My notes" },
  },
];
const models = new ModelService();
const server = serveForTests(models, {
  path: "/catalog",
  // The app learns the catalog's address from this variable, and so reads the entries above.
  env: (url) => ({ VELKRIN_STUDIO_MCP_CATALOG_URL: url }),
  respond: () => Response.json({ servers: entries }),
});
const model = new ScriptedModel(models, server);

const journey = startJourney(() => ({
  env: server.env,
  settings: { selectedModel: scriptedModelSelection, enableAppBlueprint: false },
  // The user's browser only notes the address, which the test then visits.
  prepare({ home, env }) {
    mkdirSync(join(home, "bin"));
    writeFileSync(join(home, "bin", "xdg-open"), `#!/bin/sh\necho "$1" > ${home}/opened\n`, {
      mode: 0o755,
    });
    // The file has to exist from the start: `vi.waitUntil` gives up as soon as its callback
    // throws, as `readFileSync` does for a missing file.
    writeFileSync(join(home, "opened"), "");
    env.PATH = join(home, "bin") + delimiter + env.PATH;
  },
}));

let page: Page;
const button = (name: string) => page.getByRole("button", { name, exact: true });
const shows = (text: string | RegExp) => page.getByText(text).first().waitFor();
/**
 * The page has an "Add Plugin" button of its own, so the search is limited to the dialog.
 */
const submitDialog = () =>
  page.getByRole("dialog").getByRole("button", { name: "Add Plugin" }).click();
const consentFor = (tool: string) =>
  page.getByRole("combobox", { name: `Consent for ${tool}`, exact: true });

test("a local server is added by hand, given a secret, and called by a sub-agent with consent", async () => {
  const { studio } = journey;
  page = await studio.open("/plugins");
  await button("Add Plugin").click();
  await page.getByLabel("Name", { exact: true }).fill("Everything");
  // The server is a script run by the same Node that runs the tests, started by the app as a child
  // process.
  await page.getByLabel("Command", { exact: true }).fill(process.execPath);
  await page.getByLabel("Args").fill(JSON.stringify([everythingScript]));
  await submitDialog();

  await button("Add environment variable").click();
  await page.getByLabel("Key", { exact: true }).fill("TOKEN");
  await page.getByLabel("Value", { exact: true }).fill("hidden-token");
  await button("Save").click();
  await button("Edit TOKEN").waitFor();
  // Once saved, the secret may not be found anywhere in the page's markup, and the end of this
  // test looks for it in the log too.
  expect(await page.content()).not.toContain("hidden-token");
  await consentFor("get-env").click();
  await page.getByRole("option", { name: "Deny" }).click();
  await button("All Plugins").click();
  await shows(/^\d+ of \d+ tools enabled$/);

  const app = await studio.seedIdleApp("Harbour");
  // One queue serves both agents: the parent spawns, the sub-agent tries the denied tool, then the
  // echo, and reports "Greeted", and the parent gives the last answer.
  model.reply(
    {
      tools: {
        spawn_subagent: { description: "Greet", role: "explorer", mcp_servers: ["everything"] },
      },
    },
    { tools: { "Everything__get-env": {} } },
    { tools: { Everything__echo: { message: "Ahoy" } } },
    "Greeted",
    "The server has answered.",
  );
  page = await studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
  const composer = page
    .getByTestId("chat-input-container")
    .getByRole("textbox", { name: "Message" });
  await composer.fill("Greet the server");
  await composer.press("Enter");
  // Only the echo asks; the other tool was set to Deny and is refused without a question.
  await button("Allow once").click();
  await shows("The server has answered.");
  // In JSON, line breaks within strings are escaped, so `.*` can span the whole text. It shows
  // that the model was told of the refusal and then got the echo.
  expect(JSON.stringify(model.requests)).toMatch(/get-env is not allowed.*Echo: Ahoy/);
  expect(studio.log()).not.toContain("hidden-token");
});

test("a link offers a server, which is signed in to and stays so when its token expires", async () => {
  const { studio } = journey;
  // Base64 may contain `+`, `/` and `=`, which would not survive in a query as they are.
  const config = encodeURIComponent(btoa(JSON.stringify({ type: "http", url: guarded.url })));
  const link = `morvint://add-mcp-server?name=Docs&config=${config}`;
  // The link is an argument to another start of the host, yet the offer shows in the page that is
  // already open.
  await seeBriefly(page, "Prefilled Docs plugin", async () => studio.spawnHost([link]));
  await submitDialog();
  await shows("Tools will be listed once the server is connected.");
  // Visiting the noted address does what the user's browser would do, and completes the sign-in.
  await visit(await vi.waitUntil(() => readFileSync(join(studio.home, "opened"), "utf8").trim()));
  await shows("OAuth: connected");
  await consentFor("echo").waitFor();

  guarded.expireTokens();
  await page.reload();
  await consentFor("echo").waitFor();
  // The second grant is a refresh, so the expired token was renewed without sending the user to
  // sign in again.
  expect(guarded.grants).toEqual(["authorization_code", "refresh_token"]);
  await button("Disconnect").click();
  await shows("OAuth: not connected");
});

test("the catalog shows a program before it is added, and asks for a server's key", async () => {
  page = await journey.studio.open("/plugins");
  await button("Browse catalog").click();
  await page.getByLabel("Search catalog").fill("notes");
  await button("Add").click();
  // The user sees the very command that would run, with the title quoted because of its space.
  // Cancelling then leaves it out.
  await shows("TITLE='My notes' npx notes@1.0.0");
  await button("Cancel").click();

  await page.getByLabel("Search catalog").fill("keyed");
  await button("Add").click();
  await page.getByLabel("API key").fill(" key ");
  await button("Save & enable").click();
  await button("Edit Authorization").click();
  // The typed " key " was trimmed and given the entry's prefix "Bearer ".
  expect(await page.getByLabel("Value", { exact: true }).inputValue()).toBe("Bearer key");

  await button("Delete").click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  // `count` reads once and doesn't wait, so the list must be back on the page before the check
  // that Keyed is gone.
  await button("Browse catalog").waitFor();
  expect(await button("Open Keyed").count()).toBe(0);
});
