/*
 * Runs axe-core against pages and open dialogs of the studio, in the light and the dark theme. One
 * window serves the whole run: setup seeds an app and keeps the window in `page`, and every test
 * moves that window on. A test first waits for text or focus that shows the state is reached, and
 * then expects `findViolations` to return an empty list. The last test works mostly by key, and
 * also checks where the focus lands when something opens or closes.
 */
import { AxeBuilder } from "@axe-core/playwright";
import type { Page } from "@playwright/test";
import { beforeAll, expect, test } from "vitest";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { see, startJourney } from "./journey.ts";

const service = new ModelService();
const model = new ScriptedModel(service, serveForTests(service));
const journey = startJourney(() => ({
  env: model.server.env,
  settings: { selectedModel: scriptedModelSelection, defaultChatMode: "build" },
}));

let page: Page;
let app: { id: number; chatId: number };
const button = (name: string | RegExp) => page.getByRole("button", { name });
const heading = (name: string) => page.getByRole("heading", { name, level: 1 });

beforeAll(async () => {
  const { studio } = journey;
  // A previewed app is not ours to check.
  app = await studio.seedIdleApp("Night Bus");
  page = await studio.window();
  // Colours that are still changing cannot be measured.
  await page.emulateMedia({ reducedMotion: "reduce" });
});

/** The window is never loaded anew, so it keeps the rules. To send them takes longer than to run them. */
let axeSource: string | undefined;

/** Runs every rule in the light theme, and the rule for colours again in the dark one. */
async function findViolations(): Promise<string[]> {
  const found: string[] = [];
  for (const theme of ["light", "dark"] as const) {
    await page.emulateMedia({ colorScheme: theme });
    // The theme's class reaches the page some time after the media change. Without this wait axe
    // could measure the colours of the theme before.
    await see(page.locator("html")).toContainClass(theme);
    // The legacy mode needs no second window, which the host would refuse.
    const axe = new AxeBuilder({ page, axeSource }).setLegacyMode().options({
      resultTypes: ["violations"],
      ...(theme === "dark" && { runOnly: ["color-contrast"] }),
    });
    const { violations } = await axe.analyze();
    // The first pass leaves the source undefined, so the builder injects its own copy of axe.
    // Later passes inject this tiny expression instead and use the axe already in the window. A
    // full page load would drop it, and the next analysis would fail.
    axeSource = "0";
    // One entry for each element, such as `dark, color-contrast: <button>`, so a failed comparison
    // names the theme, the rule and the markup.
    for (const { id, nodes } of violations)
      found.push(...nodes.map(({ html }) => `${theme}, ${id}: ${html}`));
  }
  return found;
}

// A row holds the path, the level 1 heading and a text that the main region shows once its content
// is there. The row for `/apps` relies on the app seeded in setup.
test.for([
  ["/", "Your workspace, in focus.", "Your apps"],
  ["/apps", "Projects", "Night Bus"],
  ["/templates", "Pick your default template", "React.js Template"],
  ["/library", "Library", "No items in your library yet."],
  ["/library/skills", "Skills", "xlsx"],
  ["/tasks", "Autonomous Missions", "No Autonomous Missions Found"],
  ["/planner", "Planner", "Backlog"],
  ["/settings", "Settings", "App Version"],
  ["/providers/openai", "Configure OpenAI", "Built-in"],
] as const)("%s has no violation", async ([path, title, loadedText]) => {
  await journey.studio.open(path);
  await heading(title).waitFor();
  await see(page.getByRole("main")).toContainText(loadedText);
  expect(await findViolations()).toEqual([]);
});

test("the keyboard leads from the gallery through a dialog to the chat and its versions", async () => {
  await journey.studio.open("/apps");
  await page.getByTestId("app-showcase-card-Night Bus").press("Enter");
  await heading("Night Bus").waitFor();
  // Focus falls back to the body when the focused element goes away, and a keyboard user would
  // then have to start from the top.
  await see(page.locator("body")).not.toBeFocused();
  expect(await findViolations()).toEqual([]);

  await button("More options").press("Enter");
  await page.getByRole("menu").waitFor();
  expect(await findViolations()).toEqual([]);
  await page.keyboard.press("Escape");
  await see(button("More options")).toBeFocused();
  await button("Rename app").hover();
  await see(page.getByRole("region", { name: "Tooltip" })).toHaveText("Rename app");
  expect(await findViolations()).toEqual([]);

  await button("Rename app").press("Enter");
  await see(page.getByRole("dialog").getByRole("textbox")).toBeFocused();
  expect(await findViolations()).toEqual([]);
  await page.keyboard.press("Escape");
  await see(button("Rename app")).toBeFocused();

  await journey.studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
  // The Markdown brings a heading, a task list, inline code and a code block before axe at once.
  model.stream(
    "#### Stops\n\n- [x] Read the `timetable`\n\n```ts\nconst stops = 3; // so far\n```\n",
  );
  const composer = page.getByRole("textbox", { name: "Message" });
  await composer.fill("List the stops");
  await composer.press("Enter");
  await page.getByText("so far").waitFor();
  await button("Stop generating").press("Enter");
  await see(page.getByText("Cancelled", { exact: true })).toHaveCount(2);
  await see(page.locator("body")).not.toBeFocused();
  expect(await findViolations()).toEqual([]);

  await button(/^1 version/).press("Enter");
  await see(page.getByRole("region", { name: "Version History" })).toContainText("Version 1");
  expect(await findViolations()).toEqual([]);
});
