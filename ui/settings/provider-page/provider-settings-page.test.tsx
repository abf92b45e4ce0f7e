/*
 * Drives the provider page in a browser against `TestModelHost`, which plays the host: a test can
 * set its settings and environment, answer its contracts or make them throw, and take the calls
 * that it received. Each test opens the page for a provider id, works through labels and visible
 * text, and then checks what reached the host. Stored settings are mostly polled, since the page
 * may show a change before the host has it.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { TestModelHost } from "#ui/shared/models/test-support/test-model-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { ProviderSettingsPage } from "./provider-settings-page.tsx";
import "#ui/styles/base.css";

const open = (id: string) => renderWithToasts(() => <ProviderSettingsPage id={id} />);
/**
 * Exact, because "Delete" would otherwise match "Delete Tuned" as well.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const shows = (text: string | RegExp) => expect.element(page.getByText(text)).toBeVisible();
/**
 * A locator searches anew at each use, so this one constant serves all tests and still works after
 * the page has rendered again.
 */
const keyField = page.getByRole("textbox", { name: /API Key$/ });

test("a saved key overrides the environment's and spares one that another window saved", async () => {
  const host = new TestModelHost();
  host.envVars.OPENAI_API_KEY = "env-••••3456";
  await open("openai");
  await shows("env-••••3456");
  await button("API Key from Settings").click();
  await keyField.fill("two words");
  await button("Save Key").click();
  // The index counts from zero: in "two words" the letters t, w and o take 0 to 2, and the blank
  // is at 3.
  await shows(/invalid character at index 3 \(U\+0020\)/);

  const google = { apiKey: { value: "from-another-window" } };
  // Changed on the host behind the page's back, so a save built from an older copy of the settings
  // would drop `google`.
  host.settings = { ...host.settings, providerSettings: { google } };
  // Blanks around a key are trimmed, unlike the one inside "two words", which is refused.
  await keyField.fill(" sk-1234567890 ");
  await button("Save Key").click();
  await shows(/being overridden/);
  // This answer differs from the stored key, so seeing it proves that the text came from the
  // reveal call.
  host.answer(settingsContracts.revealProviderSetting, () => ({ apiKey: { value: "in-clear" } }));
  await button("Show API key").click();
  await shows("in-clear");
  await expect
    .poll(() => host.settings.providerSettings)
    .toEqual({
      google,
      openai: { apiKey: { value: "sk-1234567890" } },
    });

  await button("Delete").click();
  await shows(/currently active \(no settings key set\)/);
  // Deleting the key keeps the provider's entry. `toEqual` treats an `apiKey` that is undefined
  // like one that is absent.
  await expect.poll(() => host.settings.providerSettings).toEqual({ google, openai: {} });
});

test("a rejected key is saved only when the user keeps it", async () => {
  const host = new TestModelHost();
  host.answer(settingsContracts.validateProviderApiKey, () => {
    // The `Auth` kind makes the dialog speak of a rejected key; another error would count as a
    // check that did not complete.
    throw new VelkrinStudioError("Google said no.", ErrorKind.Auth);
  });
  await open("google");
  await keyField.fill("wrong");
  await button("Test Key").click();
  await shows("API key rejected");
  // A test saves nothing, so its dialog has no key to keep.
  expect(button("Keep invalid API key").query()).toBeNull();
  await button("Try another API key").click();
  await button("Save Key").click();
  await shows("Google said no.");
  await expect.poll(() => host.settings.providerSettings).toEqual({});

  await button("Keep invalid API key").click();
  await shows("AI access is ready");
  // One check for the test and one for the first save; keeping the key skips the third.
  expect(host.take(settingsContracts.validateProviderApiKey)).toHaveLength(2);
});

