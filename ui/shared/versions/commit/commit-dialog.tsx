/*
 * Renders a commit dialog around a model that the caller supplies: a message field, the list of
 * changed files, and a footer with close and commit buttons. The message, the open state and the
 * running actions all live in the model, and every change goes back through its functions. A click
 * on a file calls `model.showDiff`. Titles, test ids, a second footer action and extra content
 * come from the caller.
 */
import { type ReactNode, useId } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ChangedFilesList } from "./changed-file.tsx";
import type { CommitDialogModel } from "./use-commit-dialog.ts";

interface CommitDialogProps {
  model: CommitDialogModel;
  title: string;
  description: string;
  filesHeading: string;
  testIds: Record<"dialog" | "message" | "files" | "commit", string>;
  /** Stands at the left of the footer. */
  secondaryAction?: ReactNode;
  /** Stands under the files. */
  children?: ReactNode;
}

/** Turns the uncommitted changes of an app into a version. */
export function CommitDialog({
  model,
  title,
  description,
  filesHeading,
  testIds,
  secondaryAction,
  children,
}: CommitDialogProps) {
  const { t } = useTranslator("home");
  // The footer's submit button is handed to the dialog apart from the form, so this id, given to
  // both, is what ties them together.
  const formId = useId();
  const isBusy = model.isCommitting || model.isDiscarding;
  // A message of spaces alone trims to nothing and does not count, and an empty file list blocks
  // the commit even with a message typed.
  const canCommit = !isBusy && model.message.trim() !== "" && model.files.length > 0;
  // `open` follows the model alone, so a request to open is ignored. During a discard neither a
  // dismissal nor the footer button closes the dialog. During a commit both do, and `model.close`
  // then keeps the typed draft.
  return (
    <Dialog
      open={model.isOpen}
      onOpenChange={(open) => !open && !model.isDiscarding && model.close()}
      size="lg"
      title={title}
      description={description}
      data-testid={testIds.dialog}
      footer={
        <>
          {secondaryAction && <span className="mr-auto">{secondaryAction}</span>}
          {/* A hook may take minutes, and the commit goes on. */}
          <Button disabled={model.isDiscarding} onClick={model.close}>
            {t(model.isCommitting ? "common:close" : "preview.cancel")}
          </Button>
          <Button
            variant="ink"
            type="submit"
            form={formId}
            busy={model.isCommitting}
            disabled={!canCommit}
            data-testid={testIds.commit}
          >
            {t(model.isCommitting ? "preview.committing" : "preview.commit")}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a new page.
          event.preventDefault();
          // Tested here as well, so that a submit does not depend on the button's state alone.
          if (canCommit) model.commit();
        }}
      >
        <Field label={t("preview.commitMessage")}>
          <TextField
            value={model.message}
            onValueChange={(text) => model.setMessage(text)}
            placeholder={t("preview.commitMessagePlaceholder")}
            data-testid={testIds.message}
          />
        </Field>
        <section className="flex flex-col gap-1">
          <h3 className="font-medium">{filesHeading}</h3>
          <ChangedFilesList
            files={model.files}
            onSelectFile={model.showDiff}
            disabled={isBusy}
            testId={testIds.files}
          />
        </section>
        {children}
      </form>
    </Dialog>
  );
}
