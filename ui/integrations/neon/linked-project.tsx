/*
 * Manages the Neon project an app is linked to: which branch is active, whether new users must
 * verify their email, and the removal of the link. The parts read shared data through
 * useNeonConnection and make their changes through useNeonChanges, each taking only the app's id
 * or record. Each part handles its own missing data, so a failure to load the branches doesn't
 * take away the button that removes the link.
 */
import { ExternalLink, Trash2 } from "lucide-react";
import { useState } from "react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { useNeonConnection } from "#ui/base/data/use-neon-connection.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { WebLink } from "#ui/shared/web-link.tsx";
import { buildSettings } from "#ui/base/build-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { FieldPlaceholder, LoadFailure, ProviderFailure } from "../database/loading.tsx";
import type { SignIn } from "../database/use-sign-in.ts";
import { IntegrationCard } from "../integration-card.tsx";
import { BranchBadge } from "./branch-badge.tsx";
import { useNeonChanges } from "./use-neon-changes.ts";

const { neon: site, neonConsole } = buildSettings.providerSites;

interface LinkedProjectProps {
  app: AppDetails;
  signIn: SignIn;
}

/** Also shown while Neon can't be asked, since the link can be removed without it. */
export function NeonLinkedProject({ app, signIn }: LinkedProjectProps) {
  const { t } = useTranslator("home");
  // The project's name comes from Neon, so the stored id stands in until it is known or when it
  // can't be loaded.
  const name = useNeonConnection(app.id).projectInfo?.projectName ?? app.neonProjectId;
  return (
    <IntegrationCard
      title={
        <>
          {t("integrations.neon.project")}
          <Badge className="max-w-menu">
            <span className="truncate">{name}</span>
          </Badge>
        </>
      }
      description={t("integrations.neon.connectedToProject")}
      actions={
        <Button onClick={() => openExternalUrl(`${neonConsole}/app/projects/${app.neonProjectId}`)}>
          {t("integrations.neon.openInConsole")}
          <ExternalLink />
        </Button>
      }
    >
      <BranchSelect app={app} signIn={signIn} />
      <EmailVerification appId={app.id} />
      <DisconnectProject app={app} />
    </IntegrationCard>
  );
}

/**
 * Lets the user choose the active branch. The value shown comes from the app's record rather than
 * local state, so a choice takes hold only when that record changes.
 */
function BranchSelect({ app: { id: appId, neonActiveBranchId }, signIn }: LinkedProjectProps) {
  const { t } = useTranslator("home");
  const {
    branches,
    branchesError,
    isLoadingBranches,
    refetchBranches: retry,
  } = useNeonConnection(appId);
  const { switchBranch } = useNeonChanges(appId);
  // Preview branches can't be chosen here. Of a production, a development and a preview branch,
  // two become options, and a project with preview branches alone ends in the message that none
  // were found.
  const selectable = branches.filter(({ type }) => type !== "preview");

  if (isLoadingBranches) return <FieldPlaceholder />;
  // Must be checked before the empty list, or a failed load with no branches would read as a
  // project that has none. This view also gets the sign-in state, which the plain load failure
  // below does without.
  if (branchesError) {
    return (
      <ProviderFailure error={branchesError} signIn={signIn} onRetry={retry}>
        {t("integrations.neon.errorLoadingBranches", { message: branchesError.message })}
      </ProviderFailure>
    );
  }
  if (selectable.length === 0)
    return <LoadFailure onRetry={retry}>{t("integrations.neon.noBranchesFound")}</LoadFailure>;
  return (
    <Field label={t("integrations.neon.activeBranch")}>
      <Select
        size="lg"
        value={neonActiveBranchId ?? null}
        options={selectable.map(({ branchId, branchName, type }) => ({
          value: branchId,
          label: (
            <span className="flex items-center gap-2">
              {branchName} <BranchBadge type={type} />
            </span>
          ),
        }))}
        // An active branch that is not listed is shown by its id.
        placeholder={neonActiveBranchId ?? t("integrations.neon.selectBranch")}
        disabled={switchBranch.isPending}
        // The user makes branches in Neon's console, beside this window.
        onOpen={() => void retry()}
        onValueChange={(id) => {
          // The select gives back only an id, while the mutation takes the whole branch. An id
          // that isn't among the options finds nothing, and no switch is made.
          const branch = selectable.find(({ branchId }) => branchId === id);
          if (branch) switchBranch.mutate(branch);
        }}
      />
    </Field>
  );
}

function EmailVerification({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { emailPasswordConfig } = useNeonConnection(appId);
  const { setEmailVerification } = useNeonChanges(appId);
  // Without this config there is no current setting to show, so the switch is left out rather than
  // drawn as off.
  if (!emailPasswordConfig) return null;
  return (
    <Switch
      label={t("integrations.neon.requireEmailVerification")}
      description={
        <>
          {t("integrations.neon.emailVerificationHelp")}{" "}
          <WebLink url={`${site}/docs/auth/production-checklist#email-provider`}>
            {t("integrations.neon.customEmailProviderHint")}
          </WebLink>
        </>
      }
      checked={emailPasswordConfig.require_email_verification}
      disabled={setEmailVerification.isPending}
      onCheckedChange={(isRequired) => setEmailVerification.mutate(isRequired)}
    />
  );
}

/**
 * Removes the link between app and project after a confirmation, and can ask for the removal of
 * the variables from Vercel as well.
 */
function DisconnectProject({ app }: { app: AppDetails }) {
  const { t } = useTranslator("home");
  const { mutate, isPending } = useNeonChanges(app.id).unlinkProject;
  const [isOpen, setOpen] = useState(false);
  // Set anew by each opening, so this initial value is never what the dialog shows.
  const [alsoFromVercel, setAlsoFromVercel] = useState(false);
  const open = () => {
    // Preselects the removal for apps with a Vercel project and discards a choice left from a
    // cancelled opening. Without such a project the value is false and the checkbox is absent, so
    // the mutation gets alsoFromVercel as false.
    setAlsoFromVercel(Boolean(app.vercelProjectId));
    setOpen(true);
  };
  // Cancelling sets the open state to isPending, so the dialog closes when idle but stays while
  // the removal runs. A success doesn't close it here: NeonConnector renders this view only while
  // the app has a neonProjectId, so the dialog goes when the record loses that id. After a failure
  // it remains open for another try.
  return (
    <>
      <Button variant="danger-line" className="self-start" onClick={open}>
        <Trash2 />
        {t("integrations.neon.disconnectProject")}
      </Button>
      <ConfirmDialog
        isOpen={isOpen}
        title={t("integrations.neon.disconnectProject")}
        message={t("integrations.neon.disconnectConfirmation")}
        confirmText={t("integrations.neon.disconnectProject")}
        confirmDisabled={isPending}
        onConfirm={() => mutate({ alsoFromVercel })}
        onCancel={() => setOpen(isPending)}
      >
        {app.vercelProjectId && (
          <Checkbox
            label={t("integrations.neon.removeVercelEnvVars")}
            description={t("integrations.neon.removeVercelEnvVarsHelp")}
            checked={alsoFromVercel}
            disabled={isPending}
            onCheckedChange={setAlsoFromVercel}
          />
        )}
      </ConfirmDialog>
    </>
  );
}
