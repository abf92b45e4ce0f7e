import { useMutation } from "@tanstack/react-query";
import { Plus } from "lucide-react";
import { useState } from "react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useApp } from "#ui/base/data/use-apps.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { IntegrationCard } from "../integration-card.tsx";
import { FactList } from "./fact-list.tsx";
import { InfoHint } from "./info-hint.tsx";

type Commands = Pick<AppDetails, "installCommand" | "startCommand" | "previewUrl">;

const defaults = { installCommand: null, startCommand: null, previewUrl: null };

export function AppCommandsEditor({ appId }: { appId: number }) {
  const { app, refreshApp } = useApp(appId);
  const [isEditing, setEditing] = useState(false);
  const { mutate: save, isPending } = useMutation({
    mutationFn: (commands: Commands) => ipcClient.app.updateAppCommands({ appId, ...commands }),
    async onSuccess() {
      await refreshApp();
      showSuccess("App commands saved");
      setEditing(false);
    },
    onError: ({ message }) => showError(`Failed to save app commands: ${message}`),
  });

  const renderBody = () => {
    if (!app) return <p className="text-2">Loading app commands...</p>;
    if (isEditing) {
      return (
        <CommandsForm
          stored={app}
          isSaving={isPending}
          onSave={save}
          onCancel={() => setEditing(false)}
        />
      );
    }
    if (!(app.installCommand && app.startCommand) && !app.previewUrl) {
      return (
        <>
          <p className="text-2">Using default install and start commands</p>
          <Button className="self-start" onClick={() => setEditing(true)}>
            <Plus />
            Configure Custom Commands
          </Button>
        </>
      );
    }
    return (
      <>
        <FactList
          facts={{
            "Install Command": app.installCommand,
            "Start Command": app.startCommand,
            "Preview URL": app.previewUrl,
          }}
        />
        <div className="flex gap-2">
          <Button onClick={() => setEditing(true)}>Edit</Button>
          <Button disabled={isPending} onClick={() => save(defaults)}>
            Clear
          </Button>
        </div>
      </>
    );
  };

  return (
    <IntegrationCard
      title="App Commands"
      actions={
        <InfoHint text="Configure custom install and start commands for your app, plus an optional preview URL for non-Node backends. Leave empty to use the default pnpm commands." />
      }
    >
      {renderBody()}
    </IntegrationCard>
  );
}

interface CommandsFormProps {
  stored: Commands;
  isSaving: boolean;
  onSave: (commands: Commands) => void;
  onCancel: () => void;
}

function CommandsForm({ stored, isSaving, onSave, onCancel }: CommandsFormProps) {
  const [texts, setTexts] = useState(stored);
  const bind = (name: keyof Commands) => ({
    value: texts[name] ?? "",
    onValueChange: (text: string) => setTexts({ ...texts, [name]: text }),
  });
  const commands = {
    installCommand: texts.installCommand?.trim() || null,
    startCommand: texts.startCommand?.trim() || null,
    previewUrl: texts.previewUrl?.trim() || null,
  };
  const commandsError =
    !commands.installCommand !== !commands.startCommand &&
    "Both commands are required when customizing.";
  const urlError =
    commands.previewUrl !== null &&
    !/^https?:\/\//.test(commands.previewUrl) &&
    "Preview URL must start with http:// or https://.";

  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        event.preventDefault();
        onSave(commands);
      }}
    >
      <Field label="Install Command">
        <TextField mono autoFocus placeholder="pnpm install" {...bind("installCommand")} />
      </Field>
      <Field label="Start Command" error={commandsError}>
        <TextField mono placeholder="pnpm dev" {...bind("startCommand")} />
      </Field>
      <Field
        label="Preview URL (optional)"
        description="Use for non-Node backends (e.g. Django, Flask). Overrides the auto-detected dev-server URL."
        error={urlError}
      >
        <TextField mono placeholder="http://localhost:10202" {...bind("previewUrl")} />
      </Field>
      <div className="flex gap-2">
        <Button
          type="submit"
          variant="ink"
          busy={isSaving}
          disabled={Boolean(commandsError || urlError)}
        >
          {isSaving ? "Saving..." : "Save"}
        </Button>
        <Button onClick={onCancel}>Cancel</Button>
      </div>
    </form>
  );
}
