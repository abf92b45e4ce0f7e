import type { ComponentType } from "react";
import { SettingId, SettingsSectionId } from "#ui/base/settings-page/setting-ids.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { PluginsPanel } from "../plugins/plugins-panel.tsx";
import { MobileRelayHostSettings } from "../mobile-host/mobile-relay-host-settings.tsx";
import { ModelProviderList } from "../providers/model-provider-list.tsx";
import * as accounts from "../rows/accounts.tsx";
import * as advanced from "../rows/advanced.tsx";
import { AgentToolPermissions } from "../rows/agent-permissions.tsx";
import { CustomAppsFolderSetting } from "../rows/apps-folder.tsx";
import * as experiments from "../rows/experiments.tsx";
import * as general from "../rows/general.tsx";
import {
  ContextCompactionSwitch,
  MaxChatTurnsSetting,
  MaxToolCallStepsSetting,
} from "../rows/limits.tsx";
import { ImageModelSetting, VideoModelSetting } from "../rows/media-models.tsx";
import { DefaultModelSetting, RouterCandidateModels, RouterModelSetting } from "../rows/models.tsx";
import { NodePathSetting } from "../rows/node-path.tsx";
import { NodeRuntimeSetting } from "../rows/node-runtime.tsx";
import { ResetEverything } from "../rows/reset-everything.tsx";
import { RuntimeModeSetting } from "../rows/runtime-mode.tsx";
import { TelemetryIdRow, TelemetrySwitch } from "../rows/telemetry.tsx";
import { TessorinBridgeSwitch } from "../rows/tessorin-bridge.tsx";
import { AutoUpdateSwitch, ReleaseChannelSetting } from "../rows/updates.tsx";
import { WebAutomationSettings } from "../rows/web-automation.tsx";
import * as workflow from "../rows/workflow.tsx";

/** A control, and the element id by which the search finds it. */
type Row = readonly [Control: ComponentType, anchor?: SettingId];

interface SectionContent {
  description: Phrase;
  /** From top to bottom. */
  rows: readonly Row[];
}

/** What each section shows. Their titles and order are those of the sidebar. */
export const sectionContents: Readonly<Record<SettingsSectionId, SectionContent>> = {
  [SettingsSectionId.general]: {
    description: phrase("settings:page.appearanceLanguageHowMorvint"),
    rows: [
      [general.ThemeSetting, SettingId.theme],
      [general.LanguageSetting, SettingId.language],
      [general.ZoomLevelSetting, SettingId.zoom],
      [AutoUpdateSwitch, SettingId.autoUpdate],
      [ReleaseChannelSetting, SettingId.releaseChannel],
      [RuntimeModeSetting, SettingId.runtimeMode],
      [NodeRuntimeSetting, SettingId.nodeRuntime],
      [NodePathSetting, SettingId.nodePath],
      [CustomAppsFolderSetting, SettingId.customAppsFolder],
      [general.AppVersionRow],
    ],
  },
  [SettingsSectionId.workflow]: {
    description: phrase("settings:page.howMorvintStudioHandles"),
    rows: [
      [workflow.DefaultChatModeSetting, SettingId.defaultChatMode],
      [workflow.AutoApproveRow, SettingId.autoApprove],
      [workflow.AppBlueprintSwitch, SettingId.appBlueprint],
      [workflow.TestingForNewAppsSwitch, SettingId.testingForNewApps],
      [workflow.AutoExpandPreviewSwitch, SettingId.autoExpandPreview],
      [workflow.KeepPreviewsRunningSwitch, SettingId.keepPreviewsRunning],
      [workflow.ChatEventNotificationsSwitch, SettingId.chatEventNotification],
    ],
  },
  [SettingsSectionId.ai]: {
    description: phrase("settings:page.controlConversationContextAgent"),
    rows: [
      [DefaultModelSetting, SettingId.defaultModel],
      [RouterModelSetting, SettingId.routerModel],
      [RouterCandidateModels],
      [MaxChatTurnsSetting, SettingId.maxChatTurns],
      [MaxToolCallStepsSetting, SettingId.maxToolCallSteps],
      [ContextCompactionSwitch, SettingId.contextCompaction],
    ],
  },
  [SettingsSectionId.mediaGeneration]: {
    description: phrase("settings:page.chooseModelsUsedGenerate"),
    rows: [
      [ImageModelSetting, SettingId.imageModel],
      [VideoModelSetting, SettingId.videoModel],
    ],
  },
  [SettingsSectionId.providers]: {
    description: phrase("settings:page.connectAiProvidersMorvint"),
    rows: [[ModelProviderList]],
  },
  [SettingsSectionId.plugins]: {
    description: phrase("settings:page.connectPluginsMcpServers"),
    rows: [[PluginsPanel]],
  },
  [SettingsSectionId.integrations]: {
    description: phrase("settings:page.linkMorvintStudioServices"),
    rows: [
      [accounts.GitHubIntegrationSetting, SettingId.github],
      [accounts.VercelIntegrationSetting, SettingId.vercel],
      [accounts.SupabaseIntegrationSetting, SettingId.supabase],
      [accounts.NeonIntegrationSetting, SettingId.neon],
      [accounts.GoogleDriveIntegrationSetting, SettingId.googleDrive],
      [MobileRelayHostSettings, SettingId.morvintBridge],
    ],
  },
  [SettingsSectionId.agentPermissions]: {
    description: phrase("settings:page.controlWhatAgentCan"),
    rows: [[AgentToolPermissions]],
  },
  [SettingsSectionId.telemetry]: {
    description: phrase("settings:page.anonymousUsageDataHelps"),
    rows: [[TelemetrySwitch, SettingId.telemetry], [TelemetryIdRow]],
  },
  [SettingsSectionId.advanced]: {
    description: phrase("settings:page.weRecommendKeepingDefaults"),
    rows: [
      [advanced.SandboxScriptSwitch, SettingId.enableSandboxScriptExecution],
      [advanced.BlockUnsafeNpmPackagesSwitch, SettingId.blockUnsafeNpmPackages],
      [advanced.AutoApproveNonSchemaSqlSwitch, SettingId.autoApproveNonSchemaSql],
    ],
  },
  [SettingsSectionId.webAutomation]: {
    description: phrase("settings:page.configureBrowserSessionsInstalled"),
    rows: [
      [WebAutomationSettings, SettingId.webAutomation],
      [TessorinBridgeSwitch, SettingId.tessorinBridge],
    ],
  },
  [SettingsSectionId.experiments]: {
    description: phrase("settings:page.earlyFeaturesMayNot"),
    rows: [
      [experiments.CloudSandboxExperimentSwitch, SettingId.enableCloudSandbox],
      [experiments.MultiWindowSwitch, SettingId.enableMultiWindow],
      [experiments.AutoApproveSafeMcpToolsSwitch, SettingId.autoApproveSafeMcpTools],
      [experiments.McpToolSearchSwitch, SettingId.enableMcpToolSearch],
      [experiments.PnpmWarningSwitch, SettingId.enablePnpmMinimumReleaseAgeWarning],
      [experiments.HomeAppSelectorSwitch, SettingId.enableSelectAppFromHomeChatInput],
      [experiments.CodeExplorerSwitch, SettingId.enableCodeExplorer],
    ],
  },
  [SettingsSectionId.dangerZone]: {
    description: phrase("settings:page.irreversibleActionsProceedWith"),
    rows: [[ResetEverything, SettingId.reset]],
  },
};
