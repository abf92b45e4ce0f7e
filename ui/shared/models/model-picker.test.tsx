/*
 * Drives the model picker in a real browser page against a test host, and reads the outcome from
 * the trigger's text and from the settings or chat that the host holds. Each test starts its own
 * host before rendering, then opens menus through a shared helper that clicks its way down by row
 * name. The last cases check the choice of provider icon without rendering anything.
 */
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { type Chat, chatContracts } from "#bridge/contracts/chat.ts";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { ModelPicker } from "./model-picker.tsx";
import { providerIconKind } from "./provider-icon.tsx";
import { TestModelHost } from "./test-support/test-model-host.ts";
import "#ui/styles/base.css";

const trigger = page.getByTestId("model-picker");
const item = (name: RegExp) => page.getByRole("menuitem", { name });
const gpt5 = { provider: "openai", name: "gpt-5.5" };
/**
 * Effort preferences are stored under a JSON array of provider, name and custom model id, which is
 * null for a catalog model.
 */
const gpt5Key = '["openai","gpt-5.5",null]';

function startHost() {
  const host = new TestModelHost({ providerSettings: { openai: { apiKey: { value: "k" } } } });
  host.answer(languageModelContracts.listOllamaModels, () => ({
    models: [{ provider: "ollama" as const, modelName: "qwen3:8b", displayName: "Qwen 3" }],
  }));
  return host;
}

async function openMenus(...names: RegExp[]) {
  // A menu that still closes would then take the pointer's one move to the next row for none.
  await expect.poll(() => page.getByRole("menu").elements()).toEqual([]);
  await trigger.click();
  for (const name of names) await item(name).click();
}

test("a click chooses the default model, and only the effort menu remembers an effort", async () => {
  const host = startHost();
  await renderInWindow(ModelPicker);
  await expect.element(trigger).toHaveTextContent("Model: Auto (Medium)");
  await openMenus(/^OpenAI/);
  // The host was given a key for OpenAI alone, so the other providers must not get a submenu.
  expect(item(/Google|Velkrin/).elements()).toEqual([]);
  await item(/^Tuned/).click();
  await expect.element(trigger).toHaveTextContent("Tuned (Medium)");
  await expect
    .poll(() => host.settings.selectedModel)
    .toEqual({
      provider: "openai",
      name: "tuned",
      customModelId: 4,
    });
  // A plain click on a row stores the model but writes no effort preference.
  await expect.poll(() => host.settings.modelEffortPreferences).toBeUndefined();

  await openMenus(/^OpenAI/);
  const row = await item(/^GPT 5/).findElement();
  // The chevron inside the row opens the effort menu, whereas a click elsewhere on the row would
  // choose the model at once.
  await userEvent.click(row.querySelector("[data-effort-chevron]")!);
  await page.getByRole("menuitemradio", { name: "High" }).click();
  await expect.element(trigger).toHaveTextContent("GPT 5 (High)");
  await expect
    .poll(() => host.settings)
    .toMatchObject({
      selectedModel: gpt5,
      modelEffortPreferences: { [gpt5Key]: "high" },
    });
});

// Enter takes the model with its current effort. The right arrow first moves into the effort menu,
// where Enter then takes Low.
test.each([
  ["{Enter}", "GPT 5 (Medium)"],
  ["{ArrowRight}{Enter}", "GPT 5 (Low)"],
])("%s on a row chooses %s", async (keys, text) => {
  startHost();
  await renderInWindow(ModelPicker);
  await openMenus(/^OpenAI/);
  (await item(/^GPT 5/).findElement()).focus();
  // Splits after each closing brace, so "{ArrowRight}{Enter}" is sent as two separate keys.
  for (const key of keys.split(/(?<=\})/)) {
    const before = document.activeElement;
    await userEvent.keyboard(key);
    // Waits until focus has moved, or the next key would still land on the old row.
    await expect.poll(() => document.activeElement).not.toBe(before);
  }
  await expect.element(trigger).toHaveTextContent(text);
});

test("in a chat that has started, the choice goes to the chat alone", async () => {
  const host = startHost();
  host.settings.modelEffortPreferences = { [gpt5Key]: "low" };
  const chat = { id: 3, modelSelection: null, messages: [{ id: 1 }] } as Chat;
  // Hands out a copy, so that the later change to the chat does not alter an answer already given.
  host.answer(chatContracts.getChat, () => ({ ...chat }));
  host.answer(chatContracts.updateChat, (change) => void Object.assign(chat, change));
  await renderInWindow(() => <ModelPicker chatId={3} />);
  await openMenus(/^OpenAI/, /^GPT 5/);
  // The chat had no selection of its own, so the effort comes from the preference remembered for
  // this model.
  await expect.poll(() => chat.modelSelection).toEqual({ ...gpt5, effortLevel: "low" });
  await expect.element(trigger).toHaveTextContent("GPT 5 (Low)");
  await expect.poll(() => host.settings.selectedModel.name).toBe("auto");
});

test("a local model is named before its server was asked for any", async () => {
  // The menu stays closed in this test, so the picker's opening handler never loads the local
  // list.
  startHost().settings.selectedModel = { provider: "ollama", name: "qwen3:8b" };
  await renderInWindow(ModelPicker);
  await expect.element(trigger).toHaveTextContent("Qwen 3 (Medium)");
});

test("a local model can be chosen without any key, also while the other server is down", async () => {
  const host = startHost();
  // Without any provider settings the cloud part shows its note, while the local submenu remains
  // usable.
  host.settings.providerSettings = {};
  await renderInWindow(() => <ModelPicker settingKey="routerModel" />);
  await openMenus(/^Local models/);
  await expect.element(page.getByText(/^No providers configured/)).toBeVisible();
  await expect.element(item(/^LM Studio Error loading/)).toBeVisible();
  await item(/^Ollama/).click();
  await item(/^Qwen 3/).click();
  await expect.element(trigger).toHaveTextContent("Qwen 3 (Medium)");
  // The setting key decides where the choice is written, and the default model stays as it was.
  await expect
    .poll(() => host.settings)
    .toMatchObject({
      routerModel: { provider: "ollama", name: "qwen3:8b" },
      selectedModel: { name: "auto" },
    });
});

// A provider that offers models of several makers gets the maker's icon when the model's name
// reveals it, as "z-ai/glm-5" gives "zai"; otherwise the provider's own kind is used.
test.each([
  ["bedrock", "us.anthropic.Claude-sonnet", "anthropic"],
  ["openrouter", "z-ai/glm-5", "zai"],
  ["openrouter", "openrouter/free", "openrouter"],
  ["custom::mine", "own", "custom"],
])("the icon of %s %s is %s", (providerId, apiName, kind) => {
  expect(providerIconKind({ providerId, apiName })).toBe(kind);
});
