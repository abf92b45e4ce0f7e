import type { McpServer } from "#bridge/contracts/mcp.ts";
import { countEnabledTools, type Plugin } from "./data/plugin.ts";

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? "" : "s"}`;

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
  return enabled < all ? `${enabled} of ${all} tools enabled` : counted(all, "tool");
}

export function describePlugins(plugins: Plugin[]): string {
  const enabled = plugins.filter(({ server }) => server.enabled);
  const disabled = plugins.length - enabled.length;
  const toolCount = enabled.reduce((sum, plugin) => sum + countEnabledTools(plugin), 0);
  const tools = enabled.every(({ listing }) => listing) ? counted(toolCount, "tool") : "— tools";
  return `${counted(plugins.length, "plugin")}${disabled ? ` (${disabled} disabled)` : ""} · ${tools} enabled`;
}
