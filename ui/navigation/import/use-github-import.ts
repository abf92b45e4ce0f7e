/*
 * Clones a GitHub repository into a new app and holds the form that describes it. A mutation takes
 * the address, clones under the checked name together with the commands passed in, refreshes the
 * app list, creates a chat and hands over to the opener from useOpenFirstChat. That opener has to
 * be obtained before the clone starts and called after the chat exists. Failures end as toasts,
 * and onImported runs only when the whole chain has gone through.
 */
import { useMutation } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { slugifyAppName } from "#bridge/shared/app-names.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useCreateChat } from "#ui/base/data/use-create-chat.ts";
import { showError, showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useNewAppName } from "#ui/base/data/use-app-names.ts";
import type { AppImport } from "./use-app-import.ts";
import { useOpenFirstChat } from "./use-open-first-chat.ts";

export type GitHubImport = ReturnType<typeof useGitHubImport>;

/**
 * Also the state that a reset returns to, and the source of the type that change accepts.
 */
const blankForm = {
  url: "",
  /** Empty for the name of the repository. */
  name: "",
  /** The name that we have filled in. */
  suggestedName: "",
};

/** What the user has said about a repository to import, and the import itself. */
export function useGitHubImport({
  commands,
  onImported,
}: {
  commands: AppImport["commands"];
  onImported: () => void;
}) {
  const { t } = useTranslator("home");
  const [form, setForm] = useState(blankForm);
  // The clone uses the name that this hook returns, not form.name, which may be empty.
  const { name, isTaken, isChecking, checkError } = useNewAppName(form.name);
  const { refreshApps } = useApps();
  const createChat = useCreateChat();
  const beginImport = useOpenFirstChat();

  // A plain string, so the effect below compares it by value: re-renders with the same failure
  // show one toast, and a failure with another text shows a new one.
  const checkFailure = checkError && t("failedCheckAppName", { error: errorMessage(checkError) });
  useEffect(() => {
    if (checkFailure) showError(checkFailure);
  }, [checkFailure]);

  const clone = useMutation({
    async mutationFn(url: string) {
      // Called before the first await, because it reads the current location and the selected
      // chat's model at that moment. After a long clone the user may be somewhere else.
      const openFirstChat = beginImport();
      const result = await ipcClient.github.cloneRepoFromUrl({
        url,
        appName: name,
        ...commands,
      });
      // A refusal from the host arrives as a value, not as an exception. The early return leaves
      // onError out and does not call onImported, so the form stays as it is for another attempt.
      if ("error" in result) {
        showError(result.error);
        return;
      }
      const { app, hasAiRules, submodules } = result;
      await refreshApps();
      // When the folder differs from the slug of the name, the toast also tells the folder, since
      // the user could not derive it from the name.
      showSuccess(
        app.path === slugifyAppName(app.name)
          ? t("successfullyImported", { name: app.name })
          : t("successfullyImportedWithAdjustedFolder", { name: app.name, folderName: app.path }),
      );
      const chatId = await createChat(app.id);
      if (submodules.length > 0)
        showWarning(t("navigation.import.submodulesAreEmpty", { folders: submodules.join(", ") }));
      // Not awaited: the chat is selected synchronously inside, while the request for the rules
      // may go on after onImported has run.
      void openFirstChat({ appId: app.id, name: app.name, chatId, hasAiRules });
      onImported();
    },
    onError: (error) => showError(t("failedImportRepo", { error: errorMessage(error) })),
  });

  return {
    form,
    // Merges the given fields into the form, so a caller names just those that it changes.
    change: (changes: Partial<typeof blankForm>) => setForm({ ...form, ...changes }),
    /** Keeps the address. */
    resetOptions: () => setForm({ ...blankForm, url: form.url }),
    importRepo: clone.mutate,
    /** The address that is being imported. */
    importing: clone.isPending ? clone.variables : null,
    isNameTaken: isTaken,
    isCheckingName: isChecking,
  };
}
