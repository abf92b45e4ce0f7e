/*
 * Lays out the plugin settings: a line of totals, the ways to add a plugin, warnings, and the grid
 * of cards. The plugin list with its loading and error state comes from one hook, and the parts of
 * the page are chosen from those three values. The only local state is whether the dialog for
 * adding a plugin by hand is open; the catalog dialog opens from its own trigger.
 */
import { Plug, Plus, Sparkles } from "lucide-react";
import { useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { AddPluginDialog } from "./add-plugin-dialog.tsx";
import { PluginCatalog } from "./catalog/plugin-catalog.tsx";
import { holdsMcpCredentials } from "./data/plugin.ts";
import { usePlugins } from "./data/use-plugins.ts";
import { PluginCard } from "./plugin-card.tsx";
import { KeyringUnavailableWarning, PluginGrid } from "./plugin-parts.tsx";
import { describePlugins } from "./texts.ts";

export function PluginsPanel() {
  const { t } = useTranslator("settings");
  const { plugins, isLoading, error } = usePlugins();
  const [isAdding, setAdding] = useState(false);
  // An error does not hide the cards, so plugins that are already known stay usable under the
  // banner. The empty state needs loading finished, no error and zero plugins, since otherwise a
  // failed load would read as "no plugins". The keyring warning is considered only if at least one
  // server holds credentials.
  return (
    <div className="flex flex-col gap-3 pt-3">
      <div id="setting-plugins-list" className="flex flex-wrap items-center gap-2">
        <div data-testid="plugins-stats" className="flex-1 text-small text-2">
          {isLoading ? <Skeleton className="w-xs" /> : describePlugins(plugins, t)}
        </div>
        <Dialog
          size="xl"
          title={t("plugins.addFromCatalog")}
          description={t("plugins.curatedPluginsConnectWith")}
          trigger={
            <Button id="setting-plugins-catalog">
              <Sparkles />
              {t("plugins.browseCatalog")}
            </Button>
          }
        >
          <PluginCatalog />
        </Dialog>
        <Button variant="ink" onClick={() => setAdding(true)}>
          <Plus />
          {t("plugins.addPlugin")}
        </Button>
      </div>
      {plugins.some(({ server }) => holdsMcpCredentials(server)) && <KeyringUnavailableWarning />}
      {error && <Banner variant="danger">{error.message}</Banner>}
      <PluginGrid>
        {isLoading &&
          [1, 2, 3].map((position) => <Skeleton key={position} className="h-thumb-md" />)}
        {plugins.map((plugin) => (
          <PluginCard key={plugin.server.id} plugin={plugin} />
        ))}
      </PluginGrid>
      {!isLoading && !error && plugins.length === 0 && (
        <EmptyState icon={<Plug />} title={t("plugins.noPluginsAddedYet")} />
      )}
      <AddPluginDialog open={isAdding} onOpenChange={setAdding} />
    </div>
  );
}
