import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { refreshes } from "./scopes.ts";

const text = z.string().min(1);
const textMap = z.record(z.string(), z.string());
const port = z.int().min(1024).max(65_535);
const serverId = z.number();

const mcpTransportSchema = z.enum(["stdio", "sse", "http"]);
export type McpTransport = z.infer<typeof mcpTransportSchema>;

const mcpToolConsentSchema = z.enum(["ask", "always", "denied"]);
export type McpToolConsent = z.infer<typeof mcpToolConsentSchema>;

/** Stands for a value that is set. Sent back under the same name, it leaves the value as it is. */
export const maskedMcpValue = "••••••••";

/** A configured server. Its sign-in stays in the host, and the values of its maps are masked. */
const mcpServerSchema = z.object({
  id: serverId,
  name: z.string(),
  transport: mcpTransportSchema,
  command: z.string().nullable(),
  args: z.array(z.string()).nullable(),
  envJson: textMap.nullable(),
  headersJson: textMap.nullable(),
  url: z.string().nullable(),
  enabled: z.boolean(),
  oauthEnabled: z.boolean(),
  oauthConnected: z.boolean(),
  oauthCallbackPort: z.number().nullable(),
  oauthClientId: z.string().nullable(),
  /** The stored values can't be decrypted here; the user has to enter them again. */
  envUnreadable: z.boolean(),
  headersUnreadable: z.boolean(),
  catalogSlug: z.string().nullable(),
  createdAt: z.date(),
  updatedAt: z.date(),
});
export type McpServer = z.infer<typeof mcpServerSchema>;

/** What the user still has to supply before a server of the catalog works. */
const mcpCatalogInputSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("oauthClientId") }),
  z.object({ kind: z.literal("oauthClientSecret") }),
  z.object({
    kind: z.literal("header"),
    name: text,
    /** Stands before the user's text in the header's value. */
    prefix: z.string().optional(),
    label: text,
  }),
  z.object({ kind: z.literal("env"), name: text, label: text }),
]);
export type McpCatalogInput = z.infer<typeof mcpCatalogInputSchema>;

const catalogEntry = {
  slug: z.string().regex(/^[a-z0-9]+(-[a-z0-9]+)*$/),
  name: text,
  description: z.string().optional(),
  category: z.string().optional(),
  featured: z.boolean().optional(),
  inputs: z.array(mcpCatalogInputSchema).optional(),
};

