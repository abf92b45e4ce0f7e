import type { ComponentType } from "react";
import { SettingId, SettingsSectionId } from "#ui/base/settings-page/setting-ids.ts";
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
  description: string;
  /** From top to bottom. */
  rows: readonly Row[];
}

/** What each section shows. Their titles and order are those of the sidebar. */
export const sectionContents: Readonly<Record<SettingsSectionId, SectionContent>> = {
  [SettingsSectionId.general]: {
    description: "Appearance, language, and how Morvint Studio runs on your machine.",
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
    description: "How Morvint Studio handles code changes, previews, and notifications.",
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
    description: "Control conversation context and agent limits.",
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
    description: "Choose the models used to generate images and videos in chat.",
    rows: [
      [ImageModelSetting, SettingId.imageModel],
      [VideoModelSetting, SettingId.videoModel],
    ],
  },
  [SettingsSectionId.providers]: {
    description: "Connect the AI providers Morvint Studio uses to build and run your apps.",
    rows: [[ModelProviderList]],
  },
  [SettingsSectionId.plugins]: {
    description: "Connect plugins (MCP servers) to give the AI new tools.",
    rows: [[PluginsPanel]],
  },
  [SettingsSectionId.integrations]: {
    description: "Link Morvint Studio to the services you deploy and store data with.",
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
    description: "Control what the agent can do on your behalf.",
    rows: [[AgentToolPermissions]],
  },
  [SettingsSectionId.telemetry]: {
    description: "Anonymous usage data that helps improve Morvint Studio.",
    rows: [[TelemetrySwitch, SettingId.telemetry], [TelemetryIdRow]],
  },
  [SettingsSectionId.advanced]: {
    description: "We recommend keeping the defaults unless something isn't working.",
    rows: [
      [advanced.SandboxScriptSwitch, SettingId.enableSandboxScriptExecution],
      [advanced.BlockUnsafeNpmPackagesSwitch, SettingId.blockUnsafeNpmPackages],
      [advanced.AutoApproveNonSchemaSqlSwitch, SettingId.autoApproveNonSchemaSql],
    ],
  },
  [SettingsSectionId.webAutomation]: {
    description:
      "Configure browser sessions, installed-browser imports, and external automation connections.",
    rows: [
      [WebAutomationSettings, SettingId.webAutomation],
      [TessorinBridgeSwitch, SettingId.tessorinBridge],
    ],
  },
  [SettingsSectionId.experiments]: {
    description: "Early features that may not be stable yet. Enable at your own risk.",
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
    description: "Irreversible actions. Proceed with care.",
    rows: [[ResetEverything, SettingId.reset]],
  },
};
