/*
 * Holds the folder, the progress flags and the creation steps behind the form for a codeless
 * project. Creating runs in a fixed order: project, chat, refreshed app list, callback, selection
 * of the chat. The project's id is remembered as soon as it exists, so an attempt that fails later
 * can be repeated without a second project.
 */
import { useRouter } from "@tanstack/react-router";
import { useRef, useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useCreateChat } from "#ui/base/data/use-create-chat.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Lets the user pick a folder for a codeless project, creates it and opens its first chat. */
export function useChatProject({ onCreated }: { onCreated: () => void }) {
  const { t } = useTranslator("home");
  const [folder, setFolder] = useState<string | null>(null);
  const [isPicking, setPicking] = useState(false);
  const [isCreating, setCreating] = useState(false);
  // A project that got no chat: the next attempt goes on with it.
  const unfinished = useRef<{ name: string; directory: string | null; appId: number }>(null);
  const { refreshApps } = useApps();
  const router = useRouter();
  const { selectChatFrom } = useSelectChat();
  const createChat = useCreateChat();

  /** Returns the picked folder, or null when the user has picked none. */
  const pickFolder = async (): Promise<string | null> => {
    setPicking(true);
    try {
      const { path, canceled } = await ipcClient.chatProject.pickDirectory();
      // Cancelling leaves a folder picked earlier in place.
      if (canceled || !path) return null;
      setFolder(path);
      return path;
    } catch (error) {
      showError(errorMessage(error) || t("navigation.newProject.failedChooseDirectory"));
      return null;
    } finally {
      // Runs on success, cancellation and failure alike, so the button cannot stay busy.
      setPicking(false);
    }
  };

  const createProject = async (name: string, directory: string | null): Promise<number> => {
    const last = unfinished.current;
    // Both values must match. If "Notes" in "/docs/notes" got project 12 but no chat, the same
    // input returns 12 again, while a new name or folder creates another project.
    if (last?.name === name && last.directory === directory) return last.appId;
    const { appId } = await ipcClient.app.createChatProject({ name, directory });
    // Set only after the host has answered, so a failed creation leaves nothing to resume. A ref
    // is enough, as nothing on screen depends on it.
    unfinished.current = { name, directory, appId };
    return appId;
  };

  const create = async (name: string): Promise<void> => {
    setCreating(true);
    // Read before the awaits, so that the selection starts from where the user was when creation
    // began.
    const { href } = router.state.location;
    try {
      const appId = await createProject(name, folder);
      const chatId = await createChat({ appId });
      await refreshApps();
      // Reached only when the project, the chat and the refresh have succeeded; after an error the
      // form stays open with its input.
      onCreated();
      selectChatFrom(href, { chatId, appId });
    } catch (error) {
      // An error without a message gets the general text instead of an empty toast.
      showError(errorMessage(error) || t("navigation.newProject.failedCreateChatProject"));
    } finally {
      setCreating(false);
    }
  };

  return { folder, clearFolder: () => setFolder(null), pickFolder, isPicking, create, isCreating };
}
