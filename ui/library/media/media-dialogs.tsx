// Each dialog is mounted for one file. After a failure, which the library shows, it stays open.
import { useState } from "react";
import type { MediaFile } from "#bridge/contracts/media.ts";
import {
  invalidMediaNameChars,
  mediaBaseName,
  mediaExtension,
} from "#bridge/shared/media-names.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { TargetAppSelector } from "#ui/shared/image-generation/target-app-selector.tsx";
import type { MediaLibrary } from "#ui/base/data/use-media-library.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface MediaDialogProps {
  file: MediaFile;
  library: MediaLibrary;
  /**
   * Runs when the user closes the dialog and, passed as onSuccess, after a change that went
   * through. A failed change does not call it.
   */
  onClose: () => void;
}

/**
 * Changes the base name alone: the extension stands beside the field as fixed text and is not part
 * of what is sent.
 */
export function RenameImageDialog({ file, library, onClose }: MediaDialogProps) {
  const { t } = useTranslator("home");
  const { appId, fileName } = file;
  // The initial value counts only on mount, so a dialog kept mounted for another file would still
  // hold the old name.
  const [typed, setTyped] = useState(mediaBaseName(fileName));
  // The checks and the request use the trimmed text, while the field keeps what was typed: " fox.2
  // " is sent as "fox.2".
  const newBaseName = typed.trim();
  // The shared pattern must have neither the g nor the y flag, or test() would remember its
  // position from one render to the next.
  const isInvalid = invalidMediaNameChars.test(newBaseName);
  // The dialog is open for as long as it is mounted, so a change of the open state can only mean
  // closing and goes straight to onClose.
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t("library.media.renameImage")}
      description={t("library.media.renameImageWithoutChanging")}
      submitLabel={t("common:save")}
      canSubmit={newBaseName !== "" && !isInvalid && newBaseName !== mediaBaseName(fileName)}
      isSaving={library.isMutatingMedia}
      onSubmit={() =>
        library.renameMediaFile({ appId, fileName, newBaseName }, { onSuccess: onClose })
      }
    >
      <p className="text-small wrap-anywhere text-2">
        {t("library.media.currentFile", { fileName })}
      </p>
      <Field error={isInvalid && t("library.media.nameContainsInvalidCharacters")}>
        <TextField
          selectText
          size="lg"
          aria-label={t("library.media.newImageName")}
          placeholder={t("library.media.newImageName")}
          trailing={<span className="text-2">{mediaExtension(fileName)}</span>}
          value={typed}
          onValueChange={setTyped}
        />
      </Field>
    </FormDialog>
  );
}

/**
 * Moves the file under its present name to an app picked from a list that leaves out the app it is
 * in.
 */
export function MoveImageDialog({ file, library, onClose }: MediaDialogProps) {
  const { t } = useTranslator("home");
  const { appId: sourceAppId, fileName } = file;
  const { apps } = useApps();
  // Null means that no app is picked yet, which keeps the submit button off.
  const [targetAppId, setTargetAppId] = useState<number | null>(null);
  const move = () => {
    // The check narrows the type to a number and guards a submit without a choice. Comparing with
    // null, not by truthiness, lets an id of 0 count as chosen.
    if (targetAppId !== null)
      library.moveMediaFile({ sourceAppId, fileName, targetAppId }, { onSuccess: onClose });
  };
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t("library.media.moveImage")}
      description={
        <>
          {richText(t("library.media.moveToAnotherApp", { fileName }), {
            strong: <strong className="font-semibold" />,
          })}
        </>
      }
      submitLabel={t("library.media.move")}
      canSubmit={targetAppId !== null}
      isSaving={library.isMutatingMedia}
      onSubmit={move}
    >
      <TargetAppSelector
        apps={apps.filter(({ id }) => id !== sourceAppId)}
        selectedAppId={targetAppId}
        onSelect={setTargetAppId}
        disabled={library.isMutatingMedia}
      />
    </FormDialog>
  );
}

/**
 * Cancelling is ignored while a media change runs, so the dialog stays until the deletion succeeds
 * and closes it, or fails and leaves it open to be cancelled or tried again.
 */
export function DeleteImageDialog({ file, library, onClose }: MediaDialogProps) {
  const { t } = useTranslator("home");
  const { appId, fileName } = file;
  return (
    <ConfirmDialog
      isOpen
      title={t("library.media.deleteImage")}
      message={
        <>
          {richText(t("library.media.sureToDelete", { fileName }), {
            strong: <strong className="font-semibold" />,
          })}
        </>
      }
      confirmText={t("common:delete")}
      confirmDisabled={library.isMutatingMedia}
      onConfirm={() => library.deleteMediaFile({ appId, fileName }, { onSuccess: onClose })}
      onCancel={() => !library.isMutatingMedia && onClose()}
    />
  );
}
