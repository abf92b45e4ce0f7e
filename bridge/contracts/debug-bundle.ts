/*
 * Describes one record that gathers what is needed to look into a problem with a chat: an excerpt
 * of the settings, the app, the chat with its messages, the model providers, the MCP servers, the
 * codebase text and the logs. Smaller excerpt schemas are built first and joined in the exported
 * bundle schema, from which the type is inferred. The excerpts name their fields one by one
 * instead of reusing whole records, and since `z.object` drops keys it does not know, a new field
 * reaches a parsed bundle only once it is added here.
 */
import { z } from "zod";
import { memoryDiagnosticsSchema } from "./memory-diagnostics.ts";

/**
 * Nullable is not optional: null passes, but a key that is left out fails. JSON drops undefined
 * and keeps null, so a value that is not there still shows in the written bundle.
 */
const textOrNull = z.string().nullable();
/**
 * Null and 0 stay apart: a message with `totalTokens: 0` has a count, one with null has none.
 */
const numberOrNull = z.number().nullable();
/**
 * Three states: null says that there is no value, which a plain false would hide.
 */
const flagOrNull = z.boolean().nullable();

/** The settings that matter for a problem report; no key or token is among them. */
const settingsExcerptSchema = z.object({
  selectedModel: z.object({
    name: z.string(),
    provider: z.string(),
    customModelId: z.number().optional(),
  }),
  selectedChatMode: textOrNull,
  defaultChatMode: textOrNull,
  autoApproveChanges: flagOrNull,
  effortLevel: z.string(),
  maxChatTurnsInContext: numberOrNull,
  enableAutoUpdate: z.boolean(),
  releaseChannel: z.string(),
  runtimeMode2: textOrNull,
  zoomLevel: textOrNull,
  previewDeviceMode: textOrNull,
  enableProLazyEditsMode: flagOrNull,
  proLazyEditsMode: textOrNull,
  enableProSmartFilesContextMode: flagOrNull,
  enableProWebSearch: flagOrNull,
  proSmartContextOption: textOrNull,
  enableSupabaseWriteSqlMigration: flagOrNull,
  agentToolConsents: z.record(z.string(), z.string()).nullable(),
  experiments: z.record(z.string(), z.boolean()).nullable(),
  customNodePath: textOrNull,
  /** By provider id: whether it has a key. */
  providerSetupStatus: z.record(z.string(), z.boolean()),
});

// Times are ISO 8601 texts here: a bundle is written out as JSON.
const appExcerptSchema = z.object({
  id: z.number(),
  name: z.string(),
  path: z.string(),
  createdAt: z.string(),
  updatedAt: z.string(),
  githubOrg: textOrNull,
  githubRepo: textOrNull,
  githubBranch: textOrNull,
  supabaseProjectId: textOrNull,
  supabaseOrganizationSlug: textOrNull,
  neonProjectId: textOrNull,
  vercelProjectId: textOrNull,
  vercelProjectName: textOrNull,
  vercelDeploymentUrl: textOrNull,
  installCommand: textOrNull,
  startCommand: textOrNull,
  previewUrl: textOrNull,
  chatContext: z.unknown(),
  themeId: textOrNull,
});

/**
 * The messages are nested in their chat, so they carry no chat id of their own. `aiMessagesJson`
 * is unknown and passes in whatever shape it has, so a reader must check it before use. A null
 * `approvalState` means neither approved nor rejected.
 */
const chatExcerptSchema = z.object({
  id: z.number(),
  appId: z.number(),
  title: textOrNull,
  initialCommitHash: textOrNull,
  createdAt: z.string(),
  messages: z.array(
    z.object({
      id: z.number(),
      role: z.enum(["user", "assistant"]),
      content: z.string(),
      createdAt: z.string(),
      aiMessagesJson: z.unknown(),
      model: textOrNull,
      totalTokens: numberOrNull,
      approvalState: z.enum(["approved", "rejected"]).nullable(),
      sourceCommitHash: textOrNull,
      commitHash: textOrNull,
      requestId: textOrNull,
    }),
  ),
});

/**
 * A provider's base URL is reduced to a flag, and `envVarName` holds the name of a variable, not
 * its value. A model can point to its provider through either of two nullable ids; the schema does
 * not tie the two together, so a reader should look at both.
 */
const providersSchema = z.object({
  customProviders: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      hasApiBaseUrl: z.boolean(),
      envVarName: textOrNull,
    }),
  ),
  customModels: z.array(
    z.object({
      id: z.number(),
      displayName: z.string(),
      apiName: z.string(),
      builtinProviderId: textOrNull,
      customProviderId: textOrNull,
      maxOutputTokens: numberOrNull,
      contextWindow: numberOrNull,
    }),
  ),
});

/**
 * One shape serves every transport, which is why `command`, `args` and `url` can all be null. Null
 * `args` differ from an empty array, which is a list without entries.
 */
const mcpServerExcerptSchema = z.object({
  id: z.number(),
  name: z.string(),
  transport: z.string(),
  command: textOrNull,
  args: z.array(z.string()).nullable(),
  url: textOrNull,
  enabled: z.boolean(),
});

/** Everything needed to report a problem with one chat. */
export const sessionDebugBundleSchema = z.object({
  schemaVersion: z.literal(4),
  exportedAt: z.string(),
  system: z.object({
    velkrinStudioVersion: z.string(),
    platform: z.string(),
    architecture: z.string(),
    nodeVersion: textOrNull,
    pnpmVersion: textOrNull,
    nodePath: textOrNull,
    shellVersion: z.string(),
    telemetryId: textOrNull,
  }),
  settings: settingsExcerptSchema,
  app: appExcerptSchema,
  chat: chatExcerptSchema,
  providers: providersSchema,
  mcpServers: z.array(mcpServerExcerptSchema),
  /** The codebase as the model is shown it. */
  codebase: z.string(),
  logs: z.string(),
  updaterLogs: textOrNull,
  memoryDiagnostics: memoryDiagnosticsSchema.nullable(),
});
/**
 * `schemaVersion` is the literal 4, so in this type it is 4 and not just a number: a bundle that
 * says 3 fails to parse, and code that builds one with another number does not compile.
 */
export type SessionDebugBundle = z.infer<typeof sessionDebugBundleSchema>;
