import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { PageSection } from "#ui/kit/page.tsx";
import { Select } from "#ui/kit/select.tsx";
import type { Plugin } from "../data/plugin.ts";
import { usePluginMutations } from "../data/use-plugin-mutations.ts";

const consentOptions = [
  { value: "ask", label: "Ask" },
  { value: "always", label: "Always allow" },
  { value: "denied", label: "Deny" },
] as const;

const consentsForAll = [
  ["always", "Allow all"],
  ["ask", "Ask for all"],
  ["denied", "Deny all"],
] as const;

const withoutTools = {
  ok: "No tools discovered.",
  unauthorized: "Tools will be listed once the server is connected.",
  error: "Tool discovery failed.",
};

export function ToolsSection({ plugin: { server, listing } }: { plugin: Plugin }) {
  const { setToolConsent, setAllToolConsents } = usePluginMutations();
  const serverId = server.id;
  const tools = listing?.tools ?? [];
  const toolNames = tools.map(({ name }) => name);
  const actions = tools.length > 1 && (
    <div className="flex gap-1">
      {consentsForAll.map(([consent, label]) => (
        <Button
          key={consent}
          size="sm"
          disabled={setAllToolConsents.isPending}
          onClick={() => setAllToolConsents.mutate({ serverId, toolNames, consent })}
        >
          {label}
        </Button>
      ))}
    </div>
  );
  return (
    <PageSection title="Tools" actions={actions}>
      {tools.map(({ name, description, consent: current = "ask" }) => (
        <div key={name} className="flex min-h-setting items-center gap-6 border-b">
          <div className="min-w-0 flex-1">
            <div className="truncate font-mono font-medium">{name}</div>
            {description && <div className="truncate text-small text-2">{description}</div>}
          </div>
          <Select
            className="w-xs shrink-0"
            aria-label={`Consent for ${name}`}
            options={consentOptions}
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
  if (!listing) return <EmptyState title="Discovering tools…" />;
  const title = withoutTools[listing.status];
  if (listing.status !== "error") return <EmptyState title={title} />;
  return (
    <Banner variant="danger" className="mt-3" title={title}>
      <p className="wrap-anywhere whitespace-pre-wrap">{listing.error}</p>
    </Banner>
  );
}
