/*
 * Tests the parts of the chat page in a real browser layout, with a `TestChat` that provides the
 * host and the store. `RoutedChat` is a minimal page around `useRoutedChat`, and `openAt` mounts
 * it at an address to see where that leads and what gets selected. The later tests render
 * `ChatPanel`, `ChatSplit` and `SideArea` directly, the last two with plain content. Results that
 * come after a host's answer or an effect are polled, since they aren't there at once.
 */
import { useSearch } from "@tanstack/react-router";
import { useAtomValue } from "jotai";
import { expect, test } from "vitest";
import { browserEvents } from "#bridge/contracts/browser.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { openChatTabsAtom } from "#ui/base/state/chat-tabs.ts";
import { homeChatInputValueAtom } from "#ui/base/state/composer.ts";
import {
  browserTabAtom,
  isChatPanelHiddenAtom,
  isPreviewOpenAtom,
  showPreviewModeAtom,
} from "#ui/base/state/panels.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { readDraft, writeDraftText } from "#ui/shared/drafts.ts";
import { ChatPanel } from "#ui/transcript/chat-panel.tsx";
import { renderChat } from "#ui/transcript/test-support/render-chat.tsx";
import { TestChat } from "#ui/transcript/test-support/test-chat.ts";
import { useChatActions } from "#ui/navigation/chat-list/use-chat-actions.ts";
import { DeletedChat } from "./deleted-chat.tsx";
import { ChatSplit } from "./chat-split.tsx";
import { SideArea } from "./side-area.tsx";
import { useRoutedChat } from "./use-routed-chat.ts";

/**
 * Shows the result of `useRoutedChat` as text. The second button calls `startChat` from outside of
 * `DeletedChat`, so that a new chat can also be tested when it doesn't come from the notice
 * itself.
 */
function RoutedChat() {
  const { id = null, appId = null } = useSearch({ strict: false });
  const selectedAppId = useAtomValue(selectedAppIdAtom);
  const { isChatProject, isDeleted } = useRoutedChat(id, appId);
  const { startChat } = useChatActions(selectedAppId);
  return isDeleted && id !== null ? (
    <>
      <DeletedChat chatId={id} appId={selectedAppId} />
      <button onClick={() => void startChat()}>In the sidebar</button>
    </>
  ) : (
    <p>Chat project: {String(isChatProject)}</p>
  );
}

/**
 * `address` is a function, so that each poll reads the location anew and sees a redirect that
 * happens after the page has mounted.
 */
async function openAt(chat: TestChat, path: string) {
  const { router, screen } = await renderInWindow(() => null, {
    path,
    store: chat.store,
    Page: RoutedChat,
  });
  return { screen, address: () => router.state.location.href };
}

test("a chat that is opened by its id alone selects its app and gets a tab", async () => {
  const chat = new TestChat();
  const { store, appId, chatId } = chat;
  // Both are cleared first, so that the selection found below can only come from the opened
  // address.
  store.set(selectedAppIdAtom, null);
  store.set(selectedChatIdAtom, null);
  await openAt(chat, chat.path);
  await expect
    .poll(() => [
      store.get(selectedAppIdAtom),
      store.get(selectedChatIdAtom),
      store.get(openChatTabsAtom),
    ])
    .toEqual([appId, chatId, [chatId]]);
});

// The numbers in the targets are ids in a fresh `TestChat`: 101 is its app and 102 the newest chat
// of that app. Each `prepare` changes one condition and has to run before the page is opened.
test.each<[string, (chat: TestChat) => void, string]>([
  ["the app's newest chat", () => {}, "/chat?id=102&appId=101"],
  ["home without an app", ({ store }) => store.set(selectedAppIdAtom, null), "/"],
  [
    "the details of an app without chats",
    ({ host }) => (host.chats = []),
    "/app-details?appId=101",
  ],
])("an address without a chat leads to %s", async (_, prepare, target) => {
  const chat = new TestChat();
  prepare(chat);
  const { address } = await openAt(chat, "/chat");
  await expect.poll(address).toBe(target);
});

