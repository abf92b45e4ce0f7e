/*
 * Asks for confirmation, then hands the work to `move`: it opens the folder picker through
 * `ipcClient`, sends the choice to `changeAppLocation`, reloads the apps and reports success in a
 * toast. The steps run in that order, and `isMoving` marks the whole run, picker included.
 */
import { useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { AppDialogProps } from "./app-dialog-props.ts";

/** Moves the folder of the app into another one, which the user picks. */
export function MoveAppDialog({ app, open, close }: AppDialogProps) {
  const { t } = useTranslator("home");
  const [isMoving, setMoving] = useState(false);
  const { refreshApps } = useApps();

  const move = async () => {
    setMoving(true);
    try {
      // Cuts the last separator and what follows it, so the picker starts in the parent:
      // "/work/apps/shop" gives "/work/apps". Without a `resolvedPath` the default is undefined.
      const { path, canceled } = await ipcClient.app.selectAppLocation({
        defaultPath: app.resolvedPath?.replace(/[\\/][^\\/]*$/, ""),
      });
      if (!canceled && path) {
        await ipcClient.app.changeAppLocation({ appId: app.id, parentDirectory: path });
        await refreshApps();
        showSuccess(t("navigation.appDetails.appLocationUpdated"));
      }
    } catch (error) {
      showError(errorMessage(error));
    } finally {
      setMoving(false);
      // Runs after success, failure and a canceled picker alike, so another try begins by opening
      // the dialog again.
      close();
    }
  };

  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && close()}
      title={t("navigation.appDetails.changeAppLocation")}
      description={t("navigation.appDetails.selectFolderWhereApp")}
      footer={
        <>
          <Button onClick={close}>{t(isMoving ? "common:close" : "common:cancel")}</Button>
          <Button variant="ink" busy={isMoving} onClick={() => void move()}>
            {isMoving ? t("navigation.appDetails.moving") : t("navigation.appDetails.selectFolder")}
          </Button>
        </>
      }
    />
  );
}
