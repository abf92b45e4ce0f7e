import { useNavigate } from "@tanstack/react-router";
import { useSetAtom } from "jotai";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";

/** Returns a function that shows the chats of a codeless project. */
export function useOpenChatProject(): (projectId: number) => void {
  const selectApp = useSetAtom(selectedAppIdAtom);
  const selectChat = useSetAtom(selectedChatIdAtom);
  const navigate = useNavigate();
  return (appId) => {
    selectApp(appId);
    selectChat(null);
    void navigate({ to: "/chat", search: { appId } });
  };
}
