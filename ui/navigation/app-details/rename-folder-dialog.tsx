/*
 * Edits the name of the app's folder and sends it through `renameApp` together with the unchanged
 * app name. The field holds the text as typed, while `folderName` is worked out from it on each
 * render; that cleaned form is what gets previewed and sent. A finished rename closes the dialog
 * first and reloads the apps after.
 */
import { type FormEvent, useId, useState } from "react";
import { sanitizeAppFolderName } from "#bridge/shared/app-names.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { folderNameOf } from "#ui/shared/folder-name.ts";
import type { AppDialogProps } from "./app-dialog-props.ts";

/** Renames the folder and leaves the app's name as it is. */
export function RenameFolderDialog({ app, open, close }: AppDialogProps) {
  const { t } = useTranslator("home");
  const formId = useId();
  // Falls back to the whole path when no folder name can be taken from it, so the field doesn't
  // start out empty. The function form runs on mount alone, so later renders don't overwrite what
  // the user typed.
  const [text, setText] = useState(() => folderNameOf(app.path) || app.path);
  const [isRenaming, setRenaming] = useState(false);
  const { refreshApps } = useApps();
  const folderName = sanitizeAppFolderName(text);
  // Text made of spaces alone counts as empty: it disables the button and hides the preview.
  const isEmpty = !text.trim();

  const rename = async () => {
    setRenaming(true);
    // Shows the name that is really sent. `folderName` is a constant of this render, so the call
    // below uses the same value whatever the state does next.
    setText(folderName);
    try {
      await ipcClient.app.renameApp({ appId: app.id, appName: app.name, appPath: folderName });
      // Reached just when the rename succeeded; after an error the dialog stays open with the
      // cleaned name in the field.
      close();
      await refreshApps();
    } catch (error) {
      console.error("Failed to rename folder:", error);
      showError(errorMessage(error));
    } finally {
      setRenaming(false);
    }
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // A second submit during a running rename is ignored.
    if (!isRenaming) void rename();
  };

  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && close()}
      title={t("navigation.appDetails.renameAppFolder2")}
      description={t("navigation.appDetails.changeOnlyFolderName")}
      footer={
        <>
          <Button onClick={close}>{t(isRenaming ? "common:close" : "common:cancel")}</Button>
          <Button type="submit" form={formId} variant="ink" disabled={isEmpty} busy={isRenaming}>
            {isRenaming
              ? t("navigation.appDetails.renaming")
              : t("navigation.appDetails.renameFolder2")}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit}>
        <Field
          description={
            !isEmpty && folderName !== text.trim() && t("folderSanitizedPreview", { folderName })
          }
        >
          <TextField
            selectText
            size="lg"
            aria-label={t("navigation.appDetails.enterNewFolderName")}
            placeholder={t("navigation.appDetails.enterNewFolderName")}
            value={text}
            onValueChange={(next) => setText(next)}
          />
        </Field>
      </form>
    </Dialog>
  );
}
