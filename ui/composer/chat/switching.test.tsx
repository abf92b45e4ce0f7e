/// <reference types="@vitest/browser-playwright" />
import { expect, onTestFinished, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { type ChatMessage, chatContracts } from "#bridge/contracts/chat.ts";
import { openChatTabsAtom } from "#ui/base/state/chat-tabs.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { selectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { speechRuntime } from "../voice/speech-runtime.ts";
import {
  button,
  ComposerHost,
  expectText,
  message,
  textFile,
  type,
} from "../test-support/test-composer.tsx";

/** The composer of one of two chats, and a function that shows one of them. */
async function openTwoChats(messages: ChatMessage[] = []) {
  const host = new ComposerHost();
  host.messages = messages;
  host.files = ["src/App.tsx"];
  const { store, router, chatId: first } = await host.openChat();
  // Same app, but another mode than the first chat, so that a check of the mode button can tell
  // which of the two is shown.
  const { id: second } = host.addChat({ appId: host.app.id, chatMode: "ask" });
  const show = (chatId: number) =>
    selectChat({ store, router: router as never }, { chatId, appId: host.app.id });
  return { host, store, first, second, show };
}

const undo = () => userEvent.keyboard("{Control>}z{/Control}");

test("neither the text nor Undo brings anything from one chat into another", async () => {
  const { first, second, show } = await openTwoChats();
  await type("one");
  // Leaves all text selected at the switch, so a selection or an undo history that was carried
  // over would show in the steps below.
  await userEvent.keyboard("{Control>}a{/Control}");
  show(second);
  await expectText("");
  await undo();
  await expectText("");
  await type("two");
  show(first);
  await expectText("one");
  // On return there is nothing to undo either: if the typing of "one" were still in the history,
  // the editor would now be empty.
  await undo();
  await expectText("one");
  show(second);
  await expectText("two");
});

test("a selection, a menu and a word that is being composed end with their chat", async () => {
  const { store, first, second, show } = await openTwoChats();
  // With equal drafts the switch brings no change of text. The selection and the menu have to end
  // because the chat is another one, not because the content differs.
  store.set(chatDraftInputsAtom, new Map([first, second].map((chatId) => [chatId, "same"])));
  await expectText("same");
  await type("{Control>}a{/Control}");
  show(second);
  await expect.poll(() => document.activeElement?.hasAttribute("data-composer-editor")).toBe(true);
  // A selection that survived would let the next keys replace "same", whereas they must be added
  // behind it.
  await expect.poll(() => getSelection()?.isCollapsed).toBe(true);
  await userEvent.keyboard(" words @");
  await expect.element(page.getByRole("listbox")).toBeVisible();
  show(first);
  await expectText("same");
  await expect.element(page.getByRole("listbox")).not.toBeInTheDocument();

  await type(" ");
  const text = "にほん";
  // Typed keys do not start a composition of an input method, so it is set through the DevTools
  // protocol. The caret stands behind the third and last character.
  await cdp().send("Input.imeSetComposition", { text, selectionStart: 3, selectionEnd: 3 });
  const draft = () => store.get(chatDraftInputsAtom).get(first);
  // Text that is still being composed already counts as part of the draft, so it can't get lost in
  // the switch below.
  await expect.poll(draft).toBe(`same ${text}`);
  show(second);
  await expectText("same words @");
  // If the composition were still open, this could end it and carry its characters along. Just the
  // "!" may arrive in the second chat, and the first keeps what was composed.
  await cdp().send("Input.insertText", { text: "!" });
  await expectText("same words @!");
  expect(draft()).toBe(`same ${text}`);
});

test("dictated words reach the chat in which they were spoken, and a call ends with its chat", async () => {
  const audio = new AudioContext();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await audio.close();
  });
  // The calls replaced from here on spare the test a real microphone and real speech recognition.
  vi.spyOn(speechRuntime, "warmUp").mockResolvedValue();
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockImplementation(
    async () => audio.createMediaStreamDestination().stream,
  );
  // So short a recording holds no sound, and silence has no words.
  const sound = new AudioBuffer({ length: 3_200, sampleRate: 16_000 });
  // All 3,200 samples, 0.2 seconds at 16,000 a second, get the value 0.5, so the recording does
  // not pass for silence.
  sound.getChannelData(0).fill(0.5);
  vi.spyOn(OfflineAudioContext.prototype, "decodeAudioData").mockResolvedValue(sound);
  // Resolved after the switch, so that the words arrive when their chat is no longer shown.
  const words = Promise.withResolvers<string>();
  vi.spyOn(speechRuntime, "transcribe").mockReturnValue(words.promise);

  const { store, host, first, second, show } = await openTwoChats();
  await type("one");
  await button("Enable voice to text").click();
  await expect.element(button("Stop recording")).toBeVisible();
  // Leaving the chat ends the recording but not its transcription, which is still to reach the
  // first chat's draft.
  show(second);
  await expect.element(button("Stop recording")).not.toBeInTheDocument();
  words.resolve("spoken");
  await expect.poll(() => store.get(chatDraftInputsAtom).get(first)).toBe("one spoken");
  await expectText("");

  await button("Start a voice conversation").click();
  await expect.element(button("Start a voice conversation")).not.toBeInTheDocument();
  show(first);
  await expect.element(button("Start a voice conversation")).toBeVisible();
  await expectText("one spoken");
  // Neither the dictation nor the call may have sent a turn.
  await host.machines.turns(0);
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
      // Waits for the dialog itself, because the menu that leads to it would satisfy the general
      // check in the loop too early.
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
    // Alternates between the chats, so an opener starts where the previous switch ended. Of the
    // five, index 4 is the last and ends in the second chat, whose mode is Ask.
    show(index % 2 === 0 ? second : first);
    await expect.element(shown).not.toBeInTheDocument();
    expect(document.activeElement?.hasAttribute("data-composer-editor")).toBe(true);
  }
  await expect.element(button("Chat mode: Ask")).toBeVisible();
});

