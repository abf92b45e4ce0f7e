/*
 * Offers to delete the application's data, and then asks for a restart. The button only opens a
 * confirmation; confirming it runs the reset on the host. The result, a list of folders that could
 * not be deleted, opens the restart dialog, while a failure shows an error and leaves the page
 * usable.
 */
import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Kept as a phrase because it is used twice: translated by itself in the row, and passed as a
 * value into the question of the confirmation.
 */
const consequence = phrase("settings:rows.deleteAllAppsChats");

export function ResetEverything() {
  const { t } = useTranslator("settings");
  // Undefined while the settings load or when no custom folder is set; the confirmation then
  // leaves out the line that names the folder.
  const folder = useSettings().settings?.customAppsFolder;
  const [isAsking, setAsking] = useState(false);
  // The data stays undefined until a reset succeeds, which is how RestartDialog tells "not done"
  // from "done with nothing left over".
  const {
    mutate: reset,
    isPending,
    data: remaining,
  } = useMutation({
    mutationFn: () => ipcClient.system.resetAll(),
    onError(error) {
      console.error("Error resetting:", error);
      showError(error.message || t("rows.unknownErrorOccurred"));
    },
    // Closes the confirmation on success and on failure. Until then it can stay open with its
    // confirm button disabled; canceling at that point hides the dialog but doesn't stop the
    // reset.
    onSettled: () => setAsking(false),
  });
  const label = isPending ? t("rows.resetting") : t("rows.resetEverything");
  return (
    <div className="mt-4 flex flex-wrap items-center gap-x-6 gap-y-2 rounded-2 border border-danger-line bg-danger-wash p-3">
      <div className="min-w-xs flex-1">
        <h3 className="font-medium">{t("rows.resetEverything")}</h3>
        <p className="text-small text-2">{t(consequence)}</p>
      </div>
      <Button variant="danger-line" busy={isPending} onClick={() => setAsking(true)}>
        {label}
      </Button>
      <ConfirmDialog
        isOpen={isAsking}
        title={t("rows.resetEverything")}
        message={t("rows.sureWantResetEverything", { consequence })}
        confirmText={label}
        confirmDisabled={isPending}
        onConfirm={() => reset()}
        onCancel={() => setAsking(false)}
      >
        {folder && <p>{t("rows.resetDeletesAppsIn", { folder })}</p>}
        <p className="text-2">{t("rows.projectsInFoldersOwn")}</p>
      </ConfirmDialog>
      <RestartDialog remaining={remaining} />
    </div>
  );
}

/** Cannot be left: without its data, the application can do nothing else. */
function RestartDialog({ remaining }: { remaining: string[] | undefined }) {
  const { t } = useTranslator("settings");
  // An empty list opens the dialog too, since it means that everything was deleted. Only a list
  // with entries adds the paragraph, so ["/a", "/b"] is shown as "/a, /b".
  return (
    <Dialog
      alert
      open={remaining !== undefined}
      title={t("rows.successfullyResetEverything")}
      description={t("rows.restartApplication")}
      footer={
        <Button
          variant="ink"
          onClick={() => void ipcClient.system.restartVelkrinStudio().catch(showError)}
        >
          {t("rows.restart")}
        </Button>
      }
    >
      {remaining?.length ? (
        <p className="wrap-anywhere">
          {t("rows.resetCouldNotDelete", { folders: remaining.join(", ") })}
        </p>
      ) : null}
    </Dialog>
  );
}
