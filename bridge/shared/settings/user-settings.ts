import { z } from "zod";
import { performanceSnapshotSchema } from "../performance-snapshot.ts";
import {
  githubUserSchema,
  neonSettingsSchema,
  providerSettingSchema,
  supabaseSettingsSchema,
} from "./accounts.ts";
import {
  agentToolConsentSchema,
  appRuntimeModeSchema,
  chatModeSchema,
  effortLevelSchema,
  languageSchema,
  modelSelectionSchema,
  previewDeviceModeSchema,
  releaseChannelSchema,
  storedChatModeSchema,
  webAutomationBrowserSchema,
  zoomLevelSchema,
} from "./choices.ts";
import { openRecord } from "./open-record.ts";
import { secretValueSchema } from "./secret-value.ts";
import { type SelectName, selectSettings } from "./selects.ts";
import { type SwitchName, switchSettings } from "./switches.ts";

const limit = z.number().int().positive().optional();
const flag = z.boolean().optional();

const switchSchemas = Object.fromEntries(
  Object.keys(switchSettings).map((name) => [name, flag]),
) as Record<SwitchName, typeof flag>;

type SelectSchemas = {
  [Name in SelectName]: z.ZodOptional<(typeof selectSettings)[Name]["schema"]>;
};
const selectSchemas = Object.fromEntries(
  Object.entries(selectSettings).map(([name, { schema }]) => [name, schema.optional()]),
) as SelectSchemas;

const experimentFlagsSchema = z.object({
  enableCloudSandbox: flag,
  // No longer read; older files hold them.
  enableLocalAgent: flag,
  enableSupabaseIntegration: flag,
  enableFileEditing: flag,
  enableSandboxScriptExecution: flag,
});

/** Every setting of the user: what windows read and change, and what the settings file keeps. */
export const userSettingsSchema = openRecord({
  ...switchSchemas,
  ...selectSchemas,
  /** Set by test builds at start-up. */
  isTestMode: flag,
  /** Superseded by `runtimeMode2`. */
  runtimeMode: z.enum(["web-sandbox", "local-node", "unset"]).optional(),

  selectedModel: modelSelectionSchema,
  selectedImageModel: modelSelectionSchema.optional(),
  selectedVideoModel: modelSelectionSchema.optional(),
  budgetConfig: z
    .object({
      maxModelCalls: limit,
      maxToolCalls: limit,
      maxInputTokens: limit,
      maxOutputTokens: limit,
      maxTotalTokens: limit,
    })
    .optional(),
  compactionConfig: z.object({ tokenThreshold: limit }).optional(),
  /** Runs the fast roles of sub-agents, and judges MCP calls. */
  routerModel: modelSelectionSchema.optional(),
  /** What the automatic choice may pick. */
  autoModelCandidates: z.array(modelSelectionSchema).optional(),
  /** By provider id. */
  providerSettings: z.record(z.string(), providerSettingSchema),
  /** By tool name. */
  agentToolConsents: z.record(z.string(), agentToolConsentSchema).optional(),
  /** What lies among documents, and commands may run or obey after the user has allowed one. */
  knownToolFiles: z.array(z.string()).optional(),
  /** Rules for missions and bots. */
  guardrails: z.array(z.string()).optional(),

  githubUser: githubUserSchema.optional(),
  githubAccessToken: secretValueSchema.optional(),
  vercelAccessToken: secretValueSchema.optional(),
  supabase: supabaseSettingsSchema.optional(),
  neon: neonSettingsSchema.optional(),

  autoApproveChanges: flag,
  telemetryConsent: z.enum(["opted_in", "opted_out", "unset"]).optional(),
  telemetryUserId: z.string().optional(),
  hasRunBefore: flag,
  experiments: experimentFlagsSchema.optional(),
  lastShownReleaseNotesVersion: z.string().optional(),

  /** By model key. */
  modelEffortPreferences: z.record(z.string(), effortLevelSchema).optional(),
  enableProLazyEditsMode: flag,
  proLazyEditsMode: z.enum(["off", "v1", "v2"]).optional(),
  enableProSmartFilesContextMode: flag,
  enableProWebSearch: flag,
  proSmartContextOption: z.enum(["balanced", "conservative", "deep"]).optional(),

  selectedTemplateId: z.string(),
  selectedThemeId: z.string().optional(),
  enableSupabaseWriteSqlMigration: flag,
  skipPruneEdgeFunctions: flag,
  acceptedCommunityCode: flag,

  zoomLevel: zoomLevelSchema.optional(),
  language: languageSchema.optional(),
  previewDeviceMode: previewDeviceModeSchema.optional(),
  testHeaded: flag,
  testParallel: flag,
  enableChatEventNotifications: flag,

  hidePnpmMinimumReleaseAgeWarning: flag,
  enableMcpToolSearch: flag,
  enableAutoUpdate: z.boolean(),
  releaseChannel: releaseChannelSchema,

  /** Absent means "host". */
  runtimeMode2: appRuntimeModeSchema.optional(),
  customNodePath: z.string().nullish(),
  nodeRuntimePreference: z.enum(["system", "managed"]).optional(),
  disablePreviewNodeAutoInstall: flag,
  customAppsFolder: z.string().nullish(),
  /** A crash flag of older versions, cleared at start-up. */
  isRunning: flag,
  /** One that another version took may look different. */
  lastKnownPerformance: performanceSnapshotSchema.optional().catch(undefined),

  hideLocalAgentNewChatToast: flag,
  skipNotificationBanner: flag,
  previewIdleTimeoutPolicy: z.enum(["default", "never"]).optional(),
  economyMode: flag,

  enableBrowserTessorinBridge: flag,
  webAutomationSessionSource: z.enum(["embedded", "external"]).optional(),
  webAutomationBrowser: webAutomationBrowserSchema.optional(),
  webAutomationExecutablePath: z.string().nullish(),
  webAutomationProfilePath: z.string().nullish(),

  selectedChatMode: chatModeSchema.optional(),
  defaultChatMode: chatModeSchema.optional(),
});
export type UserSettings = z.output<typeof userSettingsSchema>;

/** The settings file: the same record, with what older versions wrote. */
export const storedUserSettingsSchema = userSettingsSchema.extend({
  maxToolCallSteps: z.number().int().optional(),
  thinkingBudget: z.enum(["low", "medium", "high"]).optional(),
  selectedChatMode: storedChatModeSchema.optional(),
  defaultChatMode: storedChatModeSchema.optional(),
  enableChatCompletionNotifications: flag,
  enableNativeGit: flag,
  enableAutoFixProblems: flag,
});
export type StoredUserSettings = z.output<typeof storedUserSettingsSchema>;
