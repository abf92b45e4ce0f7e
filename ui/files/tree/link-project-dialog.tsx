/*
 * Asks for another project and a path inside it, then requests a symbolic link there to the source
 * entry. The choice and the typed path are local state, and each render derives the target and the
 * trimmed path from them. The create button hands the target to a mutation. Success shows a toast
 * and closes the dialog, while failure shows the error and leaves the dialog open with its input.
 */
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
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface LinkProjectDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  sourceAppId: number;
  sourcePath: string;
}

/** Makes a file or folder appear in another project, as a symbolic link. */
export function LinkProjectDialog({ sourceAppId, sourcePath, ...dialog }: LinkProjectDialogProps) {
  const { t } = useTranslator("home");
  const candidates = useApps().apps.filter(({ id }) => id !== sourceAppId);
  const [chosenId, setChosenId] = useState<number>();
  // The source path is just the starting value: a later change of the prop does not replace the
  // text while the dialog stays mounted.
  const [typedPath, setTypedPath] = useState(sourcePath);
  // Until a choice is made, or when the chosen project has left the list, the first candidate
  // stands in. With candidates 4 and 7 and no choice the target is 4. It is undefined when there
  // is no other project, which disables the create button.
  const target = candidates.find(({ id }) => id === chosenId) ?? candidates[0];
  const targetPath = typedPath.trim();

  const link = useMutation({
    // The whole target is the mutation's variable, so the success toast names the project that was
    // linked even if the selection changes while the request runs.
    mutationFn: ({ id }: { id: number; name: string }) =>
      ipcClient.symlink.create({ sourceAppId, sourcePath, targetAppId: id, targetPath }),
    onSuccess(_link, { name }) {
      showSuccess(t("files.tree.linkedInto", { sourcePath, name }));
      dialog.onOpenChange(false);
    },
    onError: (error) => showError(t("files.tree.failedCreateLink", { error: errorMessage(error) })),
  });

  return (
    <Dialog
      {...dialog}
      title={t("files.tree.linkAnotherProject2")}
      description={
        <>
          {richText(t("files.tree.whatLinkingDoes", { sourcePath }), {
            code: <code className="text-code text-1" />,
          })}
        </>
      }
      footer={
        <>
          <Button disabled={link.isPending} onClick={() => dialog.onOpenChange(false)}>
            {t("common:cancel")}
          </Button>
          <Button
            variant="ink"
            busy={link.isPending}
            disabled={!target || targetPath === ""}
            onClick={() => target && link.mutate(target)}
          >
            {link.isPending ? t("files.tree.linking") : t("files.tree.createLink")}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <Field label={t("files.tree.targetProject")}>
          <Select
            size="lg"
            placeholder={t("files.tree.selectProject")}
            options={candidates.map(({ id, name }) => ({ value: id, label: name }))}
            value={target?.id ?? null}
            onValueChange={setChosenId}
          />
        </Field>
        <Field label={t("files.tree.pathInTargetProject")}>
          <TextField
            mono
            size="lg"
            placeholder={t("files.tree.eGSharedComponent")}
            spellCheck={false}
            value={typedPath}
            onValueChange={(text) => setTypedPath(text)}
          />
        </Field>
      </div>
    </Dialog>
  );
}
