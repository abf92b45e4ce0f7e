/*
 * Lets the user pick a Supabase project for an app that has none linked, and manage the connected
 * organizations on the way. Organizations load first, since the project query waits until there is
 * at least one. The projects then arrive as one flat list, which is grouped by organization for
 * the select. Choosing an entry links it at once, with no separate confirmation.
 */
import { useQuery } from "@tanstack/react-query";
import { Plus } from "lucide-react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import type { SupabaseProject } from "#bridge/contracts/supabase.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { FieldPlaceholder, ProviderFailure, RefreshButton } from "../database/loading.tsx";
import { SignInButtons } from "../database/sign-in-buttons.tsx";
import type { SignIn } from "../database/use-sign-in.ts";
import { IntegrationCard } from "../integration-card.tsx";
import {
  organizationLabel,
  useSupabaseLink,
  useSupabaseOrganizations,
} from "#ui/base/data/use-supabase.ts";

export function SupabaseProjectChooser({ app, signIn }: { app: AppDetails; signIn: SignIn }) {
  const { t } = useTranslator("home");
  const { organizations, isLoading: isLoadingOrganizations } = useSupabaseOrganizations();
  // With no organizations the query stays disabled and `isLoading` is false, so the body goes on
  // to the empty text and not to a placeholder that never ends. `isFetching` also covers later
  // refreshes, which is why the refresh button uses it while the list stays in view.
  const { data, error, isLoading, isFetching, refetch } = useQuery({
    queryKey: queryKeys.supabase.projects,
    queryFn: () => ipcClient.supabase.listAllProjects(),
    enabled: organizations.length > 0,
  });

  const renderBody = () => {
    if (isLoadingOrganizations || isLoading) return <FieldPlaceholder />;
    // The organizations stay visible beside the failure, so that one can still be disconnected
    // when the projects can't be loaded.
    if (error) {
      return (
        <>
          <OrganizationList />
          <ProviderFailure error={error} signIn={signIn} onRetry={refetch}>
            {t("integrations.supabase.errorLoadingProjects", { message: error.message })}
          </ProviderFailure>
        </>
      );
    }
    return (
      <>
        <OrganizationList />
        <ProjectSelect app={app} projects={data ?? []} />
      </>
    );
  };

  return (
    <IntegrationCard
      title={t("integrations.supabase.projects")}
      description={t("integrations.supabase.selectProjectDescription")}
      actions={
        <RefreshButton
          label={t("integrations.supabase.refreshProjects")}
          isBusy={isFetching}
          onRefresh={refetch}
        />
      }
    >
      {renderBody()}
      <SignInButtons signIn={signIn}>
        <Plus />
        {t("integrations.supabase.addOrganization")}
      </SignInButtons>
    </IntegrationCard>
  );
}

/**
 * A single `disconnect` mutation serves all rows, so while one organization is being disconnected
 * the buttons of the others are disabled too. The list and the problem line hide themselves
 * through CSS when they have no content.
 */
function OrganizationList() {
  const { t } = useTranslator("home");
  const { organizations, disconnect } = useSupabaseOrganizations();
  return (
    <div>
      <h3 className="mb-1.5 font-medium">{t("integrations.supabase.connectedOrganizations")}</h3>
      <ul className="divide-y rounded-2 border bg-sunken empty:hidden">
        {organizations.map((organization) => (
          <li key={organization.organizationSlug} className="flex items-center gap-2 px-3 py-2">
            <div className="min-w-0 flex-1">
              <div className="truncate">{organizationLabel(organization)}</div>
              <div className="truncate text-small text-3">{organization.ownerEmail}</div>
              <div className="text-small text-danger empty:hidden">{organization.problem}</div>
            </div>
            <Tooltip text={t("integrations.supabase.disconnectOrganization")}>
              <Button
                size="sm"
                disabled={disconnect.isPending}
                onClick={() => disconnect.mutate(organization.organizationSlug)}
              >
                {t("integrations.supabase.disconnect")}
              </Button>
            </Tooltip>
          </li>
        ))}
      </ul>
    </div>
  );
}

function ProjectSelect({ app, projects }: { app: AppDetails; projects: SupabaseProject[] }) {
  const { t } = useTranslator("home");
  const { organizations } = useSupabaseOrganizations();
  const { linkProject } = useSupabaseLink(app.id);
  // This return must stay below the hooks, because React needs them to run in the same order on
  // each render.
  if (projects.length === 0)
    return <p className="text-2">{t("integrations.supabase.noProjectsFound")}</p>;

  // Groups follow the first appearance of their organization, and projects keep their order within
  // them. Projects of organizations `a`, `b`, `a` give two groups: `a` with the first and third
  // project, then `b` with the second.
  const byOrganization = Map.groupBy(projects, (project) => project.organizationSlug);
  // A project's organization may be absent from the connected list. Its label is then made from
  // the slug alone, so the projects stay selectable. A project with an empty name is shown by its
  // id.
  const groups = Array.from(byOrganization, ([organizationSlug, ofOrganization]) => ({
    label: organizationLabel(
      organizations.find((one) => one.organizationSlug === organizationSlug) ?? {
        organizationSlug,
      },
    ),
    options: ofOrganization.map(({ id, name }) => ({ value: id, label: name || id })),
  }));
  // The select returns only the project's id, but linking also takes the organization, so the slug
  // is recovered from the flat list.
  const choose = (projectId: string) => {
    const organizationSlug = projects.find(({ id }) => id === projectId)?.organizationSlug;
    linkProject.mutate({ projectId, organizationSlug });
  };
  return (
    <Field label={t("integrations.supabase.project2")}>
      <Select
        size="lg"
        value={app.supabaseProjectId ?? null}
        options={groups}
        placeholder={t("integrations.supabase.selectAProject")}
        disabled={linkProject.isPending}
        onValueChange={choose}
      />
    </Field>
  );
}
