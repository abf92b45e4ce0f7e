// What several of the plugin pages show.
import { Sparkles } from "lucide-react";
import type { ComponentProps } from "react";
import type { McpServer } from "#bridge/contracts/mcp.ts";
import { mcpOAuthRedirectUri } from "#bridge/shared/mcp-oauth.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { Plugin } from "./data/plugin.ts";
import { useMcpCallbackPort, useMcpOauthStorageEncrypted } from "./data/queries.ts";
import { useMcpConnectFlows } from "./data/use-connect-flows.ts";
import { usePluginMutations } from "./data/use-plugin-mutations.ts";

export function CatalogBadge() {
  const { t } = useTranslator("settings");
  return (
    <Badge hue="violet">
      <Sparkles />
      {t("plugins.catalog")}
    </Badge>
  );
}

/**
 * Renders nothing for a server without OAuth, so callers need no check of their own.
 */
export function OAuthBadge({ server: { oauthEnabled, oauthConnected } }: { server: McpServer }) {
  const { t } = useTranslator("settings");
  if (!oauthEnabled) return null;
  return (
    <Badge variant={oauthConnected ? "ok" : "warn"}>
      OAuth: {oauthConnected ? t("plugins.connected") : t("plugins.notConnected2")}
    </Badge>
  );
}

/** Renders nothing while secrets can be encrypted. */
export function KeyringUnavailableWarning() {
  const { t } = useTranslator("settings");
  // Only a definite false shows the banner. Undefined counts as no answer and also renders
  // nothing, so the warning does not flash up before the state is known.
  if (useMcpOauthStorageEncrypted() !== false) return null;
  return (
    <Banner variant="danger" title={t("plugins.pluginCredentialsCantStored")}>
      {richText(t("plugins.keyringUnavailable"), { code: <code /> })}
    </Banner>
  );
}

/**
 * A stored port wins over the probed one. With storedPort null and a probed port of 4100 the
 * address uses 4100; with neither, an ellipsis takes the port's place.
 */
export function RedirectUri({ storedPort }: { storedPort?: number | null }) {
  const probedPort = useMcpCallbackPort();
  return (
    <code className="font-mono select-all">
      {mcpOAuthRedirectUri(storedPort ?? probedPort ?? "…")}
    </code>
  );
}

export function ConnectButton({ server, size }: { server: McpServer; size?: "sm" }) {
  const { t } = useTranslator("settings");
  const { connectingServerId, onConnect, onCancel } = useMcpConnectFlows();
  // The connecting id disables this button whichever server it belongs to, but the changed label
  // and the cancel button appear only when it is this server's.
  const isConnecting = connectingServerId === server.id;
  return (
    <>
      <Button
        variant="ink"
        size={size}
        disabled={connectingServerId !== null}
        onClick={() => void onConnect(server)}
      >
        {isConnecting ? t("plugins.connecting") : t("plugins.connect")}
      </Button>
      {isConnecting && (
        <Button size={size} onClick={() => onCancel(server.id)}>
          {t("common:cancel")}
        </Button>
      )}
    </>
  );
}

/**
 * The switch shows server.enabled and holds no state here, so it follows the plugin passed in. The
 * mutation sends just the id and the new flag.
 */
export function EnabledSwitch({ plugin: { server, isLocked } }: { plugin: Plugin }) {
  const { t } = useTranslator("settings");
  const { updateServer } = usePluginMutations();
  return (
    <span className="flex items-center gap-2 text-small text-2">
      {t("common:enabled")}
      <Switch
        id={`plugin-enabled-${server.id}`}
        aria-label={t("plugins.enabledToggle", { name: server.name })}
        checked={server.enabled}
        disabled={isLocked}
        onCheckedChange={(enabled) => updateServer.mutate({ id: server.id, enabled })}
      />
    </span>
  );
}

/**
 * The props are spread after className, so a className from the caller replaces the grid classes
 * instead of adding to them. The inner min() caps a column's minimum width at 100% of the
 * container, which keeps one column from overflowing a narrow panel.
 */
export function PluginGrid(props: ComponentProps<"div">) {
  return (
    <div
      className="grid grid-cols-[repeat(auto-fill,minmax(min(var(--container-sm)*1.2,100%),1fr))] gap-2"
      {...props}
    />
  );
}
