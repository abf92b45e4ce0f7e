import { useNavigate } from "@tanstack/react-router";
import { useSetAtom } from "jotai";
import { useCallback } from "react";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";

/** Returns a function that selects an app, without any of its chats, and shows its details. */
export function useOpenAppDetails(): (appId: number, section?: "upgrades") => void {
  const selectApp = useSetAtom(selectedAppIdAtom);
  const selectChat = useSetAtom(selectedChatIdAtom);
  const navigate = useNavigate();
  return useCallback(
    (appId, section) => {
      selectApp(appId);
      selectChat(null);
      void navigate({ to: "/app-details", search: { appId }, ...(section && { hash: section }) });
    },
    [selectApp, selectChat, navigate],
  );
}
