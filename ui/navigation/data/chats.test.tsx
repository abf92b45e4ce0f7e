/*
 * Checks how chat favourites and chat modes move between the host, the cached lists and the hooks
 * that read them. Several hooks are rendered together in one window, so a change made through one
 * can be seen through the others. The library is refilled before each test with chats 1 and 2 in
 * app 5 and chat 3 in app 6.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { TestLibrary } from "../test-support/test-library.ts";
import { renderHookInWindow } from "#ui/base/test-support/with-toasts.tsx";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { useChats } from "#ui/base/data/use-chats.ts";
import { useToggleChatFavorite } from "./use-toggle-chat-favorite.ts";

const host = new TestLibrary();
const refuse = () => {
  throw new Error("The disk is full");
};

beforeEach(() => {
  vi.spyOn(console, "error").mockReturnValue();
  host.reset();
  host.addChat({ id: 1, appId: 5 });
  host.addChat({ id: 2, appId: 5 });
  host.addChat({ id: 3, appId: 6 });
});

test("a star shows in both lists at once, and goes where the host refuses it", async () => {
  const { last } = await renderHookInWindow(() => ({
    ofApp: useChats(5).chats,
    ofOtherApp: useChats(6).chats,
    all: useChats().chats,
    toggle: useToggleChatFavorite(),
  }));
  // Gives the ids of the starred chats twice, for app 5 and for all apps: [[2], [2]] means that
  // both lists show the star on chat 2.
  const stars = () =>
    [last.current.ofApp, last.current.all].map((chats) =>
      chats.filter(({ isFavorite }) => isFavorite).map(({ id }) => id),
    );
  await vi.waitFor(() => expect(last.current.all).toHaveLength(3));

  // Holding the answer back leaves time to see the star before the host has replied.
  const answer = Promise.withResolvers<{ isFavorite: boolean }>();
  host.answer(chatContracts.setChatFavorite, () => answer.promise);
  // Kept without awaiting, because it settles only when the answer is rejected below.
  const toggled = last.current.toggle.mutateAsync({ chatId: 2, appId: 5, isFavorite: true });
  await vi.waitFor(() => expect(stars()).toEqual([[2], [2]]));
  // Discards the requests made while loading, so that the last check sees just those that follow
  // the refusal.
  host.take(chatContracts.getChats);
  answer.reject(new Error("The disk is full"));
  await expect(toggled).rejects.toThrow("The disk is full");
  await vi.waitFor(() => expect(stars()).toEqual([[], []]));
  // The list of app 5 and the list of all apps (undefined) are fetched again; that of app 6 is
  // not. A set is used because their order does not matter.
  expect(new Set(host.take(chatContracts.getChats))).toEqual(new Set([5, undefined]));
});

test("the mode of a chat is its own, else the default", async () => {
  // The two modes differ so that the test can tell which one is used: "ask" must win over "build".
  host.settings = { ...host.settings, defaultChatMode: "ask", selectedChatMode: "build" };
  const chat = { title: "", messages: [], referencedApps: [], appId: 5 };
  // Reads the mode from the library on each request, so a refetch sees what an update has stored.
  host.answer(chatContracts.getChat, (id) => ({
    ...chat,
    id,
    chatMode: host.chats.find((each) => each.id === id)!.chatMode,
  }));
  const { last, screen } = await renderHookInWindow(() => ({
    chat: useChatModeSelection(1),
    home: useChatModeSelection(),
    list: useChats(5).chats,
  }));
  await vi.waitFor(() => expect(last.current.chat.selectedMode).toBe("ask"));
  expect(last.current.home.selectedMode).toBe("ask");
  // Another window may set back what the settings hold.
  host.answer(settingsContracts.setUserSettings, () => host.settings);
  await last.current.home.setChatMode("plan");
  await vi.waitFor(() => expect(last.current.home.selectedMode).toBe("plan"));

  // The mode is changed through the single chat but must reach the cached list as well.
  await last.current.chat.setChatMode("plan");
  await vi.waitFor(() =>
    expect(last.current.list.find(({ id }) => id === 1)?.chatMode).toBe("plan"),
  );
  expect(last.current.chat.selectedMode).toBe("plan");
  // Null removes the chat's own mode. It returns to the default "ask", not to the "plan" just
  // picked for home.
  await last.current.chat.setChatMode(null);
  await vi.waitFor(() => expect(last.current.chat.selectedMode).toBe("ask"));

  const model = { name: "large", provider: "openai", effortLevel: "high" } as const;
  await last.current.home.setChatSelection({ modelSelection: model });
  // These two are the mode changes of chat 1, to "plan" and to null. Choosing for home updates no
  // chat.
  expect(host.take(chatContracts.updateChat)).toHaveLength(2);
  host.answer(chatContracts.updateChat, refuse);
  await expect(last.current.chat.setChatSelection({ modelSelection: model })).rejects.toThrow(
    "full",
  );
  await expect.element(screen.getByText("Error: The disk is full")).toBeVisible();
  // The refused model must not stay selected; the chat shows the one from the settings again.
  expect(last.current.chat.selectedModel).toEqual(host.settings.selectedModel);
});
