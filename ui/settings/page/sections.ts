import type { ComponentType } from "react";
import { SettingId, SettingsSectionId } from "#ui/shell/sidebar/settings/setting-ids.ts";
import { PluginsPanel } from "../plugins/plugins-panel.tsx";
import { MobileRelayHostSettings } from "../mobile-host/mobile-relay-host-settings.tsx";
import { ModelProviderList } from "../providers/model-provider-list.tsx";
import { AppVersionRow, TelemetryIdRow, ThemeSetting } from "./general-rows.tsx";
import { ResetEverything } from "./reset-everything.tsx";
import { AutoApproveRow } from "./workflow-rows.tsx";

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
    rows: [[ThemeSetting, SettingId.theme], [AppVersionRow]],
  },
  [SettingsSectionId.workflow]: {
    description: "How Morvint Studio handles code changes, previews, and notifications.",
    rows: [[AutoApproveRow, SettingId.autoApprove]],
  },
  [SettingsSectionId.ai]: {
    description: "Control conversation context and agent limits.",
    rows: [],
  },
  [SettingsSectionId.mediaGeneration]: {
    description: "Choose the models used to generate images and videos in chat.",
    rows: [],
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
    rows: [[MobileRelayHostSettings, SettingId.morvintBridge]],
  },
  [SettingsSectionId.agentPermissions]: {
    description: "Control what the agent can do on your behalf.",
    rows: [],
  },
  [SettingsSectionId.telemetry]: {
    description: "Anonymous usage data that helps improve Morvint Studio.",
    rows: [[TelemetryIdRow]],
  },
  [SettingsSectionId.advanced]: {
    description: "We recommend keeping the defaults unless something isn't working.",
    rows: [],
  },
  [SettingsSectionId.webAutomation]: {
    description:
      "Configure browser sessions, installed-browser imports, and external automation connections.",
    rows: [],
  },
  [SettingsSectionId.experiments]: {
    description: "Early features that may not be stable yet. Enable at your own risk.",
    rows: [],
  },
  [SettingsSectionId.dangerZone]: {
    description: "Irreversible actions. Proceed with care.",
    rows: [[ResetEverything, SettingId.reset]],
  },
};
