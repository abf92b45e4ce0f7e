import type { ComponentType } from "react";
import type { SettingId } from "#ui/base/settings-page/search-index.ts";
import { SettingsSectionId } from "#ui/base/settings-page/sections.ts";
import { PluginsPanel } from "../plugins/plugins-panel.tsx";
import { MobileRelayHostSettings } from "../mobile-host/mobile-relay-host-settings.tsx";
import { ModelProviderList } from "../providers/model-provider-list.tsx";
import * as accounts from "../rows/accounts.tsx";
import { AgentToolPermissions } from "../rows/agent-permissions.tsx";
import { CustomAppsFolderSetting } from "../rows/apps-folder.tsx";
import * as experiments from "../rows/experiments.tsx";
import * as general from "../rows/general.tsx";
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

/** The rows of each section with a control of their own, from top to bottom. The others follow. */
export const sectionRows: Readonly<Record<SettingsSectionId, readonly Row[]>> = {
  [SettingsSectionId.general]: [
    [general.ThemeSetting, "setting-theme"],
    [general.LanguageSetting, "setting-language"],
    [general.ZoomLevelSetting, "setting-zoom"],
    [AutoUpdateSwitch, "setting-auto-update"],
    [ReleaseChannelSetting, "setting-release-channel"],
    [RuntimeModeSetting, "setting-runtime-mode"],
    [NodeRuntimeSetting, "setting-node-runtime"],
    [NodePathSetting, "setting-node-path"],
    [CustomAppsFolderSetting, "setting-custom-apps-folder"],
    [general.AppVersionRow],
  ],
  [SettingsSectionId.workflow]: [
    [workflow.DefaultChatModeSetting, "setting-default-chat-mode"],
    [workflow.AutoApproveRow, "setting-auto-approve"],
    [workflow.KeepPreviewsRunningSwitch, "setting-keep-previews-running"],
    [workflow.ChatEventNotificationsSwitch, "setting-chat-event-notification"],
  ],
  [SettingsSectionId.ai]: [
    [DefaultModelSetting, "setting-default-model"],
    [RouterModelSetting, "setting-router-model"],
    [RouterCandidateModels],
  ],
  [SettingsSectionId.mediaGeneration]: [
    [ImageModelSetting, "setting-image-model"],
    [VideoModelSetting, "setting-video-model"],
  ],
  [SettingsSectionId.providers]: [[ModelProviderList]],
  [SettingsSectionId.plugins]: [[PluginsPanel]],
  [SettingsSectionId.integrations]: [
    [accounts.GitHubIntegrationSetting, "setting-github"],
    [accounts.VercelIntegrationSetting, "setting-vercel"],
    [accounts.SupabaseIntegrationSetting, "setting-supabase"],
    [accounts.NeonIntegrationSetting, "setting-neon"],
    [accounts.GoogleDriveIntegrationSetting, "setting-google-drive"],
    [MobileRelayHostSettings, "setting-morvint-bridge"],
  ],
  [SettingsSectionId.agentPermissions]: [[AgentToolPermissions]],
  [SettingsSectionId.telemetry]: [[TelemetrySwitch, "setting-telemetry"], [TelemetryIdRow]],
  [SettingsSectionId.advanced]: [],
  [SettingsSectionId.webAutomation]: [
    [WebAutomationSettings],
    [TessorinBridgeSwitch, "setting-tessorin-bridge"],
  ],
  [SettingsSectionId.experiments]: [
    [experiments.CloudSandboxExperimentSwitch, "setting-enable-cloud-sandbox"],
    [experiments.McpToolSearchSwitch, "setting-enable-mcp-tool-search"],
  ],
  [SettingsSectionId.dangerZone]: [[ResetEverything, "setting-reset"]],
};
