/*
 * Shows one plugin as a card that opens its details when clicked and carries its own connect
 * button and enabled switch. The texts are derived from the plugin by shared helpers, and a single
 * badge sums up its state.
 */
import { Badge } from "#ui/kit/badge.tsx";
import { Card } from "#ui/kit/card.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { canConnect, type Plugin } from "./data/plugin.ts";
import { useOpenPlugin } from "./data/use-open-plugin.ts";
import { CatalogBadge, ConnectButton, EnabledSwitch, OAuthBadge } from "./plugin-parts.tsx";
import { describeServer, describeTools } from "./texts.ts";

export function PluginCard({ plugin }: { plugin: Plugin }) {
  const { t } = useTranslator("settings");
  const { server } = plugin;
  const openPlugin = useOpenPlugin();
  // The empty button is positioned absolutely to cover the card, so the controls need not be
  // nested inside another button. They sit in a later, relatively positioned box, which paints
  // above it and gets its own clicks; without "relative" those clicks would open the plugin.
  return (
    <Card data-testid="plugin-card" className="flex flex-col gap-1 p-3 hover:bg-sunken">
      <button
        type="button"
        aria-label={t("plugins.open", { name: server.name })}
        className="absolute inset-0 rounded-2 -outline-offset-2"
        onClick={() => openPlugin(server.id)}
      />
      <div className="flex items-center gap-2">
        <span className="truncate font-medium">{server.name}</span>
        {server.catalogSlug && <CatalogBadge />}
        <StatusBadge plugin={plugin} />
      </div>
      <div className="truncate text-small text-3">{describeServer(server)}</div>
      <div className="mt-2 flex h-slim items-center justify-between gap-2">
        <span className="truncate text-small text-2">{t(describeTools(plugin))}</span>
        <div className="relative flex items-center gap-3">
          {canConnect(plugin) && <ConnectButton server={server} size="sm" />}
          <EnabledSwitch plugin={plugin} />
        </div>
      </div>
    </Card>
  );
}

/**
 * Picks one badge by priority: missing setup hides feedback, and feedback hides the OAuth state.
 */
function StatusBadge({ plugin: { server, needsSetup, feedback } }: { plugin: Plugin }) {
  const { t } = useTranslator("settings");
  if (needsSetup) return <Badge variant="warn">{t("plugins.needsSetup")}</Badge>;
  if (!feedback) return <OAuthBadge server={server} />;
  return (
    <Badge variant="danger">
      {feedback.kind === "discovery_failed" ? t("plugins.connectionError") : t("plugins.needsAuth")}
    </Badge>
  );
}
