import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import type { SupabaseOrganization, supabaseContracts } from "#bridge/contracts/supabase.ts";
import type { ContractInput } from "#bridge/shared/contract.ts";
import { isSupabaseConnected } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { useSettings } from "./use-settings.ts";
import { showError, showSuccess, showWarning } from "../toasts/toasts.tsx";
import { phrase, useTranslator } from "../translations/translator.ts";

export function organizationLabel({ name, organizationSlug }: SupabaseOrganization): string {
  const slug = organizationSlug.slice(0, 8);
  return name || String(phrase("home:base.organization", { slug }));
}

/** The organizations that the user has connected. */
export function useSupabaseOrganizations() {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const { settings, refreshSettings } = useSettings();
  const isConnected = settings !== null && isSupabaseConnected(settings);
  const { data = [], isLoading } = useQuery({
    queryKey: queryKeys.supabase.organizations,
    queryFn: () => ipcClient.supabase.listOrganizations(),
    enabled: isConnected,
    meta: { showErrorToast: true },
  });
  const disconnect = useMutation({
    mutationFn: (organizationSlug: string) =>
      ipcClient.supabase.deleteOrganization({ organizationSlug }),
    async onSuccess() {
      showSuccess(t("integrations.supabase.orgDisconnected"));
      await refreshSettings();
      await queryClient.invalidateQueries({ queryKey: queryKeys.supabase.all });
    },
    onError: () => showError(t("integrations.supabase.failedDisconnect")),
  });
  return { isConnected, organizations: data, isLoading, disconnect };
}

type Link = Omit<ContractInput<typeof supabaseContracts.setAppProject>, "appId">;

/** Changes the project or branch of an app. Each change is pending until the app shows it. */
export function useSupabaseLink(appId: number) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const confirm = (text: string, warning?: string) => {
    showSuccess(text);
    if (warning) showWarning(warning);
    return queryClient.invalidateQueries({ queryKey: queryKeys.apps.all });
  };
  const link = (to: Link) => ipcClient.supabase.setAppProject({ appId, ...to });
  return {
    linkProject: useMutation({
      mutationFn: link,
      onSuccess: ({ warning }) => confirm(t("integrations.supabase.projectConnected"), warning),
      onError: ({ message: error }) =>
        showError(t("integrations.supabase.failedConnectProject", { error })),
    }),
    linkBranch: useMutation({
      mutationFn: link,
      onSuccess: ({ warning }) => confirm(t("integrations.supabase.branchSelected"), warning),
      onError: ({ message: error }) =>
        showError(t("integrations.supabase.failedSetBranch", { error })),
    }),
    unlink: useMutation({
      mutationFn: () => ipcClient.supabase.unsetAppProject({ app: appId }),
      onSuccess: () => confirm(t("integrations.neon.projectDisconnected")),
      onError: () => showError(t("integrations.supabase.failedDisconnectProject")),
    }),
  };
}