test("back from the provider's website, the user is pointed to Paste & Save", async () => {
  const host = new TestModelHost();
  host.accept(systemContracts.openExternalUrl, settingsContracts.validateProviderApiKey);
  // The newline shows that pasted text is trimmed, as the saved value below lacks it.
  const clipboard = vi.spyOn(navigator.clipboard, "readText").mockResolvedValue("pasted\n");
  onTestFinished(() => clipboard.mockRestore());
  await open("google");
  await shows("Create your API key with Google");
  await button("Setup API Key").click();
  expect(host.take(systemContracts.openExternalUrl)).toEqual(["https://keys.example"]);
  // Plays the user's return: after a click on the website button, the page waits for the window's
  // focus event.
  window.dispatchEvent(new Event("focus"));
  await shows(/^Copied your API key/);
  await button("Paste & Save").click();
  await shows("Setup Complete");
  await expect
    .poll(() => host.settings.providerSettings.google)
    .toEqual({ apiKey: { value: "pasted" } });
});

test.each([
  {
    id: "azure",
    fields: { "Resource Name": " mine " },
    secret: ["API Key", "a b", "key"],
    error: /Azure OpenAI API key contains an invalid character/,
    saved: { resourceName: "mine", apiKey: { value: "key" } },
  },
  {
    id: "vertex",
    fields: { "Project ID": " p ", Location: "global" },
    secret: ["Service Account JSON Key", "{", "{ }"],
    error: /Service account JSON is invalid/,
    saved: { projectId: "p", location: "global", serviceAccountKey: { value: "{ }" } },
  },
] as const)(
  "$id saves its fields once its secret is well formed",
  async ({ id, fields, secret, error, saved }) => {
    const host = new TestModelHost();
    const [label, malformed, wellFormed] = secret;
    await open(id);
    for (const [name, value] of Object.entries({ ...fields, [label]: malformed }))
      await page.getByLabelText(name).fill(value);
    await button("Save Settings").click();
    await shows(error);
    // The malformed secret holds back the valid fields too, so nothing is stored in part.
    expect(host.settings.providerSettings).toEqual({});
    // Only the secret is filled in again, so the next save relies on the other edits having
    // survived the failed one.
    await page.getByLabelText(label).fill(wellFormed);
    await button("Save Settings").click();
    await shows("Setup Complete");
    // What was entered shows before the host has it.
    await expect.poll(() => host.settings.providerSettings).toEqual({ [id]: saved });
  },
);

test("a key that can't be read now survives a change of the field beside it", async () => {
  const host = new TestModelHost();
  // The reply has a project but no service account key, so that field is empty although a key may
  // be stored.
  host.answer(settingsContracts.revealProviderSetting, () => ({ projectId: "p" }));
  await open("vertex");
  await page.getByLabelText("Location").fill("global");
  await button("Save Settings").click();
  await shows("Saved");
  // Strictly: a field without a value would remove the stored one.
  expect(host.take(settingsContracts.setUserSettings)).toStrictEqual([
    { providerSettings: { vertex: { location: "global" } } },
  ]);
});

test("a custom model is edited by its id, and the default model follows its new name", async () => {
  const selectedModel = { provider: "openai", name: "tuned", customModelId: 4 };
  const host = new TestModelHost({ selectedModel });
  host.accept(languageModelContracts.createCustomModel, languageModelContracts.deleteModel);
  await open("openai");
  await button("Edit Tuned").click();
  await page.getByLabelText("Model ID*").fill(" tuned-2 ");
  // As it is written in half of Europe.
  await page.getByLabelText("Context Window").fill("8.192");
  await button("Update Model").click();
  await shows("Custom model updated successfully!");
  // The dot in "8.192" is read as a thousands separator, which gives 8192, and the blanks around
  // the name are gone.
  expect(host.take(languageModelContracts.createCustomModel)).toEqual([
    { id: 4, providerId: "openai", apiName: "tuned-2", displayName: "Tuned", contextWindow: 8192 },
  ]);
  // The selection keeps its provider and id 4; only the name goes from "tuned" to "tuned-2".
  await expect
    .poll(() => host.settings.selectedModel)
    .toEqual({ ...selectedModel, name: "tuned-2" });

  await button("Delete Tuned").click();
  await button("Yes, delete it").click();
  await expect
    .poll(() => host.take(languageModelContracts.deleteModel))
    .toEqual([{ id: 4, providerId: "openai", modelApiName: "tuned" }]);
});
