import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { selectChat } from "#ui/base/chat-tabs/select-chat.ts";
import {
  button,
  ComposerHost,
  expectText,
  textFile,
  type,
} from "../test-support/test-composer.tsx";

/** The composer of one of two chats, and a function that shows one of them. */
async function openTwoChats() {
  const host = new ComposerHost();
  const { store, router, chatId: first } = await host.openChat();
  const { id: second } = host.addChat({ appId: host.app.id, chatMode: "ask" });
  const show = (chatId: number) =>
    selectChat({ store, router: router as never }, { chatId, appId: host.app.id });
  return { host, first, second, show };
}

const undo = () => userEvent.keyboard("{Control>}z{/Control}");

test("neither the text nor Undo brings anything from one chat into another", async () => {
  const { first, second, show } = await openTwoChats();
  await type("one");
  await userEvent.keyboard("{Control>}a{/Control}");
  show(second);
  await expectText("");
  await undo();
  await expectText("");
  await type("two");
  show(first);
  await expectText("one");
  await undo();
  await expectText("one");
  show(second);
  await expectText("two");
});

test("what is open over the composer closes with its chat", async () => {
  const { first, second, show } = await openTwoChats();
  const shown = page.getByRole("menu").or(page.getByRole("dialog"));
  const openers = [
    () => button(/^Chat mode/).click(),
    () => page.getByTestId("model-picker").click(),
    () => button("More actions").click(),
    async () => {
      await button("More actions").click();
      await page.getByRole("menuitem", { name: "Codebase context" }).click();
      await expect.element(page.getByRole("dialog")).toBeVisible();
    },
    async () => {
      await button("More actions").click();
      await page.getByRole("menuitem", { name: "Generate Image" }).click();
      await expect.element(page.getByRole("dialog")).toBeVisible();
    },
  ];
  for (const [index, open] of openers.entries()) {
    await open();
    await expect.element(shown.first()).toBeVisible();
    show(index % 2 === 0 ? second : first);
    await expect.element(shown).not.toBeInTheDocument();
  }
  await expect.element(button("Chat mode: Ask")).toBeVisible();
});

test("a prompt that is still being sent, and dropped files, stay with what they were meant for", async () => {
  const { host, first, second, show } = await openTwoChats();
  const mode = Promise.withResolvers<{ mode: "ask" }>();
  host.answer(chatContracts.classifyMode, () => mode.promise);
  await type("for one{Enter}");
  show(second);
  await type("for two");
  mode.resolve({ mode: "ask" });
  const [turn] = await host.machines.turns();
  expect(turn).toMatchObject({ chatId: first, prompt: "for one" });
  await expectText("for two");

  // Attachments are the window's, so the question about them stays, too.
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(textFile("a.txt"));
  document
    .querySelector("[data-composer-editor]")!
    .dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer }));
  await expect.element(page.getByRole("dialog", { name: "Attach file" })).toBeVisible();
  show(first);
  await page.getByRole("button", { name: /^Upload file to codebase/ }).click();
  await expect.element(page.getByText("a.txt")).toBeVisible();
});