/** A server that the user can add with one click. */
export const mcpCatalogEntrySchema = z.discriminatedUnion("transport", [
  z.object({
    ...catalogEntry,
    transport: z.literal("http"),
    url: z.url().regex(/^https?:\/\//i, "URL must be http(s)"),
    oauth: z.object({ required: z.boolean(), scope: text.optional() }).optional(),
    headers: textMap.optional(),
  }),
  z.object({
    ...catalogEntry,
    transport: z.literal("stdio"),
    // The catalog comes from outside: it may name packages, not programs.
    command: z.literal("npx"),
    args: z.array(z.string()).min(1),
    env: textMap.optional(),
  }),
]);
export type McpCatalogEntry = z.infer<typeof mcpCatalogEntrySchema>;

const mcpToolInfoSchema = z.object({
  name: z.string(),
  description: z.string().nullish(),
  consent: mcpToolConsentSchema.optional(),
});

const mcpConnectionStatusSchema = z.enum(["ok", "unauthorized", "error"]);
export type McpConnectionStatus = z.infer<typeof mcpConnectionStatusSchema>;

const mcpToolListSchema = z.object({
  tools: z.array(mcpToolInfoSchema),
  status: mcpConnectionStatusSchema,
  /** Why there are no tools. */
  error: z.string().optional(),
});
export type McpToolList = z.infer<typeof mcpToolListSchema>;

const mcpToolConsentRecordSchema = z.object({
  id: z.number(),
  serverId,
  toolName: z.string(),
  consent: mcpToolConsentSchema,
  updatedAt: z.date(),
});
export type McpToolConsentRecord = z.infer<typeof mcpToolConsentRecordSchema>;

/** OAuth scopes, separated by single blanks. */
const oauthScope = z
  .string()
  .regex(/^(?:[!#-[\]-~]+(?: [!#-[\]-~]+)*)?$/, "OAuth scope contains invalid characters")
  .nullish();

// Forms send lists and maps as the JSON text that the user typed.
const mapOrJson = z.union([textMap, z.string()]);

const mcpServerCreateInputSchema = z.object({
  name: z.string(),
  transport: mcpTransportSchema.default("stdio"),
  command: z.string().nullish(),
  args: z.union([z.array(z.string()), z.string()]).nullish(),
  envJson: mapOrJson.nullish(),
  headersJson: mapOrJson.nullish(),
  url: z.string().nullish(),
  enabled: z.boolean().optional(),
  oauthEnabled: z.boolean().optional(),
  oauthClientId: z.string().nullish(),
  oauthClientSecret: z.string().nullish(),
  oauthScope,
  oauthCallbackPort: port.nullish(),
});
export type McpServerCreateInput = z.infer<typeof mcpServerCreateInputSchema>;

/** What is absent stays as it is; only connecting changes the callback port. */
const mcpServerUpdateInputSchema = z.object({
  id: serverId,
  name: z.string().optional(),
  transport: mcpTransportSchema.optional(),
  command: z.string().optional(),
  args: z.string().optional(),
  envJson: mapOrJson.optional(),
  headersJson: mapOrJson.optional(),
  url: z.string().optional(),
  enabled: z.boolean().optional(),
  oauthEnabled: z.boolean().optional(),
  oauthClientId: z.string().nullish(),
  oauthClientSecret: z.string().nullish(),
  oauthScope,
});
export type McpServerUpdateInput = z.infer<typeof mcpServerUpdateInputSchema>;

export const mcpServerOfferSchema = z.object({
  name: z.string(),
  config: z.discriminatedUnion("type", [
    z.object({ type: z.literal("stdio"), command: z.string() }),
    z.object({ type: z.literal("http"), url: z.string() }),
  ]),
});
/** A server that a link offers. */
export type McpServerOffer = z.infer<typeof mcpServerOfferSchema>;

const mcpOAuthErrorKindSchema = z.enum(["discovery_failed", "other"]);
export type McpOAuthErrorKind = z.infer<typeof mcpOAuthErrorKindSchema>;

const success = z.object({ success: z.boolean() });

export const mcpContracts = {
  listServers: defineContract({
    channel: "mcp:list-servers",
    input: z.void(),
    output: z.array(mcpServerSchema),
  }),
  listCatalog: defineContract({
    channel: "mcp:list-catalog",
    input: z.void(),
    output: z.object({ entries: z.array(mcpCatalogEntrySchema), addedSlugs: z.array(z.string()) }),
  }),
  addFromCatalog: defineContract({
    channel: "mcp:add-from-catalog",
    input: z.object({
      slug: text,
      /** The command that the user was shown; another one is refused. */
      expectedStdioConfig: z
        .object({ command: z.string(), args: z.array(z.string()), env: textMap.nullish() })
        .optional(),
    }),
    output: mcpServerSchema,
    ...refreshes("mcp-servers", "mcp-catalog", "mcp-tools"),
  }),
  createServer: defineContract({
    channel: "mcp:create-server",
    input: mcpServerCreateInputSchema,
    output: mcpServerSchema,
    ...refreshes("mcp-servers"),
  }),
  updateServer: defineContract({
    channel: "mcp:update-server",
    input: mcpServerUpdateInputSchema,
    output: mcpServerSchema,
    ...refreshes("mcp-servers", "mcp-tools"),
  }),
  /** The values in clear, for the field that edits one. */
  revealValues: defineContract({
    channel: "mcp:reveal-values",
    input: z.object({ serverId, field: z.enum(["envJson", "headersJson"]) }),
    output: textMap,
  }),
  deleteServer: defineContract({
    channel: "mcp:delete-server",
    input: serverId,
    output: success,
    ...refreshes("mcp-servers", "mcp-tools", "mcp-catalog"),
  }),
  listTools: defineContract({
    channel: "mcp:list-tools",
    input: serverId,
    output: mcpToolListSchema,
  }),
  getToolConsents: defineContract({
    channel: "mcp:get-tool-consents",
    input: z.void(),
    output: z.array(mcpToolConsentRecordSchema),
  }),
  setToolConsent: defineContract({
    channel: "mcp:set-tool-consent",
    input: z.object({ serverId, toolName: z.string(), consent: mcpToolConsentSchema }),
    output: mcpToolConsentRecordSchema,
    ...refreshes("mcp-consents"),
  }),
  setAllToolConsents: defineContract({
    channel: "mcp:set-all-tool-consents",
    input: z.object({
      serverId,
      toolNames: z.array(z.string()).min(1),
      consent: mcpToolConsentSchema,
    }),
    output: z.array(mcpToolConsentRecordSchema),
    ...refreshes("mcp-consents"),
  }),
  /** Resolves when the attempt has ended; a refusal is an answer, not an error. */
  startOAuth: defineContract({
    channel: "mcp:start-oauth",
    input: z.object({ serverId, rendererMessageId: text, callbackPort: port.optional() }),
    output: z.object({
      success: z.boolean(),
      error: z.string().nullable(),
      errorKind: mcpOAuthErrorKindSchema.nullish(),
    }),
  }),
  disconnectOAuth: defineContract({
    channel: "mcp:disconnect-oauth",
    input: serverId,
    output: success,
    ...refreshes("mcp-servers", "mcp-tools"),
  }),
  probeCallbackPort: defineContract({
    channel: "mcp:probe-callback-port",
    input: z.void(),
    output: z.object({ port: z.int() }),
  }),
  probeConnection: defineContract({
    channel: "mcp:probe-connection",
    input: serverId,
    output: z.object({ status: mcpConnectionStatusSchema, error: z.string().nullable() }),
  }),
  isOauthStorageEncrypted: defineContract({
    channel: "mcp:is-oauth-storage-encrypted",
    input: z.void(),
    output: z.object({ available: z.boolean() }),
  }),
};
