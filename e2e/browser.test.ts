/*
 * Tests the browser panel, first steered by the agent, then by the user, and last through an
 * external extension. The page under test is drawn on a canvas, so its elements cannot be looked
 * up: clicks go to computed positions, and results are read from the title in the footer, from a
 * pixel, or from the requests the server received. The tests run in order and share one page. The
 * first creates the chat and a recipe, the second signs in by hand, and the third restarts the
 * studio and expects that sign-in to be kept.
 */
import type { Page } from "@playwright/test";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { TestExtension } from "#host/agent/browser/test-support/test-extension.ts";
import { recipeFingerprint } from "#host/agent/browser/recipes/store.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { website, websiteRows } from "#testing/services/website.ts";
import { startJourney } from "./journey.ts";
import { waitUntil } from "./studio.ts";

const models = new ModelService({ chunkSize: 200 });
/**
 * One server plays both the model and the website, so `site` addresses and the model share a port.
 */
const server = serveForTests(models, website);
const model = new ScriptedModel(models, server);
/**
 * Port 0 lets the system choose a free one. The last test reads the extension's port from the log.
 */
const journey = startJourney(() => ({
  env: { ...server.env, MORVINT_TESSORIN_MCP_PORT: "0", MORVINT_TESSORIN_EXTENSION_PORT: "0" },
  settings: { selectedModel: scriptedModelSelection, enableAppBlueprint: false },
}));

let page: Page;
let chatPath: string;
const site = (path = "") => `${server.url}/site/${path}`;
const button = (name: string) => page.getByRole("button", { name, exact: true });
const canvas = () => page.getByTestId("browser-page").locator("canvas");
const address = () => page.getByRole("combobox", { name: "Browser address" });
const showsTitle = (title: string) =>
  page.locator("footer").getByText(title, { exact: true }).waitFor();
const run = (tool: string, args: object = {}) => ({
  tools: { browser_automation: { action: "run", tool, args } },
});

/**
 * Rows are 40 pixels high and are clicked in the middle: the row with index 2 is hit at 2 * 40 +
 * 20 = 100. This holds only while the page is scrolled to the top.
 */
const clickRow = (name: (typeof websiteRows)[number]) =>
  canvas().click({ position: { x: 250, y: websiteRows.indexOf(name) * 40 + 20 } });

/** Red, green and blue, each 0 or 1, of a pixel beside the page's controls. */
const pixel = (target = canvas()) =>
  target.evaluate((element: HTMLCanvasElement) => {
    // Rounding turns each channel into 0 or 1, so small differences in drawing do not matter.
    // White gives `111` and pure red gives `100`.
    const { data } = element.getContext("2d", { alpha: false })!.getImageData(320, 100, 1, 1);
    return Array.from(data.slice(0, 3), (value) => Math.round(value / 255)).join("");
  });
const showsColor = (color: string, target = canvas()) =>
  expect.poll(() => pixel(target)).toBe(color);

/**
 * Escape closes the suggestions, so that Enter takes the address as typed.
 */
async function visit(url: string): Promise<void> {
  await address().fill(url);
  await address().press("Escape");
  await address().press("Enter");
}

async function otherWindow(path: string): Promise<Page> {
  const find = () => journey.studio.windows().find((one) => one.url().includes(path));
  await waitUntil(`a window shows ${path}`, () => find() !== undefined);
  return find()!;
}

/**
 * The answer must be a text the chat does not show yet, or the wait would end at once.
 */
async function send(prompt: string, answer: string): Promise<void> {
  const composer = page
    .getByTestId("chat-input-container")
    .getByRole("textbox", { name: "Message" });
  await composer.fill(prompt);
  await composer.press("Enter");
  // The first turn also starts the browser.
  await page.getByText(answer).waitFor();
}

test("the agent opens the panel, signs in, and replays that as a recipe", async () => {
  const { studio } = journey;
  const { appId } = await studio.request(appContracts.createChatProject, { name: "Errands" });
  const chatId = await studio.request(chatContracts.createChat, appId);
  chatPath = `/chat?id=${chatId}&appId=${appId}`;
  page = await studio.open(chatPath);

  // The numbers point into the elements listed by `read_page`: 0 is the name field and 3 gets the
  // click that signs in. The text given to `done` names the recipe, and the fingerprint below is
  // built from that name and the host.
  model.reply(
    run("go_to_url", { url: site() }),
    run("read_page"),
    run("input", { index: 0, text: "Ada" }),
    run("click", { index: 3 }),
    run("done", { text: "Sign in", success: true }),
    "You are signed in.",
  );
  await send("Sign me in", "You are signed in.");
  await showsTitle("Welcome Ada (free)");

  const fingerprint = recipeFingerprint("Sign in", "127.0.0.1");
  // The recipe was recorded with Ada. `input_1` stands for the text typed there, so the replay
  // signs in as Grace.
  model.reply(
    run("run_recipe", { fingerprint, variables: { input_1: "Grace" } }),
    run("click", { index: 3 }),
    "Replayed.",
  );
  await send("Now as Grace", "Replayed.");
  await showsTitle("Welcome Grace (free)");
  await page.getByRole("region", { name: "Tessorin map" }).getByText("Sign in elsewhere").waitFor();
  expect(await address().inputValue()).toBe(site("sign-in"));
});

