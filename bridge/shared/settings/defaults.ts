import type { UserSettings } from "./user-settings.ts";

export const defaultGuardrails: readonly string[] = [
  "Never force-push or rewrite the main branch's history",
  "Never delete the project or its apps",
  "Never commit credentials, API keys, or secrets",
];

/** The settings of a user who has changed nothing. */
export function defaultUserSettings(telemetryUserId: string): UserSettings {
  return {
    selectedModel: { name: "auto", provider: "auto" },
    providerSettings: {},
    guardrails: [...defaultGuardrails],
    telemetryConsent: "unset",
    telemetryUserId,
    hasRunBefore: false,
    experiments: {},
    enableProLazyEditsMode: true,
    enableProSmartFilesContextMode: true,
    selectedTemplateId: "react",
    selectedThemeId: "default",
    autoApproveNonSchemaSql: true,
    enableAppBlueprint: true,
    enableTestingForNewApps: false,
    autoExpandPreviewPanel: true,
    enablePnpmMinimumReleaseAgeWarning: true,
    enableSandboxScriptExecution: true,
    enableMcpToolSearch: true,
    enableCodeExplorer: true,
    enableMultiWindow: false,
    enableAutoUpdate: true,
    releaseChannel: "stable",
    nodeRuntimePreference: "system",
    disablePreviewNodeAutoInstall: false,
    isRunning: false,
    enableContextCompaction: true,
    previewIdleTimeoutPolicy: "default",
    enableBrowserTessorinBridge: false,
    selectedChatMode: "local-agent",
    defaultChatMode: "local-agent",
  };
}
