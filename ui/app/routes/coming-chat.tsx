import { useSearch } from "@tanstack/react-router";
import { useSetAtom } from "jotai";
import { useEffect } from "react";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/shell/state/selection.ts";
import { comingPage } from "./coming-page.tsx";

const Coming = comingPage("Chat", "Here you build an app by talking about it, beside its preview.");

/** Stands in for the chat's page, and selects the chat that the address names, as that page will. */
export function ComingChat() {
  const { id, appId } = useSearch({ strict: false });
  const selectChat = useSetAtom(selectedChatIdAtom);
  const selectApp = useSetAtom(selectedAppIdAtom);
  useEffect(() => {
    selectChat(id ?? null);
    if (appId) selectApp(appId);
  }, [id, appId, selectChat, selectApp]);
  return <Coming />;
}
