/*
 * Builds the short texts that sum up a server, a plugin's tools and the whole plugin list.
 */
import type { McpServer } from "#bridge/contracts/mcp.ts";
import type { Phrase, Translate } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { countEnabledTools, type Plugin } from "./data/plugin.ts";

export function describeServer(
  { transport, url, command, args }: McpServer,
  { withArgs = false } = {},
): string {
  // Missing and empty parts, and the false left by withArgs, are dropped before joining, so no
  // separator stands alone: "stdio · npx".
  return [transport, url, command, withArgs && args?.join(" ")].filter(Boolean).join(" · ");
}

export function describeTools(plugin: Plugin): Phrase {
  if (!plugin.listing) return phrase("settings:plugins.toolsNotKnownYet");
  if (plugin.listing.status !== "ok") return phrase("settings:plugins.toolsUnavailable");
  const [enabled, count] = [countEnabledTools(plugin), plugin.listing.tools.length];
  // With 3 of 5 tools enabled both numbers are shown; with 5 of 5 just the count.
  return enabled < count
    ? phrase("settings:plugins.toolsPartlyEnabled", { enabled, count })
    : phrase("settings:plugins.toolCount", { count });
}

export function describePlugins(plugins: Plugin[], t: Translate): string {
  const count = plugins.length;
  const enabled = plugins.filter(({ server }) => server.enabled);
  const disabled = count - enabled.length;
  const toolCount = enabled.reduce((sum, plugin) => sum + countEnabledTools(plugin), 0);
  // Tools count only for enabled plugins, and one enabled plugin without a listing makes the total
  // unknown. With no enabled plugin, every() is true and the total is 0.
  return [
    disabled
      ? t("settings:plugins.pluginCountWithDisabled", { count, disabled })
      : t("settings:plugins.pluginCount", { count }),
    enabled.every(({ listing }) => listing)
      ? t("settings:plugins.enabledToolCount", { count: toolCount })
      : t("settings:plugins.enabledToolsNotKnownYet"),
  ].join(" · ");
}
