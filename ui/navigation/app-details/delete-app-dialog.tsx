/*
 * Asks for confirmation, deletes the app and leaves its page for the start page. Two choices go
 * along: keeping the files on disk, which is sent with the request, and deleting the folder in
 * Drive, which is a request of its own and comes first. The order of the steps matters, as the
 * folder in Drive is found through the app and the page needs the app in the list. A failure in
 * Drive is reported but doesn't stop the deletion.
 */
import { useQuery } from "@tanstack/react-query";
import { useNavigate } from "@tanstack/react-router";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { driveSyncStatusQuery } from "#ui/base/data/drive-sync-status.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { AppDialogProps } from "./app-dialog-props.ts";

/**
 * The keys "app" and "chat" are the types of an app, by which the description is looked up.
 * Keeping the files takes precedence over both, so the text changes as soon as the box is ticked.
 */
const texts = {
  keepsFiles: phrase("home:navigation.appDetails.removeAppMetadataChat"),
  app: phrase("home:navigation.appDetails.actionIrreversibleAllApp"),
  // The host never removes a folder that it did not make for the project.
  chat: phrase("home:navigation.appDetails.actionIrreversibleProjectChat"),
};

export function DeleteAppDialog({ app, open, close }: AppDialogProps) {
  const { t } = useTranslator("home");
  // Ticked from the start for a project that is used in place, so its folder goes only if the user
  // unticks the box. A missing flag counts as false.
  const [keepProjectFiles, setKeepProjectFiles] = useState(app.isUsedInPlace ?? false);
  const [deleteFromDrive, setDeleteFromDrive] = useState(false);
  // Undefined until the status is known. The second checkbox is hidden then, and deleteFromDrive
  // keeps its false.
  const isSyncedWithDrive = useQuery(driveSyncStatusQuery(app.id)).data?.enabled;
  const [isDeleting, setDeleting] = useState(false);
  const selectApp = useSetAtom(selectedAppIdAtom);
  const selectChat = useSetAtom(selectedChatIdAtom);
  const navigate = useNavigate();
  const { refreshApps } = useApps();

  // If the host refuses to delete, selection and address stay as they were, because they are
  // changed after its answer. The dialog closes either way, and the error appears as a toast.
  const remove = async () => {
    setDeleting(true);
    // First, since the host finds the folder through the app.
    if (deleteFromDrive) await deleteDriveFolder(app.id);
    try {
      await ipcClient.app.deleteApp({ appId: app.id, keepProjectFiles });
      close();
      // App and chat are cleared together, so neither selection points at something that was
      // deleted.
      selectApp(null);
      selectChat(null);
      // First away from here: a refreshed list no longer knows the app of this page.
      await navigate({ to: "/", search: {} });
      await refreshApps();
    } catch (error) {
      close();
      showError(error);
    } finally {
      setDeleting(false);
    }
  };

  // Can't be dismissed while the deletion runs: the change is ignored and the cancel button is
  // disabled. Both checkboxes are locked as well, since their values have already been used.
  return (
    <Dialog
      alert
      open={open}
      onOpenChange={(next) => !next && !isDeleting && close()}
      title={t("navigation.appDetails.delete", { name: app.name })}
      description={t(keepProjectFiles ? texts.keepsFiles : texts[app.type])}
      footer={
        <>
          <Button disabled={isDeleting} onClick={close}>
            {t("common:cancel")}
          </Button>
          <Button variant="danger" busy={isDeleting} onClick={() => void remove()}>
            {isDeleting ? t("common:deleting") : t("navigation.appDetails.deleteApp")}
          </Button>
        </>
      }
    >
      <Checkbox
        label={t("navigation.appDetails.keepProjectFilesOn")}
        description={
          <>
            {richText(
              t("navigation.appDetails.preservesFolder", { folder: app.resolvedPath ?? "" }),
              {
                code: <code className="text-micro wrap-anywhere" />,
              },
            )}
          </>
        }
        checked={keepProjectFiles}
        disabled={isDeleting}
        onCheckedChange={setKeepProjectFiles}
      />
      {isSyncedWithDrive && (
        <Checkbox
          className="mt-3"
          label={t("navigation.appDetails.alsoDeleteProjectsFolder")}
          checked={deleteFromDrive}
          disabled={isDeleting}
          onCheckedChange={setDeleteFromDrive}
        />
      )}
    </Dialog>
  );
}

/** Never fails: the app is deleted all the same. */
async function deleteDriveFolder(appId: number): Promise<void> {
  // The caller awaits this outside its own try. An error that got through would skip the deletion
  // and leave the dialog busy for good, as the reset of isDeleting would not be reached.
  try {
    await ipcClient.googleDrive.deleteProjectDriveFolder({ appId });
  } catch (error) {
    // Tells the user that the folder is still in Drive and why. An empty error message is replaced
    // by a general phrase, so the sentence doesn't end in nothing.
    showError(
      phrase("home:navigation.appDetails.stayedInDrive", {
        error: errorMessage(error) || phrase("home:navigation.appDetails.unknownError"),
      }),
    );
  }
}
