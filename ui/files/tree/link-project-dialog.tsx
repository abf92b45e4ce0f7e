import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";

interface LinkProjectDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  sourceAppId: number;
  sourcePath: string;
}

/** Makes a file or folder appear in another project, as a symbolic link. */
export function LinkProjectDialog({ sourceAppId, sourcePath, ...dialog }: LinkProjectDialogProps) {
  const candidates = useApps().apps.filter(({ id }) => id !== sourceAppId);
  const [chosenId, setChosenId] = useState<number>();
  const [typedPath, setTypedPath] = useState(sourcePath);
  const target = candidates.find(({ id }) => id === chosenId) ?? candidates[0];
  const targetPath = typedPath.trim();

  const link = useMutation({
    mutationFn: ({ id }: { id: number; name: string }) =>
      ipcClient.symlink.create({ sourceAppId, sourcePath, targetAppId: id, targetPath }),
    onSuccess(_link, { name }) {
      showSuccess(`Linked "${sourcePath}" into ${name}`);
      dialog.onOpenChange(false);
    },
    onError: (error) => showError(`Failed to create link: ${errorMessage(error)}`),
  });

  return (
    <Dialog
      {...dialog}
      title="Link to another project"
      description={
        <>
          Creates a symlink in the target project pointing at{" "}
          <code className="text-code text-1">{sourcePath}</code>. Edits in either project affect the
          same file.
        </>
      }
      footer={
        <>
          <Button disabled={link.isPending} onClick={() => dialog.onOpenChange(false)}>
            Cancel
          </Button>
          <Button
            variant="ink"
            busy={link.isPending}
            disabled={!target || targetPath === ""}
            onClick={() => target && link.mutate(target)}
          >
            {link.isPending ? "Linking..." : "Create Link"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <Field label="Target project">
          <Select
            size="lg"
            placeholder="Select a project"
            options={candidates.map(({ id, name }) => ({ value: id, label: name }))}
            value={target?.id ?? null}
            onValueChange={setChosenId}
          />
        </Field>
        <Field label="Path in target project">
          <TextField
            mono
            size="lg"
            placeholder="e.g. shared/component.tsx"
            spellCheck={false}
            value={typedPath}
            onValueChange={(text) => setTypedPath(text)}
          />
        </Field>
      </div>
    </Dialog>
  );
}
