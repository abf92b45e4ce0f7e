/*
 * Shows one MCP server with its actions, alerts, setup or secrets, and tools. The route takes the
 * id from the URL, the page looks it up among the plugins of `usePlugins`, and the parts below
 * receive the plugin or server they need. Changes go through the shared flows and mutations, whose
 * refreshed queries bring a new plugin object down the same path.
 */
import { Navigate, useNavigate, useParams } from "@tanstack/react-router";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { DeleteItemDialog } from "#ui/kit/delete-item-dialog.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { GoBackButton } from "#ui/shared/go-back-button.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { canConnect, type McpOAuthFeedback, type Plugin } from "../data/plugin.ts";
import { useMcpConnectFlows } from "../data/use-connect-flows.ts";
import { usePluginMutations } from "../data/use-plugin-mutations.ts";
import { usePlugins } from "../data/use-plugins.ts";
import { CatalogBadge, ConnectButton, EnabledSwitch, OAuthBadge } from "../plugin-parts.tsx";
import { describeServer } from "../texts.ts";
import { SecretsSection } from "./secrets-section.tsx";
import { SetupSection } from "./setup-section.tsx";
import { ToolsSection } from "./tools-section.tsx";

/**
 * The page takes the id as a prop, which lets the tests render it without this route.
 */
export function McpPluginDetailRoute() {
  return <McpPluginDetailPage serverId={useParams({ from: "/plugins/$serverId" }).serverId} />;
}

export function McpPluginDetailPage({ serverId }: { serverId: number }) {
  const { plugins, isLoading } = usePlugins();
  const plugin = plugins.find(({ server }) => server.id === serverId);
  // Keyed, so that nothing typed for one server stays for another.
  if (plugin) return <PluginDetail key={serverId} plugin={plugin} />;
  // Reached for an unknown id, after the server has been deleted, and when the first load fails
  // and leaves the list empty. Deleting therefore needs no navigation of its own. `replace` drops
  // this page from the history, so going back does not lead to it again.
  if (!isLoading) return <Navigate to="/plugins" replace />;
  return (
    <Page className="flex flex-col gap-4 pt-12">
      <Skeleton className="h-form w-sm" />
      <Skeleton className="h-xs" />
    </Page>
  );
}

function PluginDetail({ plugin }: { plugin: Plugin }) {
  const { t } = useTranslator("settings");
  // Locked means that setup is needed or that its inputs are still loading. The alert and the
  // secrets are hidden then, since the setup has to come first; the tools stay on the page.
  const { server, feedback, isLocked } = plugin;
  const navigate = useNavigate();
  return (
    <Page data-testid="plugin-detail">
      <PageHeader
        back={
          <GoBackButton
            label={t("plugins.allPlugins")}
            onClick={() => void navigate({ to: "/plugins" })}
          />
        }
        title={server.name}
        status={
          <span className="flex gap-1 self-center">
            {server.catalogSlug && <CatalogBadge />}
            <OAuthBadge server={server} />
          </span>
        }
        description={
          <span className="wrap-anywhere">{describeServer(server, { withArgs: true })}</span>
        }
        actions={<PluginActions plugin={plugin} />}
      />
      {feedback && !isLocked && <ConnectionAlert feedback={feedback} />}
      {plugin.needsSetup && <SetupSection plugin={plugin} />}
      {plugin.isSetupLoading && <p className="mb-6 text-2">{t("plugins.loadingSetup")}</p>}
      {!isLocked && <SecretsSection server={server} />}
      <ToolsSection plugin={plugin} />
    </Page>
  );
}

function PluginActions({ plugin }: { plugin: Plugin }) {
  const { t } = useTranslator("settings");
  const { server, isLocked } = plugin;
  // `isDisconnecting` belongs to the mutation of this one hook call, unlike the connecting id,
  // which is shared through an atom. Only a disconnect begun with this button changes its label.
  const { isDisconnecting, onDisconnect } = useMcpConnectFlows();
  const { deleteServer } = usePluginMutations();
  return (
    <>
      <EnabledSwitch plugin={plugin} />
      {canConnect(plugin) && <ConnectButton server={server} />}
      {server.oauthEnabled && server.oauthConnected && !isLocked && (
        <Button disabled={isDisconnecting} onClick={() => onDisconnect(server.id)}>
          {isDisconnecting ? t("plugins.disconnecting") : t("plugins.disconnect")}
        </Button>
      )}
      <DeleteItemDialog
        itemName={server.name}
        itemType={t("plugins.plugin")}
        trigger={<Button>{t("common:delete")}</Button>}
        isDeleting={deleteServer.isPending}
        onDelete={() => deleteServer.mutate(server.id)}
      />
    </>
  );
}

/**
 * Gives each kind of feedback its title and its way out. `flow` is the name of a method that
 * `useMcpConnectFlows` returns, and `as const` keeps it literal so that the lookup in
 * `ConnectionAlert` type-checks. Renaming such a method means changing it here too.
 */
const alerts = {
  unauthorized: {
    title: phrase("settings:plugins.serverRequiresAuthentication"),
    retry: { label: phrase("settings:plugins.enableOauthRetry"), flow: "onEnableOAuthAndRetry" },
  },
  discovery_failed: {
    title: phrase("settings:plugins.serverDoesntSupportOauth"),
    retry: { label: phrase("settings:plugins.disableOauthRetry"), flow: "onDisableOAuthAndRetry" },
  },
  credentials: { title: phrase("settings:plugins.authenticationFailed"), retry: null },
} as const;

function ConnectionAlert({
  feedback: { serverId, kind, message },
}: {
  feedback: McpOAuthFeedback;
}) {
  const { t } = useTranslator();
  const flows = useMcpConnectFlows();
  const { title, retry } = alerts[kind];
  // Null for wrong credentials, which leaves the banner without a button. While any server is
  // connecting the button is disabled, because the flows share a single connecting id: starting
  // another would make the pending sign-in look cancelled.
  const action = retry && (
    <Button
      size="sm"
      disabled={flows.connectingServerId !== null}
      onClick={() => void flows[retry.flow](serverId)}
    >
      {t(retry.label)}
    </Button>
  );
  return (
    <Banner variant="danger" className="mb-6" title={t(title)} action={action}>
      {t(message)}
    </Banner>
  );
}
