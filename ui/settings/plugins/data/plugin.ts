import type { McpCatalogInput, McpServer, McpToolList } from "#bridge/contracts/mcp.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

/** Why a server could not be connected. */
export interface McpOAuthFeedback {
  serverId: number;
  kind: "unauthorized" | "credentials" | "discovery_failed";
  message: Phrase;
}

/** A server with all that the pages show about it. */
export interface Plugin {
  server: McpServer;
  /** With the consents as they are now. Absent while the tools are being listed. */
  listing: McpToolList | undefined;
  /** What its catalog entry asks the user for. */
  inputs: McpCatalogInput[];
  needsSetup: boolean;
  /** Only the catalog can tell whether it needs a setup. */
  isSetupLoading: boolean;
  /** The plugin can't be connected or enabled yet. */
  isLocked: boolean;
  feedback: McpOAuthFeedback | undefined;
}

export function hasMissingMcpSetupFields(server: McpServer, inputs: McpCatalogInput[]): boolean {
  return inputs.some((input) => {
    if (input.kind === "header") return !server.headersJson?.[input.name];
    if (input.kind === "env") return !server.envJson?.[input.name];
    // A window never receives the client secret, so the id stands for both.
    return !server.oauthClientId;
  });
}

/** For a server without OAuth that has refused to list its tools. */
export function unauthorizedFeedback(
  { id: serverId, transport }: McpServer,
  inputs: McpCatalogInput[],
): McpOAuthFeedback {
  return transport !== "http" || inputs.some(({ kind }) => kind === "header" || kind === "env")
    ? {
        serverId,
        kind: "credentials",
        message: phrase("settings:plugins.serverRejectedProvidedCredentials"),
      }
    : {
        serverId,
        kind: "unauthorized",
        message: phrase("settings:plugins.serverRequiresAuthenticationEnable"),
      };
}

export function holdsMcpCredentials({ oauthEnabled, headersJson, envJson }: McpServer): boolean {
  return oauthEnabled || Object.keys({ ...headersJson, ...envJson }).length > 0;
}

export function countEnabledTools({ listing }: Plugin): number {
  return listing?.tools.filter(({ consent }) => consent !== "denied").length ?? 0;
}

export const canConnect = ({ server, isLocked }: Plugin) =>
  server.oauthEnabled && !server.oauthConnected && !isLocked;
