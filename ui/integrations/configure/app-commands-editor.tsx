/*
 * Shows and edits the install command, start command and preview URL of one app in a card. The
 * card body is a loading line, a form, an invitation to configure, or a read-only list with edit
 * and clear buttons. Text typed into the form goes to an atom for the app instead of local state,
 * so a mount that finds text there opens the form at once. Saving trims the texts, sends them over
 * IPC, refreshes the app, closes the form and then restarts the app.
 */
import { useMutation } from "@tanstack/react-query";
import { Plus } from "lucide-react";
import { useAtom } from "jotai";
import { useState } from "react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { appFieldName } from "#bridge/contracts/chat.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useApp } from "#ui/base/data/use-apps.ts";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { IntegrationCard } from "../integration-card.tsx";
import { FactList } from "./fact-list.tsx";
import { InfoHint } from "./info-hint.tsx";

type Commands = Pick<AppDetails, "installCommand" | "startCommand" | "previewUrl">;

/**
 * Clearing is an ordinary save of three nulls, so it gets the same toast, refresh and restart as
 * the form.
 */
const defaults = { installCommand: null, startCommand: null, previewUrl: null };

export function AppCommandsEditor({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { app, refreshApp } = useApp(appId);
  // The initializer runs once per mount, so a new `appId` alone would leave the editor on the
  // former app's atom. ConfigurePanel prevents this by keying its container with the app id.
  const [begunAtom] = useState(() => begunFieldAtom<Commands>(appFieldName("commands", appId)));
  const [begun, setBegun] = useAtom(begunAtom);
  // Read at mount only. A form that was opened but not typed in leaves nothing in the atom, so it
  // is closed after the next mount.
  const [isEditing, setEditing] = useState(begun !== undefined);
  // Both resets are needed: with the text left in the atom, the next mount would open the form
  // again.
  const close = () => {
    setBegun(undefined);
    setEditing(false);
  };
  const { mutate: save, isPending } = useMutation({
    mutationFn: (commands: Commands) => ipcClient.app.updateAppCommands({ appId, ...commands }),
    async onSuccess() {
      // Awaited before `close`, so the list that replaces the form already has the saved values.
      // The mutation stays pending meanwhile, which keeps the save button busy.
      await refreshApp();
      showSuccess(t("integrations.configure.appCommandsSaved"));
      close();
      // The preview shows how that goes.
      ipcClient.app.restartApp({ appId }).catch(console.error);
    },
    // The form stays open and the atom keeps its text, so the user can correct it and save again.
    onError: ({ message }) =>
      showError(t("integrations.configure.failedSaveAppCommands", { message })),
  });

  const renderBody = () => {
    if (!app) return <p className="text-2">{t("integrations.configure.loadingAppCommands")}</p>;
    // Tested before the case of no commands, since the form must also open for an app that has
    // none. Begun text wins over the stored values, which fill the form until the first change.
    if (isEditing) {
      return (
        <CommandsForm
          texts={begun ?? app}
          onChange={setBegun}
          isSaving={isPending}
          onSave={save}
          onCancel={close}
        />
      );
    }
    // The commands count only as a pair. An install command without a start command and without a
    // preview URL still shows the default message, while a preview URL alone is enough for the
    // list below.
    if (!(app.installCommand && app.startCommand) && !app.previewUrl) {
      return (
        <>
          <p className="text-2">{t("integrations.configure.usingDefaultInstallStart")}</p>
          <Button className="self-start" onClick={() => setEditing(true)}>
            <Plus />
            {t("integrations.configure.configureCustomCommands")}
          </Button>
        </>
      );
    }
    return (
      <>
        <FactList
          facts={{
            [t("integrations.configure.installCommand")]: app.installCommand,
            [t("integrations.configure.startCommand")]: app.startCommand,
            [t("integrations.configure.previewUrl")]: app.previewUrl,
          }}
        />
        <div className="flex gap-2">
          <Button onClick={() => setEditing(true)}>{t("common:edit")}</Button>
          <Button disabled={isPending} onClick={() => save(defaults)}>
            {t("integrations.configure.clear")}
          </Button>
        </div>
      </>
    );
  };

  return (
    <IntegrationCard
      title={t("integrations.configure.appCommands")}
      actions={<InfoHint text={t("integrations.configure.configureCustomInstallStart")} />}
    >
      {renderBody()}
    </IntegrationCard>
  );
}

interface CommandsFormProps {
  texts: Commands;
  /**
   * Receives all three texts after a change to one of them, untrimmed.
   */
  onChange: (texts: Commands) => void;
  isSaving: boolean;
  /**
   * Receives trimmed texts, with null for a blank one.
   */
  onSave: (commands: Commands) => void;
  onCancel: () => void;
}

function CommandsForm({ texts, onChange, isSaving, onSave, onCancel }: CommandsFormProps) {
  const { t } = useTranslator("home");
  const { installCommand, startCommand, previewUrl } = texts;
  // Builds the value and change handler of one field. The three texts are named one by one because
  // `texts` may be the whole app, whose other properties don't belong in the atom. The computed
  // name comes last to win: typing "x" as start command beside install command "a" gives "a", "x"
  // and the old URL.
  const bind = (name: keyof Commands) => ({
    value: texts[name] ?? "",
    onValueChange: (text: string) =>
      onChange({ installCommand, startCommand, previewUrl, [name]: text }),
  });
  // Derived for checking and saving, while the fields keep the raw text; otherwise a space typed
  // between two words would vanish at once. A text of blanks becomes "" and then null.
  const commands = {
    installCommand: installCommand?.trim() || null,
    startCommand: startCommand?.trim() || null,
    previewUrl: previewUrl?.trim() || null,
  };
  // An exclusive or: "a" with a blank start command compares false with true and yields the
  // message. Two blank or two filled commands yield false, which means no error.
  const commandsError =
    !commands.installCommand !== !commands.startCommand &&
    t("integrations.configure.bothCommandsRequiredWhen");
  const urlError =
    commands.previewUrl !== null &&
    !/^https?:\/\//.test(commands.previewUrl) &&
    t("integrations.configure.previewUrlMustStart");

  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        onSave(commands);
      }}
    >
      <Field label={t("integrations.configure.installCommand")}>
        <TextField
          mono
          autoFocus
          placeholder={t("integrations.configure.pnpmInstall")}
          {...bind("installCommand")}
        />
      </Field>
      <Field label={t("integrations.configure.startCommand")} error={commandsError}>
        <TextField
          mono
          placeholder={t("integrations.configure.pnpmDev")}
          {...bind("startCommand")}
        />
      </Field>
      <Field
        label={t("integrations.configure.previewUrlOptional")}
        description={t("integrations.configure.useNonNodeBackends")}
        error={urlError}
      >
        <TextField
          mono
          placeholder={t("integrations.configure.httpLocalhost10202")}
          {...bind("previewUrl")}
        />
      </Field>
      <div className="flex gap-2">
        <Button
          type="submit"
          variant="ink"
          busy={isSaving}
          disabled={Boolean(commandsError || urlError)}
        >
          {isSaving ? t("common:saving") : t("common:save")}
        </Button>
        <Button onClick={onCancel}>{t("common:cancel")}</Button>
      </div>
    </form>
  );
}
