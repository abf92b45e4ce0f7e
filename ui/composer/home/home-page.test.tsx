/*
 * Runs the home page in a browser against a simulated host and follows a prompt from the editor to
 * its result. Some tests replace the first prompt flow's send to look at the submitted event
 * alone, others use the real provider and count host calls. Promises that are rejected or held
 * open by hand produce failures and late answers. The last test checks how a project name is cut
 * from a prompt.
 */
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { templateContracts } from "#bridge/contracts/template.ts";
import { readDraft, readDraftAttachments } from "#ui/shared/drafts.ts";
import { FirstPromptController } from "#ui/shared/first-prompt/controller.ts";
import { FirstPromptProvider } from "#ui/shared/first-prompt/provider.tsx";
import { FirstPromptContext } from "#ui/shared/first-prompt/use-first-prompt.ts";
import { openChatTabsAtom } from "#ui/base/state/chat-tabs.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import {
  homeActionTypeAtom,
  homeChatInputValueAtom,
  homeSelectedAppAtom,
} from "#ui/base/state/composer.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import {
  attach,
  button,
  ComposerHost,
  expectText,
  textFile,
  type,
} from "../test-support/test-composer.tsx";
import { HomePage } from "./home-page.tsx";
import { chatProjectNameFromPrompt } from "./use-home-submit.ts";

/**
 * Opens the page with a controller whose send is replaced, so a submission is recorded and goes no
 * further. Waiting for the model picker keeps a test from typing before the page is ready.
 */
async function openHome(host: ComposerHost, store = createStore()) {
  const flow = new FirstPromptController();
  const send = vi.spyOn(flow, "send").mockReturnValue(true);
  const window = await host.render(
    () => (
      <FirstPromptContext value={flow}>
        <HomePage />
      </FirstPromptContext>
    ),
    { store },
  );
  await expect.element(page.getByTestId("model-picker")).toBeVisible();
  return { ...window, send };
}

test("a prompt creates an app, unless it is a question or the user chose an app", async () => {
  const host = new ComposerHost();
  host.settings.enableSelectAppFromHomeChatInput = true;
  const { id, name } = host.addApp({ name: "Chats", isDefaultChatProject: true });
  const { send, store } = await openHome(host);
  // Compares just the given fields of the latest event, and polls because submitting may take a
  // moment after the key.
  const expectSubmitted = (payload: object) =>
    expect.poll(() => send.mock.lastCall?.[0]).toMatchObject({ type: "SUBMIT", payload });

  // The spaces around the text must be gone from the submitted prompt.
  await type(" An idea {Enter}");
  await expectSubmitted({
    prompt: "An idea",
    selectedApp: undefined,
    chatMode: "local-agent",
    isChatModeExplicit: false,
  });

  await button("Chat mode: Agent").click();
  await page.getByRole("menuitemradio", { name: /^Ask/ }).click();
  await expect.element(button("Chat mode: Ask")).toBeVisible();
  await type("{Enter}");
  // A question goes to the default chat project instead of a new app, and the mode now counts as
  // the user's own choice.
  await expectSubmitted({ selectedApp: { id, name }, chatMode: "ask", isChatModeExplicit: true });

  // The mode is still Ask, yet the chosen app takes precedence over the chat project.
  store.set(homeSelectedAppAtom, host.app);
  await type("{Enter}");
  await expectSubmitted({ selectedApp: { id: host.app.id } });
});

test("a prompt continues in an app whose set-up failed, until the user opens that app", async () => {
  const host = new ComposerHost();
  host.settings.selectedThemeId = "plain";
  host.settings.selectedModel = { provider: "ollama", name: "qwen3:8b" };
  host.answer(languageModelContracts.getProviders, () => [
    { id: "ollama", name: "Ollama", type: "local" as const },
  ]);
  const created = host.addApp({ name: "Shop" });
  host.answer(appContracts.createApp, () => ({
    app: { ...created, resolvedPath: "/shop" },
    chatId: 7,
  }));
  // The app already exists when its theme fails, which leaves the set-up half done.
  host.answer(templateContracts.setAppTheme, () => Promise.reject(new Error("Disk full")));
  const { store } = await host.render(() => (
    <FirstPromptProvider>
      <HomePage />
    </FirstPromptProvider>
  ));
  // Taking the calls also empties the record, so the numbers stand for one Enter each. The theme
  // is polled first because it is set after the app is created; by then the number of created apps
  // is final.
  const expectCalls = async (themes: number, apps: number) => {
    await expect.poll(() => host.take(templateContracts.setAppTheme)).toHaveLength(themes);
    expect(host.take(appContracts.createApp)).toHaveLength(apps);
  };
  await type("A shop{Enter}");
  await expectCalls(1, 1);
  await type("{Enter}");
  // The retry sets the theme again but reuses the app from the first attempt.
  await expectCalls(1, 0);
  // Selecting the app stands for opening it, after which the same prompt makes a new one.
  store.set(selectedAppIdAtom, created.id);
  await type("{Enter}");
  await expectCalls(1, 1);
});

// Choosing a model must finish the setup in both cases, but only a prompt with words leads to an
// app.
test.each([
  ["", 0],
  ["A shop", 1],
])("a local model ends the setup, and builds the prompt %j", async (prompt, apps) => {
  const host = new ComposerHost();
  const models = [{ provider: "ollama" as const, modelName: "qwen3:8b", displayName: "Qwen 3" }];
  host.answer(languageModelContracts.listOllamaModels, () => ({ models }));
  host.answer(languageModelContracts.getProviders, () => [
    { id: "ollama", name: "Ollama", type: "local" as const },
  ]);
  await host.render(() => (
    <FirstPromptProvider>
      <HomePage />
    </FirstPromptProvider>
  ));
  await type(prompt);
  await button("Connect AI to build — takes a minute").click();
  await page.getByRole("button", { name: /^Ollama: Qwen 3/ }).click();
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  await expect.poll(() => host.take(appContracts.createApp)).toHaveLength(apps);
});

