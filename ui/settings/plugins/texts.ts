import type { McpServer } from "#bridge/contracts/mcp.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { countEnabledTools, type Plugin } from "./data/plugin.ts";

export function describeServer(
  { transport, url, command, args }: McpServer,
  { withArgs = false } = {},
): string {
  return [transport, url, command, withArgs && args?.join(" ")].filter(Boolean).join(" · ");
}

export function describeTools(plugin: Plugin): string {
  if (!plugin.listing) return "— tools";
  if (plugin.listing.status !== "ok") return "tools unavailable";
  const [enabled, all] = [countEnabledTools(plugin), plugin.listing.tools.length];
  return enabled < all ? `${enabled} of ${all} tools enabled` : countOf(all, "tool");
}

export function describePlugins(plugins: Plugin[]): string {
  const enabled = plugins.filter(({ server }) => server.enabled);
  const disabled = plugins.length - enabled.length;
  const toolCount = enabled.reduce((sum, plugin) => sum + countEnabledTools(plugin), 0);
  const tools = enabled.every(({ listing }) => listing) ? countOf(toolCount, "tool") : "— tools";
  return `${countOf(plugins.length, "plugin")}${disabled ? ` (${disabled} disabled)` : ""} · ${tools} enabled`;
}
