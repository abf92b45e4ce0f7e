import { useQuery } from "@tanstack/react-query";
import type { AppTemplate } from "#bridge/contracts/template.ts";
import { builtInTemplates } from "#bridge/shared/built-in-templates.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/shell/query-keys.ts";

/** What a new app can start from; the built-in templates until the host has answered. */
export function useAppTemplates() {
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.templates.all,
    queryFn: () => ipcClient.template.getTemplates(),
    meta: { showErrorToast: true },
  });
  const templates: readonly AppTemplate[] = data ?? builtInTemplates;
  return { templates, isLoading, error, refetch };
}
