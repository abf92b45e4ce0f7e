/*
 * Shows a card in which the user links an app to a Neon project, by picking one from the account
 * or by creating one. useNeonConnection supplies the list with its loading and error states, and
 * these decide what the body of the card shows. Picking and creating both run through mutations of
 * useNeonChanges, which report the outcome and refresh the cached app, so no result is handed back
 * to the card. The card can also disconnect the whole account, after a confirmation.
 */
import { Plus } from "lucide-react";
import { useState } from "react";
import type { NeonProjectSummary } from "#bridge/contracts/neon.ts";
import { Button } from "#ui/kit/button.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useNeonConnection } from "#ui/base/data/use-neon-connection.ts";
import type { Formats } from "#ui/base/translations/formats.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { FieldPlaceholder, ProviderFailure, RefreshButton } from "../database/loading.tsx";
import type { SignIn } from "../database/use-sign-in.ts";
import { IntegrationCard } from "../integration-card.tsx";
import { useDisconnectNeonAccount, useNeonChanges } from "./use-neon-changes.ts";

export function NeonProjectChooser({ appId, signIn }: { appId: number; signIn: SignIn }) {
  const { t } = useTranslator("home");
  const neon = useNeonConnection(appId);
  const [isCreating, setCreating] = useState(false);

  // The order of the checks matters: loading and failure come before isCreating, so a list that
  // fails while the form is open replaces the form. The form then unmounts and loses the typed
  // name, but isCreating stays true, so an empty form returns once the list loads.
  const renderBody = () => {
    if (neon.isLoadingProjects) return <FieldPlaceholder />;
    if (neon.projectsError) {
      return (
        <ProviderFailure error={neon.projectsError} signIn={signIn} onRetry={neon.refetchProjects}>
          {t("integrations.neon.errorLoadingProjects", { message: neon.projectsError.message })}
        </ProviderFailure>
      );
    }
    // Cancelling leads back to the list. A successful creation is not reported here, because it
    // reaches the UI through the refreshed app data.
    if (isCreating) return <NewProjectForm appId={appId} onCancel={() => setCreating(false)} />;
    return (
      <>
        <ProjectSelect appId={appId} projects={neon.projects} />
        <Button className="self-start" onClick={() => setCreating(true)}>
          <Plus />
          {t("integrations.neon.createNewProject")}
        </Button>
      </>
    );
  };

  return (
    <IntegrationCard
      title={t("integrations.neon.projects")}
      description={t("integrations.neon.selectProjectDescription")}
      actions={
        <>
          <DisconnectAccount />
          <RefreshButton
            label={t("integrations.neon.refreshProjects")}
            isBusy={neon.isFetchingProjects}
            onRefresh={neon.refetchProjects}
          />
        </>
      }
    >
      {renderBody()}
    </IntegrationCard>
  );
}

function describeProject({ regionId, createdAt }: NeonProjectSummary, format: Formats): string {
  const created = new Date(createdAt);
  // A createdAt that cannot be parsed gives a Date whose time is NaN. The region then stands
  // alone, without the bullet and the date.
  if (Number.isNaN(created.getTime())) return regionId;
  return `${regionId} • ${format.date(created, { dateStyle: "medium" })}`;
}

/**
 * Links the app as soon as an option is picked, with no separate confirm step. The value stays
 * null, so the select never holds a choice of its own: its placeholder tells whether a link is
 * under way, and after a failure the same project can be picked again.
 */
function ProjectSelect({ appId, projects }: { appId: number; projects: NeonProjectSummary[] }) {
  const { t, format } = useTranslator("home");
  const { linkProject } = useNeonChanges(appId);
  if (projects.length === 0)
    return <p className="text-2">{t("integrations.neon.noProjectsFound")}</p>;
  return (
    <Field label={t("integrations.neon.project")}>
      <Select<string>
        size="lg"
        value={null}
        options={projects.map((project) => ({
          value: project.id,
          label: project.name,
          description: describeProject(project, format),
        }))}
        placeholder={t(
          `integrations.neon.${linkProject.isPending ? "connecting" : "selectAProject"}`,
        )}
        disabled={linkProject.isPending}
        onValueChange={(projectId) => linkProject.mutate(projectId)}
      />
    </Field>
  );
}

/**
 * Holds the typed name and takes everything else from the createProject mutation: its error
 * appears at the field, and its pending state locks the field and the cancel button.
 */
function NewProjectForm({ appId, onCancel }: { appId: number; onCancel: () => void }) {
  const { t } = useTranslator("home");
  const { mutate, reset, error, isPending } = useNeonChanges(appId).createProject;
  const [name, setName] = useState("");
  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        // Repeats the conditions of the button for submits that come from the keyboard. " shop "
        // is sent as "shop", while a name of spaces trims to an empty string and sends nothing.
        if (name.trim() && !isPending) mutate(name.trim());
      }}
    >
      <Field label={t("integrations.neon.projectName")} error={error?.message} disabled={isPending}>
        <TextField
          size="lg"
          autoFocus
          placeholder={t("integrations.neon.myAppDb")}
          value={name}
          onValueChange={(text) => {
            setName(text);
            // Puts the mutation back to idle, so the error of the last attempt goes away with the
            // first edit. The field is disabled while a request runs, so typing does not reset a
            // pending one.
            reset();
          }}
        />
      </Field>
      <div className="flex gap-2">
        <Button type="submit" variant="ink" busy={isPending} disabled={!name.trim()}>
          {t(`integrations.neon.${isPending ? "creating" : "create"}`)}
        </Button>
        <Button disabled={isPending} onClick={onCancel}>
          {t("integrations.neon.cancel")}
        </Button>
      </div>
    </form>
  );
}

/**
 * Confirming starts the mutation but leaves the dialog open, with its confirm button disabled
 * meanwhile. Cancelling stores isPending as the open state: true keeps the dialog up during a
 * running disconnect, false closes it.
 */
function DisconnectAccount() {
  const { t } = useTranslator("home");
  const { mutate, isPending } = useDisconnectNeonAccount();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button size="sm" busy={isPending} onClick={() => setOpen(true)}>
        {t("integrations.neon.disconnect")}
      </Button>
      <ConfirmDialog
        isOpen={isOpen}
        title={t("integrations.neon.disconnectAccountTitle")}
        message={t("integrations.neon.disconnectAccountConfirmation")}
        confirmText={t("integrations.neon.disconnect")}
        confirmDisabled={isPending}
        onConfirm={() => mutate()}
        onCancel={() => setOpen(isPending)}
      />
    </>
  );
}
