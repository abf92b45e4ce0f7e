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

interface MediaDialogProps {
  file: MediaFile;
  library: MediaLibrary;
  onClose: () => void;
}

export function RenameImageDialog({ file, library, onClose }: MediaDialogProps) {
  const { appId, fileName } = file;
  const [typed, setTyped] = useState(mediaBaseName(fileName));
  const newBaseName = typed.trim();
  const isInvalid = invalidMediaNameChars.test(newBaseName);
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title="Rename Image"
      description="Rename the image without changing its extension."
      submitLabel="Save"
      canSubmit={newBaseName !== "" && !isInvalid && newBaseName !== mediaBaseName(fileName)}
      isSaving={library.isMutatingMedia}
      onSubmit={() =>
        library.renameMediaFile({ appId, fileName, newBaseName }, { onSuccess: onClose })
      }
    >
      <p className="text-small wrap-anywhere text-2">Current file: {fileName}</p>
      <Field error={isInvalid && String.raw`Name contains invalid characters (<>:"/\|?*)`}>
        <TextField
          size="lg"
          aria-label="New image name"
          placeholder="New image name"
          trailing={<span className="text-2">{mediaExtension(fileName)}</span>}
          value={typed}
          onValueChange={setTyped}
        />
      </Field>
    </FormDialog>
  );
}

export function MoveImageDialog({ file, library, onClose }: MediaDialogProps) {
  const { appId: sourceAppId, fileName } = file;
  const { apps } = useApps();
  const [targetAppId, setTargetAppId] = useState<number | null>(null);
  const move = () => {
    if (targetAppId !== null)
      library.moveMediaFile({ sourceAppId, fileName, targetAppId }, { onSuccess: onClose });
  };
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title="Move Image"
      description={
        <>
          Move <strong className="font-semibold">{fileName}</strong> to another app.
        </>
      }
      submitLabel="Move"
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

export function DeleteImageDialog({ file, library, onClose }: MediaDialogProps) {
  const { appId, fileName } = file;
  return (
    <ConfirmDialog
      isOpen
      title="Delete Image"
      message={
        <>
          Are you sure you want to delete <strong className="font-semibold">{fileName}</strong>?
          This action cannot be undone.
        </>
      }
      confirmText="Delete"
      confirmDisabled={library.isMutatingMedia}
      onConfirm={() => library.deleteMediaFile({ appId, fileName }, { onSuccess: onClose })}
      onCancel={() => !library.isMutatingMedia && onClose()}
    />
  );
}
