/*
 * Tests the composer's plus menu in the browser: the dialog for context patterns, the list of
 * themes and the making of a theme. Each test gets its own ComposerHost, whose answers keep their
 * state in local variables, so the assertions can check what the host has stored and not only what
 * the page shows. The page is driven through choose, which walks the menu by item names.
 */
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { type AppChatContext, contextContracts } from "#bridge/contracts/context.ts";
import { type CustomThemeRecord, templateContracts } from "#bridge/contracts/template.ts";
import { button, ComposerHost, textFile } from "../test-support/test-composer.tsx";

const shows = (text: string | RegExp) => expect.element(page.getByText(text)).toBeVisible();

/**
 * The last name may be a submenu, which is then left open, as the call with "Themes" alone does.
 */
async function choose(...path: string[]): Promise<void> {
  await button("More actions").click();
  for (const name of path) await page.getByRole("menuitem", { name }).click();
}

test("context patterns that are added in quick succession are all kept; a refused one comes back", async () => {
  const host = new ComposerHost();
  host.settings.providerSettings = { auto: { apiKey: { value: "key" } } };
  let stored: AppChatContext = { contextPaths: [], smartContextAutoIncludes: [{ globPath: "x" }] };
  // Adds the counts that the stored entries lack. The default covers excludePaths, which is absent
  // until the first write.
  const counted = (entries: { globPath: string }[] = []) =>
    entries.map((entry) => ({ ...entry, files: 2, tokens: 30 }));
  // Holds back the writes until all include patterns are typed, so the later ones are added while
  // the first is still under way. Once resolved it stays so, and later writes pass at once.
  const firstWrite = Promise.withResolvers<void>();
  host.answer(contextContracts.getContextPaths, () => ({
    contextPaths: counted(stored.contextPaths),
    smartContextAutoIncludes: counted(stored.smartContextAutoIncludes),
    excludePaths: counted(stored.excludePaths),
  }));
  host.answer(contextContracts.setContextPaths, async ({ chatContext }) => {
    await firstWrite.promise;
    if (chatContext.excludePaths?.length) throw new Error("Not now");
    stored = chatContext;
  });
  await host.openChat();
  await choose("Codebase context");

  await page.getByLabelText("Include pattern", { exact: true }).click();
  // The second "a" and the blank pattern must add nothing, which leaves a and b in the order
  // typed.
  await userEvent.keyboard("a{Enter}b{Enter}a{Enter} {Enter}");
  firstWrite.resolve();
  await button("Remove x").click();
  await expect
    .poll(() => stored)
    .toEqual({
      contextPaths: [{ globPath: "a" }, { globPath: "b" }],
      smartContextAutoIncludes: [],
      excludePaths: [],
    });

  await page.getByLabelText("Exclude pattern").fill("dist/**");
  await userEvent.keyboard("{Enter}");
  await shows("Not now");
  await expect.element(page.getByLabelText("Exclude pattern")).toHaveValue("dist/**");
});

function hostWithThemes(count: number) {
  const host = new ComposerHost();
  const themes: CustomThemeRecord[] = [];
  // Ids count up from 1 and nothing is removed, so "Look 5" has id 5 and is chosen as "custom:5".
  const add = (name: string) => {
    const times = { createdAt: new Date(), updatedAt: new Date() };
    themes.push({ id: themes.length + 1, name, description: null, prompt: "", ...times });
    return themes.at(-1)!;
  };
  for (let number = 1; number <= count; number++) add(`Look ${number}`);
  const app = { themeId: null as string | null };
  host.answer(templateContracts.getCustomThemes, () => [...themes]);
  host.answer(templateContracts.createCustomTheme, ({ name }) => add(name));
  host.answer(templateContracts.getAppTheme, () => app.themeId);
  host.answer(templateContracts.setAppTheme, ({ themeId }) => void (app.themeId = themeId));
  host.answer(templateContracts.getThemeGenerationModelOptions, () => [{ id: "m", label: "M" }]);
  host.answer(templateContracts.saveThemeImage, ({ filename }) => ({ path: filename }));
  host.accept(templateContracts.cleanupThemeImages);
  return { host, app };
}

test("the menu shows four custom themes, the chosen one first", async () => {
  const { host, app } = hostWithThemes(6);
  await host.openChat();
  await choose("Themes", "More themes");
  await button("Look 5").click();
  await expect.poll(() => app.themeId).toBe("custom:5");

  await choose("Themes");
  const options = page.getByRole("menuitemradio");
  // Waits for the menu to show the choice, since the reading of all options below does not retry.
  // Index 0 is the entry for no theme.
  await expect.element(options.nth(1)).toBeChecked();
  expect(options.elements().map((option) => option.textContent)).toEqual([
    "No Theme",
    ...[5, 1, 2, 3].map((number) => `Look ${number}`),
  ]);
  await options.first().click();
  await expect.poll(() => app.themeId).toBeNull();
});

test("a generated theme becomes the app's, and its reference images are removed from the host", async () => {
  const { host, app } = hostWithThemes(0);
  // Puts the paths it was given into the prompt, so the saved prompt shows which images reached
  // the generator.
  host.answer(templateContracts.generateThemePrompt, ({ imagePaths }) => ({
    prompt: `Like ${imagePaths.join()}`,
  }));
  await host.openChat();
  await choose("Themes", "New Theme");
  await page.getByRole("tab", { name: "AI-Powered Generator" }).click();
  await expect.element(button("Generate Theme Prompt")).toBeDisabled();

  const images = ["a", "b", "c", "d", "e"].map(
    (name) => new File(["x"], name, { type: "image/png" }),
  );
  // Six files against a limit of five: e is skipped, notes.txt is turned down as no image, and a
  // to d remain, hence 4 of 5.
  await page.getByTestId("theme-image-input").upload([textFile("notes.txt"), ...images]);
  await shows("Only 5 images can be added. 1 file was skipped.");
  await shows(/"notes.txt" is not a valid image/);
  await shows("4 / 5 images");
  await button("Generate Theme Prompt").click();
  await page.getByRole("textbox", { name: "Theme Name" }).fill(" Mine ");
  await button("Save Theme").click();

  await expect.poll(() => app.themeId).toBe("custom:1");
  expect(host.take(templateContracts.createCustomTheme)).toEqual([
    { name: "Mine", prompt: "Like a,b,c,d" },
  ]);
  await expect
    .poll(() => host.take(templateContracts.cleanupThemeImages))
    .toEqual([{ paths: ["a", "b", "c", "d"] }]);
});
