/*
 * Collects a new name in a form and sends it with a folder path through `renameApp`. For an app of
 * type "app" the form leads to a second dialog, `RenameOptions`, which offers the new folder name
 * or the present path; other types are renamed at once with the path they have. Both ways end in
 * the same `rename`, which closes the dialog and then reloads the apps.
 */
import { FolderPen, Pencil } from "lucide-react";
import { type FormEvent, useId, useState } from "react";
import { slugifyAppName } from "#bridge/shared/app-names.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAppFolderNamePreview } from "#ui/base/data/use-app-names.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { OptionButton } from "#ui/kit/option-button.tsx";
import type { AppDialogProps } from "./app-dialog-props.ts";

/** Asks for the new name, then whether the folder takes it too. */
export function RenameAppDialog({ app, open, close }: AppDialogProps) {
  const { t } = useTranslator("home");
  // Ties the submit button in the footer to the form, which does not contain it.
  const formId = useId();
  const [name, setName] = useState(app.name);
  // Picks which of the two dialogs is rendered. It lives in the component along with the typed
  // name, so the second step still has what the first one collected.
  const [isNamed, setNamed] = useState(false);
  const [isRenaming, setRenaming] = useState(false);
  const { refreshApps } = useApps();

  // `appPath` is either a bare folder name, which renames the folder too, or the app's current
  // path, which leaves the folder alone.
  const rename = async (appPath: string) => {
    setRenaming(true);
    try {
      await ipcClient.app.renameApp({ appId: app.id, appName: name, appPath });
      close();
      // The dialog is already closed here, so it doesn't wait for the list. If `renameApp` throws,
      // `close` is skipped and the dialog stays open for another try; if the reload throws, just
      // the toast tells of it.
      await refreshApps();
    } catch (error) {
      console.error("Failed to rename app:", error);
      showError(errorMessage(error));
    } finally {
      setRenaming(false);
    }
  };

  if (isNamed) {
    return (
      <Dialog
        open={open}
        onOpenChange={(next) => !next && close()}
        title={t("navigation.appDetails.howWouldLikeRename", { name: app.name })}
        description={t("navigation.appDetails.chooseOption")}
        footer={<Button onClick={close}>{t(isRenaming ? "common:close" : "common:cancel")}</Button>}
      >
        <RenameOptions app={app} name={name} isRenaming={isRenaming} onChoose={rename} />
      </Dialog>
    );
  }

  // Without `preventDefault` the browser would submit the form itself and load the page anew. The
  // check of `isRenaming` drops a second submit while the first is still running, however it was
  // set off.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // The folder of a chat project has nothing to do with its name.
    if (app.type === "app") setNamed(true);
    else if (!isRenaming) void rename(app.path);
  };
  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && close()}
      title={t("navigation.appDetails.renameApp2")}
      footer={
        <>
          <Button onClick={close}>{t(isRenaming ? "common:close" : "common:cancel")}</Button>
          <Button
            type="submit"
            form={formId}
            variant="ink"
            disabled={!name.trim()}
            busy={isRenaming}
          >
            {t("navigation.appDetails.continue")}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit}>
        <TextField
          selectText
          size="lg"
          aria-label={t("navigation.appDetails.enterNewAppName")}
          placeholder={t("navigation.appDetails.enterNewAppName")}
          value={name}
          onValueChange={(next) => setName(next)}
        />
      </form>
    </Dialog>
  );
}

interface RenameOptionsProps {
  app: AppDialogProps["app"];
  name: string;
  isRenaming: boolean;
  /**
   * Gets the new folder name, or the app's present path to keep the folder.
   */
  onChoose: (appPath: string) => Promise<void>;
}

/**
 * Both buttons stop while a rename runs. Loading or a taken name blocks just the first one, so
 * renaming the app without its folder stays possible.
 */
function RenameOptions({ app, name, isRenaming, onChoose }: RenameOptionsProps) {
  const { t } = useTranslator("home");
  const folderName = slugifyAppName(name);
  const { data: freeName, isLoading } = useAppFolderNamePreview(name.trim(), app.id);
  // A preview that differs from the wanted name means the wanted one is in use: with "night-bus"
  // wanted and "night-bus-2" offered, the folder option is blocked and its text names the
  // collision. An undefined preview doesn't count as taken; `isLoading` blocks the button
  // meanwhile.
  const isTaken = freeName !== undefined && freeName !== folderName;
  // The user's other programs know that folder by its name.
  const { isUsedInPlace = false } = app;
  return (
    <div className="flex flex-col gap-2">
      <OptionButton
        icon={<FolderPen />}
        title={t("navigation.appDetails.renameAppFolder")}
        isRecommended={!isUsedInPlace}
        disabled={isRenaming || isLoading || isTaken}
        onClick={() => void onChoose(folderName)}
      >
        {isTaken
          ? t("renameFolderCollision", { folderName })
          : t("renameFolderDescription", { folderName })}
      </OptionButton>
      <OptionButton
        icon={<Pencil />}
        title={t("navigation.appDetails.renameAppOnly")}
        isRecommended={isUsedInPlace}
        disabled={isRenaming}
        onClick={() => void onChoose(app.path)}
      >
        {t("navigation.appDetails.folderNameRemainSame")}
      </OptionButton>
    </div>
  );
}
