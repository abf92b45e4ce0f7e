/*
 * Puts the chat page together. The route's search parameters name a chat and an app,
 * `useRoutedChat` turns them into the ids and flags to show, and the page renders either the
 * notice for a deleted chat or `ChatLayout`. The layout takes three primitive props, so its memo
 * holds as long as their values do. It fills both halves of `ChatSplit` with elements, components
 * and render functions that are built here.
 */
import { useSearch } from "@tanstack/react-router";
import { useAtomValue } from "jotai";
import { lazy, memo, Suspense, useMemo } from "react";
import { ChatInputContainer } from "#ui/composer/chat/chat-input-container.tsx";
import { ChatProjectFilesPanel } from "#ui/files/chat-project/chat-project-files-panel.tsx";
import { AppFileEditor } from "#ui/files/editor/app-file-editor.tsx";
import { NotificationTipBanner } from "./notification-tip-banner.tsx";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { TestAssertionsCard } from "#ui/recorded-tests/assertions/test-assertions-card.tsx";
import { ChatPanel } from "#ui/transcript/chat-panel.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ShownAppPreview } from "./app-preview.tsx";
import { ChatHeader } from "./chat-header.tsx";
import { ChatSplit } from "./chat-split.tsx";
import { DeletedChat } from "./deleted-chat.tsx";
import { renderTerminal } from "./chat-terminal.tsx";
import { SideArea } from "./side-area.tsx";
import { useRoutedChat } from "./use-routed-chat.ts";

/**
 * `lazy` expects a module with a default export, so the named export is wrapped as one. The import
 * runs when the pane is first rendered, not with the page.
 */
const VersionHistoryPane = lazy(async () => ({
  default: (await import("#ui/preview/history/version-history-pane.tsx")).VersionHistoryPane,
}));

const LiveBrowserPanel = lazy(async () => ({
  default: (await import("#ui/browser/live-browser-panel.tsx")).LiveBrowserPanel,
}));

/**
 * Declared outside the components so that `SideArea`, which is memoized, gets the same function
 * each time. The `Suspense` has no fallback: the place stays empty while the panel's code loads.
 */
const renderBrowser = (props: { onClose: () => void }) => (
  <Suspense>
    <LiveBrowserPanel {...props} />
  </Suspense>
);

// One element for all chats, so that React skips it when the chat changes.
const notificationTip = <NotificationTipBanner />;

const cardViews = { FileEditor: AppFileEditor, TestAssertionsCard };

/** A chat, and beside it the app that it builds. The features that fill the page meet here. */
export function ChatPage() {
  const { t } = useTranslator("home");
  // Only a missing parameter, which is undefined, becomes null here.
  const { id: chatId = null, appId: routedAppId = null } = useSearch({ strict: false });
  const { appId, isChatProject, isDeleted } = useRoutedChat(chatId, routedAppId);
  // For a deleted chat without an app in the address, `appId` can be null. `useRoutedChat` leaves
  // the selection alone then, so a new chat can still start in the app selected before.
  const selectedAppId = useAtomValue(selectedAppIdAtom);
  return (
    <>
      <h1 className="sr-only">{t("app.chatPage.chat")}</h1>
      {chatId !== null && isDeleted ? (
        <DeletedChat chatId={chatId} appId={selectedAppId} />
      ) : (
        <ChatLayout chatId={chatId} appId={appId} isChatProject={isChatProject} />
      )}
    </>
  );
}

/** Apart from the page, which renders again with every change of the chat and of the chat lists. */
const ChatLayout = memo(function ChatLayout({
  chatId,
  appId,
  isChatProject,
}: {
  chatId: number | null;
  appId: number | null;
  isChatProject: boolean | undefined;
}) {
  // Null unless the chat surely belongs to an app with code. With `appId` 7, false gives 7, while
  // true and undefined both give null, so neither the preview nor the version pane gets an app too
  // early.
  const codeAppId = isChatProject === false ? appId : null;
  // The same for all chats of an app, as the tip.
  const preview = useMemo(() => <ShownAppPreview appId={codeAppId} />, [codeAppId]);
  const { isPaneVisible } = useVersionPreview(codeAppId);
  return (
    <ChatSplit
      chat={
        <ChatPanel
          chatId={chatId}
          isChatProject={isChatProject}
          header={<ChatHeader codeAppId={codeAppId} />}
          versionPane={
            codeAppId !== null &&
            isPaneVisible && (
              <Suspense>
                <VersionHistoryPane key={codeAppId} appId={codeAppId} />
              </Suspense>
            )
          }
          composer={
            chatId !== null && (
              <>
                {notificationTip}
                <ChatInputContainer chatId={chatId} />
              </>
            )
          }
          cardViews={cardViews}
          terminal={renderTerminal}
        />
      }
      side={
        <SideArea
          isChatProject={isChatProject}
          projectFiles={
            isChatProject &&
            appId !== null && <ChatProjectFilesPanel key={appId} projectId={appId} />
          }
          preview={preview}
          browser={renderBrowser}
        />
      }
    />
  );
});
