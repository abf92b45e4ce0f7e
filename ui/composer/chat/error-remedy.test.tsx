/*
 * Publishes an errored phase to a hosted chat and checks which button the error box offers for
 * that error text. In the first test the button is clicked and the chat is then compared with the
 * fields that the click should have changed. The second test covers errors that must leave the box
 * with nothing but its Close button.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import {
  answerNotApplied,
  approvalFailed,
  autoFindsNoModel,
  modelIsGone,
  needsBuildMode,
  providerIsGone,
} from "#bridge/shared/models/turn-errors.ts";
import { button, ComposerHost, message } from "../test-support/test-composer.tsx";

const model = (apiName: string, displayName: string) =>
  ({ apiName, displayName, type: "cloud" }) as const;

type Catalog = Record<string, ReturnType<typeof model>[]>;

// A row holds the error text, the button's name, the expected fields of the chat and, if needed, a
// catalog. An empty object matches whatever chat is found, so those rows check just that the
// button is there and can be clicked.
test.each<[string, string, object, Catalog?]>([
  ["Too long", "Start new chat", {}],
  [needsBuildMode("gemma3"), "Switch to Build mode", { chatMode: "build" }],
  [autoFindsNoModel, "Connect a model", {}],
  ["You exceeded your current quota.", "Use Free", { modelSelection: { name: "free" } }],
  ["Rate limit exceeded: free-models-per-day", "Connect a model", {}],
  [modelIsGone("auto"), "Use Free", { modelSelection: { name: "free" } }],
  [
    providerIsGone("auto"),
    "Use Own",
    { modelSelection: { provider: "custom::own" } },
    { "custom::own": [model("own", "Own")] },
  ],
])('after "%s" the chat offers "%s"', async (error, name, change, catalog) => {
  const host = new ComposerHost();
  host.messages = [message(9, "assistant", "")];
  const auto = [model("auto", "Auto"), model("free", "Free")];
  // Without a catalog in the row, auto is the sole provider, so "Use Free" appears because Auto is
  // the current model and is skipped.
  host.answer(languageModelContracts.getModelsByProviders, () => catalog ?? { auto });
  const { chatId } = await host.openChat("local-agent");
  host.machines.publishChat(chatId, { error, phase: "errored" });
  await button(name).click();
  await expect.poll(() => host.chats.find(({ id }) => id === chatId)).toMatchObject(change);
});

test.each([
  approvalFailed(9, "Server error (HTTP status 504)"),
  answerNotApplied("Server error (HTTP status 504)"),
  "The connection to the provider was lost.",
])('after "%s" the chat offers no step that would give the answer up', async (error) => {
  const host = new ComposerHost();
  host.messages = [message(9, "assistant", "")];
  const { chatId } = await host.openChat("local-agent");
  host.machines.publishChat(chatId, { error, phase: "errored" });
  const banner = page.getByTestId("chat-error-box");
  await expect.element(banner).toBeVisible();
  // The locator has to resolve to one element, so a second button beside Close would fail here
  // too.
  await expect.element(banner.getByRole("button")).toHaveAccessibleName("Close");
});