test("the user clicks, scrolls, types, copies, chooses and signs in", async () => {
  await visit(site());
  await showsTitle("Start");
  await showsColor("111");
  await clickRow("paint");
  await showsColor("100");

  await page.mouse.wheel(0, 300);
  await showsTitle("Scrolled");
  // Scrolls back by twice the distance, which surely ends at the top, where `clickRow` aims
  // correctly again.
  await page.mouse.wheel(0, -600);
  await showsTitle("Start");

  await clickRow("name");
  await page.keyboard.type("Lix");
  await page.keyboard.press("Backspace");
  // `insertText` sends the character without key events, unlike `type`. The field goes from Lix to
  // Li to Liü.
  await page.keyboard.insertText("ü");
  await showsTitle("Name Liü");
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+c");
  // The copy passes from the embedded page to the system clipboard, so it may arrive late and is
  // polled for.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe("Liü");
  await page.evaluate(() => navigator.clipboard.writeText("Lin"));
  // The text is still selected from Control+a, so the paste replaces it all.
  await page.keyboard.press("Control+v");
  await showsTitle("Name Lin");

  await clickRow("plan");
  // The choice is made in a real `select` element that the studio puts into its own page, as a
  // canvas has no list to open.
  await page.locator("[data-testid=browser-page] select:open").waitFor({ state: "attached" });
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await showsTitle("Plan pro");

  // The page waits behind another tab, with what was typed.
  await button("Files").click();
  await page.getByRole("button", { name: /^Browser/ }).click();
  await showsTitle("Plan pro");
  await showsColor("100");

  await clickRow("ask");
  const box = await otherWindow("/box/");
  // The window closes on this click, and Playwright may then report an error although the click
  // went through. The title below shows whether it did.
  await box
    .getByRole("button", { name: "OK" })
    .click()
    .catch(() => {});
  await showsTitle("Sure true");

  await clickRow("popup");
  const popup = await otherWindow("/view-window/");
  // The title names the host and port before the page's own title, so the user can tell whose
  // window it is.
  await expect.poll(() => popup.title()).toMatch(/^127\.0\.0\.1:\d+ – Consent$/);
  await showsColor("111", popup.locator("canvas"));
  await popup.mouse.click(100, 20).catch(() => {});
  await showsTitle("Allowed");
  await waitUntil("the page's window closes", () => popup.isClosed());

  await clickRow("password");
  // The line break presses Enter and sends the form. The name Lin and the plan pro come from the
  // steps above.
  await page.keyboard.type("secret\n");
  await showsTitle("Welcome Lin (pro)");
  expect(server.requests.findLast(({ method }) => method === "POST")?.body).toContain("=secret&");
});

test("the extension runs the agent's steps, and the bridge and the sign-in outlast a restart", async () => {
  const { studio } = journey;
  await studio.open("/settings");
  await page.getByRole("button", { name: "Web Automation" }).click();
  await page.getByRole("switch", { name: "Use external browser session" }).click();
  await page.getByText("Waiting for the Tessorin browser extension…").waitFor();

  await studio.quit();
  await studio.launch();
  page = await studio.open(chatPath);
  await page.getByRole("button", { name: /^Browser/ }).click();
  await showsTitle("Start");

  // The last match belongs to the latest start. Earlier ones in the log name ports that are closed
  // by now.
  const [, port = ""] = [...studio.log().matchAll(/ and ws:\/\/127\.0\.0\.1:(\d+)/g)].at(-1) ?? [];
  const extension = await TestExtension.connect(port);
  model.reply(run("go_to_url", { url: site("cookies") }), "Opened in your browser.");
  await send("Use my own browser", "Opened in your browser.");
  expect(extension.calls).toMatchObject([{ tool: "go_to_url", args: { url: site("cookies") } }]);
  // The panel mirrors the page, once.
  await showsTitle("Cookies: user=Lin");
  // One request in all: the step is not fetched a second time for the panel. The cookie shown in
  // the title comes from the sign-in before the restart.
  expect(server.requests.filter(({ path }) => path === "/site/cookies")).toHaveLength(1);

  await button("Close browser panel").click();
  await canvas().waitFor({ state: "detached" });
  expect(await studio.quit()).toBe(0);
});
