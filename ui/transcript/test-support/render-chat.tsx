/*
 * Mounts a chat view with toasts, on the test chat's own store and path and inside its machine
 * providers.
 */
import type { ReactNode } from "react";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import "#ui/styles/base.css";
import { ChatPanel } from "../chat-panel.tsx";
import type { TestChat } from "./test-chat.ts";
import { TestProviders } from "./test-providers.tsx";

/** Renders the chat's panel, or another view in its place. */
export function renderChat(
  chat: TestChat,
  view: ReactNode = <ChatPanel chatId={chat.chatId} header={null} composer={null} />,
) {
  // The box has a fixed size and scrolls itself, so layout does not follow the browser window's
  // size.
  return renderWithToasts(
    () => (
      <TestProviders chat={chat}>
        <div style={{ width: 400, height: 600, overflow: "auto" }}>{view}</div>
      </TestProviders>
    ),
    { path: chat.path, store: chat.store },
  );
}
