/*
 * Holds the form for importing an app from a local folder and carries the import out through the
 * host. Choosing a folder has it examined and fills the form with the results. `importApp` then
 * sends the form, clears it, closes the dialog through `onImported` and opens the first chat. Both
 * tasks go through `run`, which keeps `running` and reports errors. The commands are also handed
 * out for imports from GitHub.
 */
import { useEffect, useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator, phrase } from "#ui/base/translations/translator.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useNewAppName } from "#ui/base/data/use-app-names.ts";
import { folderNameOf } from "#ui/shared/folder-name.ts";
import { useOpenFirstChat } from "./use-open-first-chat.ts";

interface ImportFolder {
  path: string;
  hasAiRules: boolean;
  ignored: { path: string; bytes: number }[];
  repositoryAround: string | null;
}

export type AppImport = ReturnType<typeof useAppImport>;

/**
 * Gives the form its type as well as its start values. The casts are needed for that, since a bare
 * null or [] would not admit a folder or paths later.
 */
const blankForm = {
  folder: null as ImportFolder | null,
  name: "",
  /** Otherwise the app stays in its folder. */
  isCopied: true,
  /** What the copy leaves out of what git ignores. */
  leftOut: [] as string[],
  installCommand: "",
  startCommand: "",
};

/** What the user has said about an app to import, and the import itself. */
export function useAppImport({ onImported }: { onImported: () => void }) {
  const { t } = useTranslator("home");
  const [form, setForm] = useState(blankForm);
  const [running, setRunning] = useState<"pick" | "import" | null>(null);
  const { isTaken, isChecking, checkError } = useNewAppName(form.name);
  const { refreshApps } = useApps();
  const beginImport = useOpenFirstChat();

  /** Keeps what was typed while a folder was being read. */
  const change = (changes: Partial<typeof blankForm>) =>
    setForm((last) => ({ ...last, ...changes }));

  // Shows the message when the error changes, not at each render.
  useEffect(() => {
    if (checkError)
      showError(
        String(
          phrase("home:navigation.import.failedCheckAppName", {
            checkError: errorMessage(checkError),
          }),
        ),
      );
  }, [checkError]);

  // Marks the task as running and turns a failure into a toast. The returned promise therefore
  // does not reject when the task fails, and callers may drop it.
  const run = async (what: "pick" | "import", task: () => Promise<void>) => {
    setRunning(what);
    try {
      await task();
    } catch (error) {
      showError(errorMessage(error));
    } finally {
      setRunning(null);
    }
  };

  const pickFolder = () =>
    run("pick", async () => {
      const { path } = await ipcClient.system.selectAppFolder();
      // No path means that nothing was picked, and the form stays as it was. This calls the bare
      // `chooseFolder`, because the one handed out below goes through `run` again and would end
      // "pick" early.
      if (path) await chooseFolder(path);
    });

  const chooseFolder = async (path: string) => {
    // The form changes only when both checks have succeeded, so a failed one keeps the previous
    // folder.
    const [{ exists: hasAiRules }, checked] = await Promise.all([
      ipcClient.import.checkAiRules({ path }),
      ipcClient.import.checkFolder({ path }),
    ]);
    const folder = { path, hasAiRules, ...checked };
    // Files left out of the former folder mean nothing for this one. The commands are kept.
    change({ folder, name: folderNameOf(path), leftOut: [] });
  };

  const installCommand = form.installCommand.trim();
  const startCommand = form.startCommand.trim();
  // A blank command is left out altogether: "npm ci " and "" give { installCommand: "npm ci" }.
  const commands = {
    ...(installCommand && { installCommand }),
    ...(startCommand && { startCommand }),
  };

  const importApp = ({ path, hasAiRules, ignored }: ImportFolder) =>
    run("import", async () => {
      const openFirstChat = beginImport();
      const { appId, chatId } = await ipcClient.import.importApp({
        path,
        appName: form.name,
        skipCopy: !form.isCopied,
        withIgnored: ignored
          .map((entry) => entry.path)
          .filter((entry) => !form.leftOut.includes(entry)),
        ...commands,
      });
      showSuccess(t(hasAiRules ? "appImported" : "appImportedWithRules"));
      // `form` in this closure is still the one that was submitted, so `form.name` below has the
      // name even after the reset. A failed import does not get here and keeps the form for
      // another try.
      setForm(blankForm);
      onImported();
      await refreshApps();
      void openFirstChat({ appId, name: form.name, chatId, hasAiRules });
    });

  return {
    form,
    change,
    clear: () => setForm(blankForm),
    pickFolder,
    // For a folder whose path is already known, with the same busy state and error toast as
    // picking one.
    chooseFolder: (path: string) => run("pick", () => chooseFolder(path)),
    importApp,
    running,
    commands,
    isNameTaken: isTaken,
    isCheckingName: isChecking,
    /** The host needs both commands, or knows its own. */
    hasBothCommandsOrNone: Boolean(installCommand) === Boolean(startCommand),
  };
}
