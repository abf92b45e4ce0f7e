// What several of the plugin pages show.
import { Sparkles } from "lucide-react";
import type { ComponentProps } from "react";
import type { McpServer } from "#bridge/contracts/mcp.ts";
import { mcpOAuthRedirectUri } from "#bridge/shared/mcp-oauth.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import type { Plugin } from "./data/plugin.ts";
import { useMcpCallbackPort, useMcpOauthStorageEncrypted } from "./data/queries.ts";
import { useMcpConnectFlows } from "./data/use-connect-flows.ts";
import { usePluginMutations } from "./data/use-plugin-mutations.ts";

export function CatalogBadge() {
  return (
    <Badge hue="violet">
      <Sparkles />
      Catalog
    </Badge>
  );
}

export function OAuthBadge({ server: { oauthEnabled, oauthConnected } }: { server: McpServer }) {
  if (!oauthEnabled) return null;
  return (
    <Badge variant={oauthConnected ? "ok" : "warn"}>
      OAuth: {oauthConnected ? "connected" : "not connected"}
    </Badge>
  );
}

/** Renders nothing while secrets can be encrypted. */
export function KeyringUnavailableWarning() {
  if (useMcpOauthStorageEncrypted() !== false) return null;
  return (
    <Banner variant="danger" title="Plugin credentials can't be stored">
      Your OS keyring is unavailable (on Linux this usually means <code>libsecret</code>/
      <code>gnome-keyring</code> is not installed), and Morvint Studio does not store credentials
      without encryption. That covers OAuth tokens, pre-registered client secrets, request headers
      for HTTP servers, and environment variables for command-based servers. Install a keyring
      service, then reconnect and re-enter those values.
    </Banner>
  );
}

export function RedirectUri({ storedPort }: { storedPort?: number | null }) {
  const probedPort = useMcpCallbackPort();
  return (
    <code className="font-mono select-all">
      {mcpOAuthRedirectUri(storedPort ?? probedPort ?? "…")}
    </code>
  );
}

export function ConnectButton({ server, size }: { server: McpServer; size?: "sm" }) {
  const { connectingServerId, onConnect } = useMcpConnectFlows();
  return (
    <Button
      variant="ink"
      size={size}
      disabled={connectingServerId !== null}
      onClick={() => void onConnect(server)}
    >
      {connectingServerId === server.id ? "Connecting…" : "Connect"}
    </Button>
  );
}

export function EnabledSwitch({ plugin: { server, isLocked } }: { plugin: Plugin }) {
  const { updateServer } = usePluginMutations();
  return (
    <span className="flex items-center gap-2 text-small text-2">
      Enabled
      <Switch
        id={`plugin-enabled-${server.id}`}
        aria-label={`Enabled toggle for ${server.name}`}
        checked={server.enabled}
        disabled={isLocked}
        onCheckedChange={(enabled) => updateServer.mutate({ id: server.id, enabled })}
      />
    </span>
  );
}

export function PluginGrid(props: ComponentProps<"div">) {
  return (
    <div
      className="grid grid-cols-[repeat(auto-fill,minmax(min(var(--container-sm)*1.2,100%),1fr))] gap-2"
      {...props}
    />
  );
}
