/*
 * Lets the user decide for each agent tool whether it may run. The tools come from the host
 * through one query, and the rows show the consent from that query without keeping a copy. A
 * change goes to the host and then invalidates the query, so the new state arrives with the
 * refetch. Tools that are not allowed by default come first, the others stand in a collapsible
 * section.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import type { AgentToolInfo } from "#bridge/contracts/agent.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { Select } from "#ui/kit/select.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Counted in UTF-16 units, as `slice` does: a text of 130 shows its first 100 and " ...", one of
 * exactly 100 is shown whole.
 */
const longestDescription = 100;

export function AgentToolPermissions() {
  const { t } = useTranslator("settings");
  const { data: tools = [], isLoading } = useQuery({
    queryKey: queryKeys.agentTools.all,
    queryFn: () => ipcClient.agent.getTools(),
    // "Always allow" in a chat changes a consent too.
    staleTime: 0,
    meta: { showErrorToast: true },
  });
  if (isLoading) return <Spinner className="mx-auto my-6 block" />;

  const allowed = tools.filter((tool) => tool.isAllowedByDefault);
  // Tools that ask first go to the top: if just `b` asks, the comparison gives 1 - 0 = 1, which
  // puts `b` before `a`. The sort is stable, so within both groups the host's order stays.
  const others = tools
    .filter((tool) => !tool.isAllowedByDefault)
    .toSorted((a, b) => Number(b.asksFirst) - Number(a.asksFirst));
  const toRow = (tool: AgentToolInfo) => <AgentToolConsentRow key={tool.name} {...tool} />;
  return (
    <>
      <p className="pt-3 text-small text-2">{t("agentPermissions.description")}</p>
      {others.map(toRow)}
      <Collapsible
        className="mt-2"
        title={t("agentPermissions.defaultAllowedTools", { count: allowed.length })}
      >
        {allowed.map(toRow)}
      </Collapsible>
    </>
  );
}

/**
 * Tools that ask first offer three consents, the others a switch with two. The switch takes
 * everything but `never` as on, so a stored `ask` would show as on, and it writes `always` or
 * `never`.
 */
function AgentToolConsentRow({ name, description, asksFirst, consent }: AgentToolInfo) {
  const { t } = useTranslator("settings");
  const queryClient = useQueryClient();
  const { mutate: setConsent } = useMutation({
    mutationFn: (chosen: typeof consent) =>
      ipcClient.agent.setConsent({ toolName: name, consent: chosen }),
    // Returned, so that the mutation is not finished before the refetch is.
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.agentTools.all }),
    meta: { showErrorToast: true },
  });
  return (
    <div className="flex min-h-setting items-center gap-6 border-b py-2">
      <div className="min-w-0 flex-1">
        <code className="font-medium">{name}</code>
        <p className="text-small wrap-anywhere text-2">
          {description.slice(0, longestDescription)}
          {description.length > longestDescription && " ..."}
        </p>
      </div>
      {asksFirst ? (
        <Select<typeof consent>
          aria-label={name}
          className="w-xs shrink-0"
          value={consent}
          onValueChange={(chosen) => setConsent(chosen)}
          options={[
            { value: "ask", label: t("agentPermissions.ask") },
            { value: "always", label: t("agentPermissions.alwaysAllow") },
            { value: "never", label: t("agentPermissions.neverAllow") },
          ]}
        />
      ) : (
        <Switch
          aria-label={name}
          checked={consent !== "never"}
          onCheckedChange={(isAllowed) => setConsent(isAllowed ? "always" : "never")}
        />
      )}
    </div>
  );
}
