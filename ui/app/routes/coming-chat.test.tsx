import { createStore } from "jotai";
import { expect, test } from "vitest";
import { renderInWindow } from "#ui/shell/infrastructure/test-support/test-window.tsx";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/shell/state/selection.ts";
import { ComingChat } from "./coming-chat.tsx";

test("a window that opens at a chat has that chat and its app selected", async () => {
  // Handed to the window so that the test can read the atoms outside React.
  const store = createStore();
  const { screen } = await renderInWindow(ComingChat, { path: "/chat?id=7&appId=3", store });
  await expect.element(screen.getByRole("heading", { name: "Chat" })).toBeVisible();
  expect([store.get(selectedChatIdAtom), store.get(selectedAppIdAtom)]).toEqual([7, 3]);
});
