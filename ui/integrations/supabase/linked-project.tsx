/*
 * Shows the Supabase project linked to an app and lets the user change its branch, replace a
 * legacy API key or remove the link. The three parts work independently: the branch list has its
 * own query and failure display, the key notice appears only when a legacy key is found, and the
 * disconnect button waits for neither. Linking a branch stores that branch's reference as the
 * app's project id, with the parent project kept beside it.
 */
import { useQuery } from "@tanstack/react-query";
import { ExternalLink } from "lucide-react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import {
  useSupabaseLegacyKeyStatus,
  useSwitchToPublishableKey,
} from "#ui/base/data/use-supabase-legacy-key.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { buildSettings } from "#ui/base/build-settings.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showInfo, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ProviderFailure } from "../database/loading.tsx";
import type { SignIn } from "../database/use-sign-in.ts";
import { IntegrationCard } from "../integration-card.tsx";
import { useSupabaseLink } from "#ui/base/data/use-supabase.ts";

interface LinkedProjectProps {
  app: AppDetails;
  signIn: SignIn;
}

/** Also shown while Supabase can't be asked, since the link can be removed without it. */
export function SupabaseLinkedProject({ app, signIn }: LinkedProjectProps) {
  const { t } = useTranslator("home");
  const { unlink } = useSupabaseLink(app.id);
  // When a branch is linked, this id is the branch's own, so the button opens the dashboard at
  // that branch and not at its parent.
  const dashboard = `${buildSettings.providerSites.supabase}/dashboard/project/${app.supabaseProjectId}`;
  return (
    <IntegrationCard
      title={t("integrations.supabase.project")}
      description={
        <>
          {t("integrations.supabase.connectedToProject")}{" "}
          <Badge>{app.supabaseProjectName ?? app.supabaseProjectId}</Badge>
        </>
      }
      actions={
        <Button onClick={() => openExternalUrl(dashboard)}>
          Supabase
          <ExternalLink />
        </Button>
      }
    >
      <BranchSelect app={app} signIn={signIn} />
      <LegacyKeyNotice app={app} />
      <Button
        variant="danger-line"
        className="self-start"
        busy={unlink.isPending}
        onClick={() => unlink.mutate()}
      >
        {t("integrations.supabase.disconnectProject")}
      </Button>
    </IntegrationCard>
  );
}

function BranchSelect({ app, signIn }: LinkedProjectProps) {
  const { t } = useTranslator("home");
  const { linkBranch } = useSupabaseLink(app.id);
  const organizationSlug = app.supabaseOrganizationSlug ?? null;
  // Branches are listed for the parent project, with the linked project standing in if no parent
  // is stored. With parent `abc` and its branch `def` linked, the query asks for `abc` and the
  // select shows `def`. Asking with `def` would change the query's key on each switch of branch.
  const parent = {
    projectId: app.supabaseParentProjectId ?? app.supabaseProjectId ?? "",
    organizationSlug,
  };
  const branches = useQuery({
    queryKey: queryKeys.supabase.branches(parent),
    queryFn: () => ipcClient.supabase.listBranches(parent),
  });
  // The select hands over just a reference, so the parent is looked up in the loaded list. If the
  // entry isn't found or has no parent, `parentProjectId` is undefined.
  const choose = (projectId: string) => {
    const branch = branches.data?.find(({ projectRef }) => projectRef === projectId);
    linkBranch.mutate({ projectId, parentProjectId: branch?.parentProjectRef, organizationSlug });
  };
  // A failed refetch also ends up here, although the query may still hold an earlier list, so the
  // failure with its retry replaces the select.
  if (branches.error) {
    return (
      <ProviderFailure error={branches.error} signIn={signIn} onRetry={branches.refetch}>
        {branches.error.message}
      </ProviderFailure>
    );
  }
  // Only a loaded, empty list hides the field. During the first load `data` is undefined, so the
  // disabled select shows and keeps its place.
  if (branches.data?.length === 0) return null;
  return (
    <Field label={t("integrations.supabase.databaseBranch")}>
      <Select
        size="lg"
        value={app.supabaseProjectId ?? null}
        options={(branches.data ?? []).map(({ projectRef, name, isDefault }) => ({
          value: projectRef,
          label: isDefault ? t("integrations.supabase.default", { name }) : name,
        }))}
        placeholder={t("integrations.supabase.selectBranch")}
        disabled={branches.isLoading || linkBranch.isPending}
        // Branches are made in Supabase's dashboard, beside this window.
        onOpen={() => void branches.refetch()}
        onValueChange={choose}
      />
    </Field>
  );
}

function LegacyKeyNotice({ app: { id: appId, supabaseProjectId } }: { app: AppDetails }) {
  const { t } = useTranslator("home");
  const status = useSupabaseLegacyKeyStatus({ appId, projectId: supabaseProjectId, enabled: true });
  const switchKey = useSwitchToPublishableKey();
  // Without a legacy key there is nothing to warn about, so the notice takes no space in the card.
  if (!status.hasLegacyKey) return null;

  const update = () =>
    switchKey.mutate(
      { appId },
      {
        // A resolved call doesn't have to mean a change. `switched` reports the update and
        // `not-applicable` a neutral notice, while any other outcome is reported as a key that was
        // current already.
        onSuccess({ outcome }) {
          if (outcome === "switched") showSuccess(t("integrations.supabase.apiKeyUpdated"));
          else if (outcome === "not-applicable")
            showInfo(t("integrations.supabase.apiKeyNotUpdated"));
          else showSuccess(t("integrations.supabase.apiKeyAlreadyCurrent"));
        },
        onError: ({ message: error }) =>
          showError(t("integrations.supabase.failedUpdateApiKey", { error })),
      },
    );
  return (
    <Banner
      variant="warn"
      action={
        <Button size="sm" busy={switchKey.isPending} onClick={update}>
          {t("integrations.supabase.updateApiKey")}
        </Button>
      }
    >
      {t("integrations.supabase.legacyApiKeyWarning")}
      <p className="mt-1 text-small text-2">{t("integrations.supabase.updateApiKeyDescription")}</p>
    </Banner>
  );
}
