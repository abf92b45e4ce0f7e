/*
 * Takes a name for a new app and runs the steps that follow in order: create the app, set up a
 * Neon project if the template needs one, select the first chat, close. The name is checked while
 * it is typed, and only a usable one can be submitted. While the steps run, the dialog can be
 * neither closed nor submitted again.
 */
import { type FormEvent, useId, useState } from "react";
import type { AppTemplate } from "#bridge/contracts/template.ts";
import { templatesNeedingNeon } from "#bridge/shared/built-in-templates.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { createNeonProjectForTemplate } from "#ui/shared/first-prompt/neon-template.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useCreateApp } from "./use-create-app.ts";
import { useNewAppName } from "#ui/base/data/use-app-names.ts";

interface CreateAppDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The selected template, from which the host creates the app. */
  template: AppTemplate | undefined;
}

/** Asks for a name, creates the app and opens its first chat. */
export function CreateAppDialog({ open, onOpenChange, template }: CreateAppDialogProps) {
  const { t } = useTranslator("home");
  // The submit button stands in the footer, outside the form, and is tied to it by this id.
  const formId = useId();
  const [text, setText] = useState("");
  const [isCreating, setCreating] = useState(false);
  // `name` is derived from the typed text, and it is `name` that is sent, not the text itself.
  const { name, isTaken, isUsable, otherFolderName } = useNewAppName(text);
  const { createApp } = useCreateApp();
  const { selectChat } = useSelectChat();

  // The later steps need the ids that `createApp` returns. If one of them throws, the rest is
  // skipped, the error is shown as a toast, and the dialog stays open with the text kept.
  const create = async () => {
    setCreating(true);
    try {
      const { app, chatId } = await createApp({ name });
      if (template && templatesNeedingNeon.includes(template.id))
        await createNeonProjectForTemplate({ appId: app.id, appName: app.name });
      selectChat({ chatId, appId: app.id });
      setText("");
      onOpenChange(false);
    } catch (error) {
      console.error("Error creating app:", error);
      showError(error);
    } finally {
      // Runs after a failure too; without it the dialog would stay locked.
      setCreating(false);
    }
  };
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    // A second submit during the first would start another creation.
    if (isUsable && !isCreating) void create();
  };

  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !isCreating && onOpenChange(next)}
      title={t("createNewApp")}
      description={t("createAppUsingTemplate", { template: template?.title ?? "" })}
      footer={
        <>
          <Button disabled={isCreating} onClick={() => onOpenChange(false)}>
            {t("common:cancel")}
          </Button>
          <Button type="submit" form={formId} variant="ink" disabled={!isUsable} busy={isCreating}>
            {isCreating ? t("common:creating") : t("createApp")}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit}>
        <Field
          label={t("appName")}
          disabled={isCreating}
          error={isTaken && t("appNameAlreadyExists")}
          description={otherFolderName && t("appFolderPreview", { folderName: otherFolderName })}
        >
          <TextField
            size="lg"
            placeholder={t("enterAppName")}
            value={text}
            onValueChange={(next) => setText(next)}
          />
        </Field>
      </form>
    </Dialog>
  );
}
