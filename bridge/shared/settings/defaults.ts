/*
 * Builds the settings record of a new user. The switches bring their own defaults from
 * switchSettings, and the remaining values are written out here. Selects are left out, since their
 * standard value is not stored.
 */
import { type SwitchName, switchSettings } from "./switches.ts";
import type { UserSettings } from "./user-settings.ts";

export const defaultGuardrails: readonly string[] = [
  "Never force-push or rewrite the main branch's history",
  "Never delete the project or its apps",
  "Never commit credentials, API keys, or secrets",
];

/**
 * Tests for undefined, not for a falsy value: enableMultiWindow keeps its false, while
 * blockUnsafeNpmPackages, which has no isOn, gets no key at all.
 */
const switchDefaults = Object.fromEntries(
  Object.entries(switchSettings).flatMap(([name, { isOn }]) =>
    isOn === undefined ? [] : [[name, isOn]],
  ),
) as Partial<Record<SwitchName, boolean>>;

/** The settings of a user who has changed nothing. */
export function defaultUserSettings(telemetryUserId: string): UserSettings {
  // The guardrails are copied, so that editing one record does not change the shared list.
  return {
    ...switchDefaults,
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
    enableMcpToolSearch: true,
    enableAutoUpdate: true,
    releaseChannel: "stable",
    nodeRuntimePreference: "system",
    disablePreviewNodeAutoInstall: false,
    isRunning: false,
    previewIdleTimeoutPolicy: "default",
    enableBrowserTessorinBridge: false,
    selectedChatMode: "local-agent",
    defaultChatMode: "local-agent",
  };
}
