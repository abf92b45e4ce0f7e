/*
 * Renders the tools of one plugin with a consent select for each and, from two tools on, buttons
 * that set one consent for all of them. The list comes from the plugin's listing, and a choice
 * goes out as a mutation with the server id and tool name, so no selection is kept in local state.
 * When the list is empty, a second component reads the same listing to say why.
 */
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { PageSection } from "#ui/kit/page.tsx";
import { Select } from "#ui/kit/select.tsx";
import { showOptions } from "#ui/base/translations/options.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { Plugin } from "../data/plugin.ts";
import { usePluginMutations } from "../data/use-plugin-mutations.ts";

/**
 * The labels stay phrases until showOptions gets the translator at render. The const assertion
 * keeps the values as literal types, which the consent mutation receives.
 */
const consentOptions = [
  { value: "ask", label: phrase("settings:plugins.ask") },
  { value: "always", label: phrase("settings:plugins.alwaysAllow") },
  { value: "denied", label: phrase("settings:plugins.deny") },
] as const;

const consentsForAll = [
  ["always", phrase("settings:plugins.allowAll")],
  ["ask", phrase("settings:plugins.askAll")],
  ["denied", phrase("settings:plugins.denyAll")],
] as const;

/**
 * Looked up by listing.status, so a status added to the listing needs a text here too.
 */
const withoutTools = {
  ok: phrase("settings:plugins.noToolsDiscovered"),
  unauthorized: phrase("settings:plugins.toolsListedOnceServer"),
  error: phrase("settings:plugins.toolDiscoveryFailed"),
};

export function ToolsSection({ plugin: { server, listing } }: { plugin: Plugin }) {
  const { t } = useTranslator("settings");
  const { setToolConsent, setAllToolConsents } = usePluginMutations();
  const serverId = server.id;
  // A listing that has not arrived counts as an empty list, which leads to NoTools below.
  const tools = listing?.tools ?? [];
  const toolNames = tools.map(({ name }) => name);
  // With 0 or 1 tools this is false and no bulk buttons show; a single tool's own select does the
  // same job.
  const actions = tools.length > 1 && (
    <div className="flex gap-1">
      {consentsForAll.map(([consent, label]) => (
        <Button
          key={consent}
          size="sm"
          disabled={setAllToolConsents.isPending}
          onClick={() => setAllToolConsents.mutate({ serverId, toolNames, consent })}
        >
          {t(label)}
        </Button>
      ))}
    </div>
  );
  // A tool that carries no consent shows as "ask".
  return (
    <PageSection title={t("plugins.tools")} actions={actions}>
      {tools.map(({ name, description, consent: current = "ask" }) => (
        <div key={name} className="flex min-h-setting items-center gap-6 border-b">
          <div className="min-w-0 flex-1">
            <div className="truncate font-mono font-medium">{name}</div>
            {description && <div className="truncate text-small text-2">{description}</div>}
          </div>
          <Select
            className="w-xs shrink-0"
            aria-label={t("plugins.consentFor", { name })}
            options={showOptions(consentOptions, t)}
            value={current}
            onValueChange={(consent) =>
              setToolConsent.mutate({ serverId, toolName: name, consent })
            }
          />
        </div>
      ))}
      {tools.length === 0 && <NoTools listing={listing} />}
    </PageSection>
  );
}

function NoTools({ listing }: Pick<Plugin, "listing">) {
  const { t } = useTranslator("settings");
  // No listing means discovery has no result yet, which differs from a listing with status "ok"
  // and zero tools.
  if (!listing) return <EmptyState title={t("plugins.discoveringTools")} />;
  const title = t(withoutTools[listing.status]);
  // Past this check the status is "error", the only case whose listing.error is shown.
  if (listing.status !== "error") return <EmptyState title={title} />;
  return (
    <Banner variant="danger" className="mt-3" title={title}>
      <p className="wrap-anywhere whitespace-pre-wrap">{listing.error}</p>
    </Banner>
  );
}
