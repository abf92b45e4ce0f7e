import { useQuery } from "@tanstack/react-query";
import { useNavigate } from "@tanstack/react-router";
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { useEffect, useRef } from "react";
import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { chatQuery } from "#ui/base/data/chat-cache.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useChats } from "#ui/base/data/use-chats.ts";
import { openChatTabAtom } from "#ui/base/state/chat-tabs.ts";
import { isPreviewOpenAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";

/**
 * Keeps the window's selection in step with the chat and the app that the address names.
 * `isChatProject` is undefined until the chat's app is known, and `appId` is null without one.
 */
export function useRoutedChat(chatId: number | null, routedAppId: number | null) {
  const store = useStore();
  const selectedAppId = useAtomValue(selectedAppIdAtom);
  const { data: chat, error } = useQuery(chatQuery(chatId));
  const isDeleted = isVelkrinStudioError(error) && error.kind === ErrorKind.NotFound;
  const appId = routedAppId ?? (chatId === null ? selectedAppId : (chat?.appId ?? null));

  const { apps, loading } = useApps();
  const app = apps.find(({ id }) => id === appId);
  // The way back may lead to an app that was deleted, or to a chat that was deleted with its app.
  const isAppDeleted = (isDeleted || chatId === null) && !loading && !app;

  useEffect(() => {
    store.set(selectedChatIdAtom, chatId);
    if (appId !== null) store.set(selectedAppIdAtom, isAppDeleted ? null : appId);
  }, [store, chatId, appId, isAppDeleted]);

  // Only a chat that exists gets a tab.
  const loadedChatId = chat?.id;
  useEffect(() => {
    if (loadedChatId !== undefined) store.set(openChatTabAtom, loadedChatId);
  }, [store, loadedChatId]);

  const isChatProject =
    chat?.appType === "chat" || app?.type === "chat" || app?.isDefaultChatProject === true;
  const isKnown = app !== undefined || chat !== undefined || error !== null;

  const shownAppId = isAppDeleted ? null : appId;
  useChooseChat(shownAppId, chatId === null && !loading && !isChatProject);
  useOpenSideAreaOnce(isChatProject);
  return { appId: shownAppId, isChatProject: isKnown ? isChatProject : undefined, isDeleted };
}

/** Opens the newest chat of an app, or leaves the page when there is none. */
function useChooseChat(appId: number | null, isNeeded: boolean): void {
  const { chats, loading } = useChats(appId);
  const navigate = useNavigate();
  const { selectChat } = useSelectChat();
  const newestId = chats[0]?.id;
  useEffect(() => {
    if (!isNeeded || loading) return;
    if (appId === null) void navigate({ to: "/", replace: true });
    else if (newestId) selectChat({ chatId: newestId, appId, preserveTabOrder: true });
    else void navigate({ to: "/app-details", search: { appId }, replace: true });
  }, [isNeeded, loading, appId, newestId, navigate, selectChat]);
}

/** The files of a chat project are what it is about, so they show at first. */
function useOpenSideAreaOnce(isChatProject: boolean): void {
  const setOpen = useSetAtom(isPreviewOpenAtom);
  const wasOpened = useRef(false);
  useEffect(() => {
    if (!isChatProject || wasOpened.current) return;
    wasOpened.current = true;
    setOpen(true);
  }, [isChatProject, setOpen]);
}