test.each(["New chat", "In the sidebar"])(
  "a new chat takes the draft of the deleted one that is shown: %s",
  async (button) => {
    const chat = new TestChat();
    const { store, host, chatId, appId } = chat;
    host.answer(chatContracts.getChat, (id) => {
      throw new VelkrinStudioError(`Chat not found: ${id}`, ErrorKind.NotFound);
    });
    writeDraftText(store, chatId, "Half a thought");
    const { screen, address } = await openAt(chat, chat.path);
    await expect.element(screen.getByText("This chat was deleted")).toBeVisible();
    // Differs from the deleted chat's id, so a draft that is found under it must have been carried
    // over.
    const newChatId = chatId + 100;
    host.answer(chatContracts.createChat, () => newChatId);
    await screen.getByRole("button", { name: button }).click();
    await expect.poll(address).toBe(`/chat?id=${newChatId}&appId=${appId}`);
    expect(readDraft(store, newChatId).text).toBe("Half a thought");
  },
);

test("the way back to a chat of a deleted app ends at home, with the draft", async () => {
  const chat = new TestChat();
  const { store, host, chatId } = chat;
  host.answer(chatContracts.getChat, (id) => {
    throw new VelkrinStudioError(`Chat not found: ${id}`, ErrorKind.NotFound);
  });
  writeDraftText(store, chatId, "Half a thought");
  // The host has no app 999. Unlike in the test above, no project is left in which a chat could be
  // started.
  const { screen, address } = await openAt(chat, `/chat?id=${chatId}&appId=999`);
  await expect.element(screen.getByText("This chat was deleted")).toBeVisible();
  // A new chat goes to the selected app, so the click has to wait until the selection is gone.
  await expect.poll(() => store.get(selectedAppIdAtom)).toBe(null);
  await screen.getByRole("button", { name: "New chat" }).click();
  await expect.poll(address).toBe("/");
  // No chat is created here that could take the draft, so the text moves to the input of the home
  // page.
  expect(store.get(homeChatInputValueAtom)).toBe("Half a thought");
});

test("a chat project stays on the page without a chat, and shows its side area", async () => {
  const chat = new TestChat();
  chat.store.set(selectedAppIdAtom, chat.host.addApp({ name: "Notes", type: "chat" }).id);
  // Closed beforehand, so that the `true` at the end shows that opening the page changed it.
  chat.store.set(isPreviewOpenAtom, false);
  const { screen, address } = await openAt(chat, "/chat");
  await expect.element(screen.getByText("Chat project: true")).toBeVisible();
  expect([address(), chat.store.get(isPreviewOpenAtom)]).toEqual(["/chat", true]);
});

// In both rows another app is still selected when the page opens, so the address has to win over
// the selection. The new project gets the id 103, which the first target names.
test.each([
  ["the project that the address names", true, "/chat?appId=103"],
  ["home when that was deleted", false, "/"],
])("the way back from another app leads to %s", async (_, exists, target) => {
  const chat = new TestChat();
  const { store, host, appId } = chat;
  // With chats, so that none of them is opened by itself.
  const project = host.addApp({ name: "Notes", type: "chat" });
  const [first] = host.chats;
  host.chats.push({ ...first!, id: 900, appId: project.id });
  // Removes the app alone. Its chat 900 stays in the host's list, so it is the missing app that
  // leads home.
  if (!exists) host.apps = host.apps.filter(({ id }) => id !== project.id);
  store.set(selectedAppIdAtom, appId);
  const { address } = await openAt(chat, `/chat?appId=${project.id}`);
  await expect
    .poll(() => [address(), store.get(selectedAppIdAtom)])
    .toEqual([target, exists ? project.id : null]);
});

test("a chat project offers an undo, and nothing that needs versions", async () => {
  const chat = new TestChat();
  chat.setMessages("Why tides?", "The moon.");
  const { screen } = await renderChat(
    chat,
    <ChatPanel chatId={chat.chatId} isChatProject header={null} composer={null} />,
  );
  const button = (name: string) => screen.getByRole("button", { name });
  await expect.element(button("Retry")).toBeVisible();
  await expect.element(button("Undo")).toBeVisible();
  await button("Restore to this point").click();
  // Has to be seen before the next check: while the menu is still closed, "Restore code" would be
  // absent in any case.
  await expect.element(button("Fork chat only")).toBeVisible();
  await expect.element(button("Restore code")).not.toBeInTheDocument();
});

