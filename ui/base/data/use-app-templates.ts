/*
 * Reads the templates through the query cache and fills the wait for the host with a list that is
 * filtered once, when the module loads.
 */
import { useQuery } from "@tanstack/react-query";
import type { AppTemplate } from "#bridge/contracts/template.ts";
import { builtInTemplates, shippedTemplateId } from "#bridge/shared/built-in-templates.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

const shippedTemplates = builtInTemplates.filter(({ id }) => id === shippedTemplateId);

/** What a new app can start from; the shipped template until the host's list arrives. */
export function useAppTemplates() {
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.templates.all,
    queryFn: () => ipcClient.template.getTemplates(),
    meta: { showErrorToast: true },
  });
  // A failed first fetch leaves `data` undefined too, so the shipped template is then returned
  // along with the error.
  const templates: readonly AppTemplate[] = data ?? shippedTemplates;
  return { templates, isLoading, error, refetch };
}
