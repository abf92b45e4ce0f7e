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
import type { AppDialogProps } from "./app-dialog-props.ts";

const texts = {
  keepsFiles:
    "This will remove the app, metadata, and chat history from Morvint Studio. Your project folder and files on disk will be preserved.",
  app: "This action is irreversible. All app files, directories, and chat history will be permanently deleted from your computer.",
  // The host never removes a folder that it did not make for the project.
  chat: "This action is irreversible. The project and its chat history will be permanently deleted. Its folder is deleted only if Morvint Studio created it: a folder that you chose stays as it is.",
};

export function DeleteAppDialog({ app, open, close }: AppDialogProps) {
  const [keepProjectFiles, setKeepProjectFiles] = useState(false);
  const [deleteFromDrive, setDeleteFromDrive] = useState(false);
  const isSyncedWithDrive = useQuery(driveSyncStatusQuery(app.id)).data?.enabled;
  const [isDeleting, setDeleting] = useState(false);
  const selectApp = useSetAtom(selectedAppIdAtom);
  const selectChat = useSetAtom(selectedChatIdAtom);
  const navigate = useNavigate();
  const { refreshApps } = useApps();

  const remove = async () => {
    setDeleting(true);
    // First, since the host finds the folder through the app.
    if (deleteFromDrive) await deleteDriveFolder(app.id);
    try {
      await ipcClient.app.deleteApp({ appId: app.id, keepProjectFiles });
      close();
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

  return (
    <Dialog
      alert
      open={open}
      onOpenChange={(next) => !next && !isDeleting && close()}
      title={`Delete "${app.name}"?`}
      description={keepProjectFiles ? texts.keepsFiles : texts[app.type]}
      footer={
        <>
          <Button disabled={isDeleting} onClick={close}>
            Cancel
          </Button>
          <Button variant="danger" busy={isDeleting} onClick={() => void remove()}>
            {isDeleting ? "Deleting..." : "Delete App"}
          </Button>
        </>
      }
    >
      <Checkbox
        label="Keep project files on disk"
        description={
          <>
            Preserves your source code and local directory at{" "}
            <code className="text-micro wrap-anywhere">{app.resolvedPath}</code>.
          </>
        }
        checked={keepProjectFiles}
        disabled={isDeleting}
        onCheckedChange={setKeepProjectFiles}
      />
      {isSyncedWithDrive && (
        <Checkbox
          className="mt-3"
          label="Also delete this project's folder from Google Drive"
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
  try {
    await ipcClient.googleDrive.deleteProjectDriveFolder({ appId });
  } catch (error) {
    showError(
      `Deleted locally, but failed to delete from Google Drive: ${errorMessage(error) || "Unknown error"}`,
    );
  }
}