test("a new chat for a plan does not take the user from the chat to which he has gone", async () => {
  const { host, store, second, show } = await openTwoChats([message(1, "user", "Earlier")]);
  // Keeps the creation pending while the user moves to the other chat and types there.
  const created = Promise.withResolvers<number>();
  host.answer(chatContracts.createChat, () => created.promise);
  await button(/^Chat mode/).click();
  await page.getByRole("menuitemradio", { name: /^Plan/ }).click();
  await expect.element(button("Start a voice conversation")).toBeDisabled();
  await type("Plan it{Enter}");
  show(second);
  await type("two");
  const planChat = host.addChat({ appId: host.app.id, chatMode: "plan" }).id;
  created.resolve(planChat);
  expect(await host.machines.turns()).toMatchObject([{ chatId: planChat, prompt: "Plan it" }]);
  // The plan chat gets its turn and a tab, but the selection stays with the chat the user chose.
  expect(store.get(selectedChatIdAtom)).toBe(second);
  expect(store.get(openChatTabsAtom)).toContain(planChat);
  await expectText("two");
});

test("a prompt that is still being sent, and dropped files, stay with what they were meant for", async () => {
  const { host, first, second, show } = await openTwoChats();
  // The mode of "for one" stays open until the other chat is shown and has text of its own.
  const mode = Promise.withResolvers<{ mode: "ask" }>();
  host.answer(chatContracts.classifyMode, () => mode.promise);
  await type("for one{Enter}");
  show(second);
  await type("for two");
  mode.resolve({ mode: "ask" });
  const [turn] = await host.machines.turns();
  // The turn keeps the chat and the text from the moment of the Enter, not those on screen when
  // the mode arrives.
  expect(turn).toMatchObject({ chatId: first, prompt: "for one" });
  await expectText("for two");

  // So does the question about them.
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(textFile("a.txt"));
  document
    .querySelector("[data-composer-editor]")!
    .dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer }));
  const question = page.getByRole("dialog", { name: "Attach file" });
  await expect.element(question).toBeVisible();
  show(first);
  await expect.element(question).not.toBeInTheDocument();
  // The question was hidden with its chat, not dismissed. It can still be answered here, and the
  // file joins the second chat's draft.
  show(second);
  await page.getByRole("button", { name: /^Upload file to codebase/ }).click();
  await expect.element(page.getByText("a.txt")).toBeVisible();
  show(first);
  await expect.element(page.getByText("a.txt")).not.toBeInTheDocument();
  await type("without files{Enter}");
  show(second);
  await type("{Enter}");
  // The first turn was checked above, and the empty object matches it whatever it holds.
  expect(await host.machines.turns(3)).toMatchObject([
    {},
    { chatId: first, attachments: undefined },
    { chatId: second, prompt: "for two", attachments: [{ name: "a.txt" }] },
  ]);
});