test("research keeps its prompt after a failure, and makes one project for two Enters", async () => {
  const host = new ComposerHost();
  const store = createStore();
  // The action is set before rendering, so the page opens with it.
  store.set(homeActionTypeAtom, "research");
  host.answer(appContracts.createChatProject, () => Promise.reject(new Error("Disk full")));
  const { address } = await openHome(host, store);
  await attach(textFile("notes.txt"));
  await type("Ferries. When do they run?{Enter}");
  await expect.element(page.getByText("Disk full")).toBeVisible();
  await expectText("Ferries. When do they run?");
  // Drops the failed call, so that the later check sees only those of the second attempt.
  host.take(appContracts.createChatProject);

  // Held open so that both Enters and the late dictation happen while the project is still being
  // created.
  const created = Promise.withResolvers<{ appId: number }>();
  host.answer(appContracts.createChatProject, () => created.promise);
  await type("{Enter}{Enter}");
  // The end of a dictation arrives after the prompt was sent.
  store.set(homeChatInputValueAtom, (text) => `${text} And back?`);
  created.resolve({ appId: 5 });

  const [turn] = await host.machines.turns();
  expect(turn).toMatchObject({
    prompt: "Ferries. When do they run?",
    attachments: [{ name: "notes.txt" }],
  });
  // One entry proves that the second Enter made no project. The name is the first sentence, while
  // the turn keeps the whole prompt.
  expect(host.take(appContracts.createChatProject)).toEqual([{ name: "Ferries" }]);
  await expect.poll(address).toBe(`/chat?id=${turn?.chatId}&appId=5`);
  // Only the words that were sent are removed, so what was added meanwhile stays.
  await expectText("And back?");
});

test("a new chat project keeps in its composer what its name does not hold", async () => {
  const host = new ComposerHost();
  const store = createStore();
  store.set(homeActionTypeAtom, "chatProject");
  host.answer(appContracts.createChatProject, () => ({ appId: 5 }));
  const { address } = await openHome(host, store);
  await attach(textFile("menu.txt"));
  await type("Wedding of Lena. Write the offer.{Enter}");
  await expect.poll(address).toMatch(/^\/chat/);
  // The draft is stored under the id of the new chat, the only key here.
  const [chatId] = store.get(chatDraftInputsAtom).keys();
  expect(readDraft(store, chatId!)).toMatchObject({
    text: "Wedding of Lena. Write the offer.",
    attachments: [{ file: { name: "menu.txt" } }],
  });
  // The key null holds the files of the home composer; they have moved to the chat and must not
  // stay behind.
  expect(readDraftAttachments(store, null)).toEqual([]);
});

test("a new project does not take the user from the page to which he has gone", async () => {
  const host = new ComposerHost();
  const store = createStore();
  store.set(homeActionTypeAtom, "research");
  const created = Promise.withResolvers<{ appId: number }>();
  host.answer(appContracts.createChatProject, () => created.promise);
  const { address, router } = await openHome(host, store);
  await type("Ferries{Enter}");
  // The user leaves before the project exists. The turn must still be sent and its tab opened, but
  // the address must stay.
  await router.navigate({ to: "/library" });
  created.resolve({ appId: 5 });
  const [turn] = await host.machines.turns();
  expect(store.get(openChatTabsAtom)).toEqual([turn?.chatId]);
  expect(address()).toBe("/library");
});

test("an idea fills the composer, the strip holds ten apps, and the consent is stored", async () => {
  const host = new ComposerHost();
  host.addApp({ name: "Chats", isDefaultChatProject: true });
  // Together with the chat project these are more than ten entries, while the strip is expected to
  // show exactly ten cards.
  for (let number = 0; number < 10; number++) host.addApp({ name: `App ${number}` });
  const { address, send } = await openHome(host);

  // An idea has no fixed label, so it is found as the element before "More ideas".
  (button("More ideas").element().previousElementSibling as HTMLElement).click();
  await expect.element(button("Send message")).toBeEnabled();
  expect(send).not.toHaveBeenCalled();
  await button("Connect AI to build — takes a minute").click();
  // The chosen idea travels with the setup, so the prompt is not lost while a provider is
  // connected.
  expect(send.mock.lastCall).toMatchObject([
    { type: "ARM_FOR_SETUP", payload: { prompt: expect.stringMatching(/^Build an? /) } },
  ]);

  await button("Reject").click();
  await expect.poll(() => host.settings.telemetryConsent).toBe("opted_out");
  expect(page.getByTestId(/^app-showcase-card-/).elements()).toHaveLength(10);
  await button("See more").click();
  await expect.poll(address).toBe("/apps");
});

// White space shrinks to single spaces and the name ends with the first sentence. The dot in
// "20.1" ends none, as no space follows it. Seventy letters become 57 and an ellipsis.
test.each([
  ["  Two\n words. More", "Two words"],
  ["Compare Node.js 20.1 with 22? Yes", "Compare Node.js 20.1 with 22"],
  ["...", "..."],
  ["", "Untitled"],
  ["x".repeat(70), `${"x".repeat(57)}…`],
])("the prompt %j names the project %j", (prompt, name) => {
  expect(chatProjectNameFromPrompt(prompt)).toBe(name);
});
