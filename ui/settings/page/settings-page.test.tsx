/*
 * Drives the settings page in a real browser against test hosts that stand in for the backend.
 * Each browser test scripts the host's answers first, then opens one section through `open`, which
 * puts the section into a fresh store before rendering. From there it acts through roles and
 * labels, and checks both what the page shows and which calls reached the host. The first test
 * renders nothing: it compares the table of rows with the search index.
 */
import { createStore } from "jotai";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestModelHost } from "#ui/shared/models/test-support/test-model-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { settingsSearchIndex } from "#ui/base/settings-page/search-index.ts";
import { SettingsSectionId } from "#ui/base/settings-page/sections.ts";
import { activeSettingsSectionAtom } from "#ui/base/settings-page/active-section.ts";
import { sectionRows } from "./sections.ts";
import { SettingsPage } from "./settings-page.tsx";
import "#ui/styles/base.css";

const button = (name: string | RegExp) => page.getByRole("button", { name });
const dialog = page.getByRole("dialog");

/**
 * A new store for each call keeps the chosen section of one test out of the next.
 */
function open(section: SettingsSectionId) {
  const store = createStore();
  store.set(activeSettingsSectionAtom, section);
  return renderWithToasts(SettingsPage, { store });
}

test("the search leads to every row that has an anchor", () => {
  // Each row is a pair of a control and an optional anchor. A row without an anchor yields an
  // empty array, which `flatMap` drops, so it isn't expected in the index.
  const anchors = Object.entries(sectionRows).flatMap(([sectionId, rows]) =>
    rows.flatMap(([, id]) => (id ? [expect.objectContaining({ id, sectionId })] : [])),
  );
  // The check goes one way: the index may hold further entries, but an anchor missing from it, or
  // listed under another section, fails.
  expect(settingsSearchIndex).toEqual(expect.arrayContaining(anchors));
});

test("a custom provider is added, edited and deleted among those that can be set up", async () => {
  const host = new TestModelHost();
  const { createCustomProvider, editCustomProvider, deleteCustomProvider } = languageModelContracts;
  const builtIn = host.providers;
  // Plays the backend: the ID "taken" is refused, and another ID gets the prefix, so "mine" is
  // stored as "custom::mine". Setting `MY_KEY` at the same time is what lets the new provider show
  // as ready.
  host.answer(createCustomProvider, (input) => {
    if (input.id === "taken") throw new Error("It exists already");
    const provider = { ...input, id: `custom::${input.id}`, type: "custom" as const };
    host.providers = [...builtIn, provider];
    host.envVars = { MY_KEY: "k" };
    return provider;
  });
  host.accept(editCustomProvider);
  // Putting the built-in list back makes the provider vanish when the page reads the list again.
  host.answer(deleteCustomProvider, () => void (host.providers = builtIn));
  await open(SettingsSectionId.providers);
  // This wait has to come first. `elements()` below doesn't retry, so on a list that hasn't loaded
  // yet the check for absent providers would pass without proving anything.
  await expect.element(button(/^OpenAI Needs Setup/)).toBeVisible();
  expect(button(/Ollama|Velkrin/).elements()).toEqual([]);

  await button(/^Add custom provider/).click();
  // The first attempt uses the refused ID. The spaces around `MY_KEY` must not keep the provider
  // from being ready, although the host knows the variable without them.
  const fields = {
    "Provider ID": "taken",
    "Display Name": "Mine",
    "API Base URL": "http://a/v1",
    "Environment Variable (Optional)": " MY_KEY ",
  };
  for (const [label, value] of Object.entries(fields)) await page.getByLabelText(label).fill(value);
  await button("Add Provider").click();
  await expect.element(dialog.getByRole("alert")).toHaveTextContent("It exists already");
  // The dialog is still open after the error and has kept the other fields, so correcting the ID
  // is enough. Its spaces must be gone too, as the later calls expect "mine".
  await page.getByLabelText("Provider ID").fill(" mine ");
  await button("Add Provider").click();
  await expect.element(button(/^Mine Ready/)).toBeVisible();

  await page.getByTestId("edit-custom-provider").click();
  // A variable of nothing but spaces counts as none: the expected edit below has no such field.
  await page.getByLabelText("Environment Variable (Optional)").fill(" ");
  await button("Update Provider").click();
  await expect.element(dialog).not.toBeInTheDocument();
  // An edit names the provider by its bare ID "mine", while the deletion further down sends the
  // full "custom::mine".
  expect(host.take(editCustomProvider)).toEqual([
    { id: "mine", name: "Mine", apiBaseUrl: "http://a/v1" },
  ]);

  await page.getByTestId("delete-custom-provider").click();
  await dialog.getByRole("button", { name: "Delete Provider" }).click();
  await expect.element(page.getByText("Mine")).not.toBeInTheDocument();
  expect(host.take(deleteCustomProvider)).toEqual([{ providerId: "custom::mine" }]);
});

test("a reset runs once after its confirmation, and can be tried again after a failure", async () => {
  const host = new TestModelHost();
  // The test settles this promise itself, which holds the reset in progress long enough to see the
  // disabled button.
  const reset = Promise.withResolvers<string[]>();
  host.answer(systemContracts.resetAll, () => reset.promise);
  await open(SettingsSectionId.dangerZone);
  await button("Reset Everything").click();
  // The first click has merely opened the confirmation; nothing may reach the host before the
  // second one.
  expect(host.take(systemContracts.resetAll)).toEqual([]);
  // The page's own button has the same name, so the search is limited to the dialog.
  await dialog.getByRole("button", { name: "Reset Everything" }).click();
  await expect.element(dialog.getByRole("button", { name: "Resetting..." })).toBeDisabled();
  // After the failure the dialog closes and the page's button works again, which is what makes
  // another try possible.
  reset.reject(new Error("A folder is in use"));
  await expect.element(page.getByText("A folder is in use")).toBeVisible();
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(button("Reset Everything")).toBeEnabled();
});

test("after a reset there is nothing to do but to restart", async () => {
  const host = new TestModelHost();
  // The answer lists the folders that could not be deleted. The reset still counts as successful,
  // and the page names the folder that is left.
  host.answer(systemContracts.resetAll, () => ["/mnt/disk/shop"]);
  host.answer(systemContracts.restartVelkrinStudio, () => {});
  await open(SettingsSectionId.dangerZone);
  await button("Reset Everything").click();
  await dialog.getByRole("button", { name: "Reset Everything" }).click();
  await expect.element(page.getByText("Successfully reset everything")).toBeVisible();
  await expect.element(page.getByText(/could not be deleted: .*shop/)).toBeVisible();
  // Escape must not take the restart away: the button is clicked right after it.
  await userEvent.keyboard("{Escape}");
  await button("Restart").click();
  expect(host.take(systemContracts.restartVelkrinStudio)).toHaveLength(1);
});
