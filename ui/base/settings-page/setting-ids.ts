/** The element id of each section of the settings page. */
export const SettingsSectionId = {
  general: "general-settings",
  workflow: "workflow-settings",
  ai: "ai-settings",
  mediaGeneration: "media-generation",
  providers: "provider-settings",
  plugins: "plugin-settings",
  telemetry: "telemetry",
  integrations: "integrations",
  agentPermissions: "agent-permissions",
  advanced: "advanced",
  experiments: "experiments",
  webAutomation: "web-automation",
  dangerZone: "danger-zone",
} as const;
/**
 * A value and a type share this name, so one import brings both. The type is the union of the
 * values: "provider-settings" fits, the key "providers" does not. sections.ts has a type of the
 * same name with the same strings, and the compiler compares string unions by their members, so
 * values pass freely between the two. An id added to only one of them ends that in one direction.
 */
export type SettingsSectionId = (typeof SettingsSectionId)[keyof typeof SettingsSectionId];

/** The element id of each single setting. */
export const SettingId = {
  theme: "setting-theme",
  language: "setting-language",
  zoom: "setting-zoom",
  autoUpdate: "setting-auto-update",
  releaseChannel: "setting-release-channel",
  runtimeMode: "setting-runtime-mode",
  nodeRuntime: "setting-node-runtime",
  nodePath: "setting-node-path",
  customAppsFolder: "setting-custom-apps-folder",

  defaultChatMode: "setting-default-chat-mode",
  autoApprove: "setting-auto-approve",
  autoExpandPreview: "setting-auto-expand-preview",
  keepPreviewsRunning: "setting-keep-previews-running",
  appBlueprint: "setting-app-blueprint",
  testingForNewApps: "setting-testing-for-new-apps",
  chatEventNotification: "setting-chat-event-notification",

  defaultModel: "setting-default-model",
  routerModel: "setting-router-model",
  maxChatTurns: "setting-max-chat-turns",
  maxToolCallSteps: "setting-max-tool-call-steps",
  contextCompaction: "setting-context-compaction",

  imageModel: "setting-image-model",
  videoModel: "setting-video-model",

  pluginsList: "setting-plugins-list",
  pluginsCatalog: "setting-plugins-catalog",

  telemetry: "setting-telemetry",

  github: "setting-github",
  vercel: "setting-vercel",
  supabase: "setting-supabase",
  neon: "setting-neon",
  googleDrive: "setting-google-drive",
  morvintBridge: "setting-morvint-bridge",

  enableSandboxScriptExecution: "setting-enable-sandbox-script-execution",
  blockUnsafeNpmPackages: "setting-block-unsafe-npm-packages",
  autoApproveNonSchemaSql: "setting-auto-approve-non-schema-sql",

  enableCloudSandbox: "setting-enable-cloud-sandbox",
  autoApproveSafeMcpTools: "setting-auto-approve-safe-mcp-tools",
  enablePnpmMinimumReleaseAgeWarning: "setting-enable-pnpm-minimum-release-age-warning",
  enableMcpToolSearch: "setting-enable-mcp-tool-search",
  enableCodeExplorer: "setting-enable-code-explorer",
  enableMultiWindow: "setting-enable-multi-window",
  enableSelectAppFromHomeChatInput: "setting-enable-select-app-from-home-chat-input",

  reset: "setting-reset",

  webAutomation: "setting-web-automation",
  tessorinBridge: "setting-tessorin-bridge",
} as const;
/**
 * Derived from the constant, so a new entry above widens it by itself. It holds each key of the
 * table in search-index.ts, whose SettingId is narrower: "setting-zoom" belongs to both,
 * "setting-max-chat-turns" only to this one. A value of that type therefore fits here, while the
 * reverse does not compile without a check or a cast.
 */
export type SettingId = (typeof SettingId)[keyof typeof SettingId];