test("the chat gets its width back after it was hidden, and after it filled the page", async () => {
  const chat = new TestChat();
  const { screen } = await renderChat(chat, <ChatSplit chat="Messages" side="Preview" />);
  await expect.element(screen.getByText("Messages")).toBeVisible();
  // Gives 0 while the panel isn't in the document, and whole pixels otherwise, so that a fraction
  // in the layout doesn't fail the comparison.
  const width = () =>
    Math.round(document.getElementById("chat-panel")?.getBoundingClientRect().width ?? 0);
  await expect.poll(width).toBe(200);
  // Each row has an atom, the value that takes the chat out of its normal width, and the width
  // that follows. Hiding the chat leaves 4 pixels of its 200; closing the side area lets it grow
  // to 399. Setting the opposite value must bring back 200, from which the next row starts.
  for (const [cell, away, widthAway] of [
    [isChatPanelHiddenAtom, true, 4],
    [isPreviewOpenAtom, false, 399],
  ] as const) {
    chat.store.set(cell, away);
    await expect.poll(width).toBe(widthAway);
    chat.store.set(cell, !away);
    await expect.poll(width).toBe(200);
  }
});

test("what stands beside the chat keeps its width while it is closed, and on the way", async () => {
  const chat = new TestChat();
  const { screen } = await renderChat(chat, <ChatSplit chat="Messages" side={<p>Preview</p>} />);
  // Collects every width that the observer reports, also those during the movement. If the content
  // were squeezed on the way, the set would hold other numbers beside 200.
  const widths = new Set<number>();
  const observer = new ResizeObserver(([entry]) =>
    widths.add(Math.round(entry!.contentRect.width)),
  );
  // Watches the paragraph within the panel, not the panel, whose own width does go to 0 and back.
  // Observing reports the current size once, so the set isn't empty even if nothing changes.
  observer.observe(screen.getByText("Preview").element());
  const panelWidth = () => document.getElementById("preview-panel")?.offsetWidth ?? 0;
  for (const isOpen of [false, true]) {
    chat.store.set(isPreviewOpenAtom, isOpen);
    await expect.poll(panelWidth).toBe(isOpen ? 200 : 0);
  }
  observer.disconnect();
  expect([...widths]).toEqual([200]);
});

test("the browser comes forward when the agent opens a page in it, unless the user types there", async () => {
  const chat = new TestChat();
  chat.setMessages("Look it up", "I call go_to_url and read_page.");
  const { screen } = await renderChat(
    chat,
    <SideArea
      isChatProject={false}
      preview={<textarea defaultValue="The app" />}
      browser={() => "The web"}
    />,
  );
  // Sends both phases of one tool call, as the side area would hear them from the host.
  const report = (tool: string) =>
    (["started", "completed"] as const).forEach((phase) =>
      chat.host.send(browserEvents.automation, { phase, tool, args: {}, timestamp: 1 }),
    );
  // Reading a page opens none, so the app stays in front and the browser gets no mark.
  report("browser_read_page");
  await expect.element(screen.getByText("The app")).toBeVisible();
  expect(screen.getByRole("img", { name: "Browser active" }).query()).toBeNull();
  report("browser_go_to_url");
  await expect.element(screen.getByText("The web")).toBeVisible();

  await screen.getByRole("button", { name: "App" }).click();
  // The user has gone back to the app, and the mark now tells that the browser is in use behind
  // it.
  await expect.element(screen.getByRole("img", { name: "Browser active" })).toBeVisible();
  await expect.element(screen.getByText("The app")).toBeVisible();

  // As "View Plan" does in the chat.
  await screen.getByRole("button", { name: /^Browser/ }).click();
  await expect.element(screen.getByText("The web")).toBeVisible();
  // Asking for a mode of the preview brings the preview forward, even though the user chose the
  // browser last.
  chat.store.set(showPreviewModeAtom, "plan");
  await expect.element(screen.getByText("The app")).toBeVisible();

  chat.store.set(browserTabAtom, "closed");
  // The click puts the focus into the textarea. The same tool call brought the browser forward
  // before; now it may only set the mark, and the focus has to stay where the user types.
  await screen.getByText("The app").click();
  report("browser_go_to_url");
  await expect.element(screen.getByRole("img", { name: "Browser active" })).toBeVisible();
  await expect.element(screen.getByText("The app")).toHaveFocus();
});
