import type { McpOAuthErrorKind } from "#bridge/contracts/mcp.ts";

/** Each row lists what one of the library's messages holds when a server has no OAuth. */
const discoveryFailures = [
  [/well-known|does not implement oauth|incompatible (oidc|auth server)/i],
  [/load/i, /metadata/i],
  [/invalid oauth error response/i, /\b404\b|not valid json/i],
  // Without metadata the library tries to register at a guessed address.
  [/registration/i, /\b404\b/],
];

export function classifyMcpOAuthError(text: string | null): McpOAuthErrorKind | null {
  if (!text) return null;
  const isDiscovery = discoveryFailures.some((row) => row.every((pattern) => pattern.test(text)));
  return isDiscovery ? "discovery_failed" : "other";
}
