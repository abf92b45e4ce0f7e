/*
 * Names the sections of the settings page and describes each for display. The ids in
 * SettingsSectionId are the base: the list gives each its label, description and icon, and the map
 * of labels is made from that list when the module loads. Both the label lookup and the check of
 * an id go by the map, so a section counts as known only once it is in the list, not when it
 * merely has an id. The search index takes from the list the sections with keywords.
 */
import {
  Activity,
  Brain,
  FlaskConical,
  Globe,
  Image,
  KeyRound,
  Link,
  type LucideIcon,
  Plug,
  ShieldCheck,
  SlidersHorizontal,
  TriangleAlert,
  Workflow,
  Wrench,
} from "lucide-react";
import type { Phrase } from "../translations/text-keys.ts";
import { phrase, verbatim } from "../translations/translator.ts";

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
 * The union of the values, such as "ai-settings", and not of the keys, such as "ai". It needs the
 * constant to be declared as const, else it would widen to string.
 */
export type SettingsSectionId = (typeof SettingsSectionId)[keyof typeof SettingsSectionId];

export interface SettingsSection {
  /**
   * Must differ between the sections: a second entry with the same id would replace the label of
   * the first in the map below.
   */
  id: SettingsSectionId;
  label: Phrase;
  description: Phrase;
  /** The search also finds the section itself by these. */
  keywords?: readonly string[];
  /**
   * The component itself, not an element; the capital lets JSX use it as a tag after
   * destructuring.
   */
  Icon: LucideIcon;
  tone?: "danger";
}

/** The sections of the settings, as the sidebar lists them. */
export const settingsSections: readonly SettingsSection[] = [
  {
    id: SettingsSectionId.general,
    label: phrase("home:base.settingsPage.general"),
    description: phrase("settings:page.appearanceLanguageHowMorvint"),
    Icon: SlidersHorizontal,
  },
  {
    id: SettingsSectionId.workflow,
    label: phrase("home:base.settingsPage.workflow"),
    description: phrase("settings:page.howMorvintStudioHandles"),
    Icon: Workflow,
  },
  {
    id: SettingsSectionId.ai,
    label: phrase("home:base.settingsPage.ai"),
    description: phrase("settings:page.controlConversationContextAgent"),
    Icon: Brain,
  },
  {
    id: SettingsSectionId.mediaGeneration,
    label: phrase("home:base.settingsPage.mediaGeneration"),
    description: phrase("settings:page.chooseModelsUsedGenerate"),
    Icon: Image,
  },
  {
    id: SettingsSectionId.providers,
    label: phrase("home:base.settingsPage.modelProviders"),
    description: phrase("settings:page.connectAiProvidersMorvint"),
    keywords: [
      "provider",
      "model",
      "api key",
      "openai",
      "anthropic",
      "claude",
      "gpt",
      "gemini",
      "openrouter",
      "ollama",
      "lm studio",
      "llm",
    ],
    Icon: KeyRound,
  },
  {
    id: SettingsSectionId.plugins,
    label: phrase("home:base.settingsPage.plugins"),
    description: phrase("settings:page.connectPluginsMcpServers"),
    keywords: ["plugin", "mcp", "server", "tool", "integration", "connect"],
    Icon: Plug,
  },
  {
    id: SettingsSectionId.integrations,
    label: phrase("home:base.settingsPage.integrations"),
    description: phrase("settings:page.linkMorvintStudioServices"),
    Icon: Link,
  },
  {
    id: SettingsSectionId.agentPermissions,
    label: phrase("home:base.settingsPage.agentPermissions"),
    description: phrase("settings:page.controlWhatAgentCan"),
    keywords: ["agent", "permissions", "tools", "approve", "allow", "consent"],
    Icon: ShieldCheck,
  },
  {
    id: SettingsSectionId.telemetry,
    label: phrase("home:base.settingsPage.telemetryLabel"),
    description: phrase("settings:page.anonymousUsageDataHelps"),
    Icon: Activity,
  },
  {
    id: SettingsSectionId.advanced,
    label: phrase("common:advanced"),
    description: phrase("settings:page.weRecommendKeepingDefaults"),
    keywords: ["advanced", "git", "sandbox", "npm", "mcp", "security", "native"],
    Icon: Wrench,
  },
  {
    id: SettingsSectionId.webAutomation,
    label: phrase("home:base.settingsPage.webAutomation"),
    description: phrase("settings:page.configureBrowserSessionsInstalled"),
    keywords: [
      "browser",
      "chrome",
      "firefox",
      "cookies",
      "session",
      "tessorin",
      "automation",
      "executable",
    ],
    Icon: Globe,
  },
  {
    id: SettingsSectionId.experiments,
    label: phrase("home:base.settingsPage.experiments"),
    description: phrase("settings:page.earlyFeaturesMayNot"),
    Icon: FlaskConical,
  },
  {
    id: SettingsSectionId.dangerZone,
    label: phrase("home:base.settingsPage.dangerZone"),
    description: phrase("settings:page.irreversibleActionsProceedWith"),
    Icon: TriangleAlert,
    tone: "danger",
  },
];

const labels = new Map(settingsSections.map(({ id, label }) => [id, label]));

/**
 * The fallback keeps undefined out of the return type, since a lookup in a map may miss. With the
 * list as it stands, each id has a label and the fallback is not reached.
 */
export const settingsSectionLabel = (id: SettingsSectionId): Phrase =>
  labels.get(id) ?? verbatim("");

/**
 * Tells a section's id from other strings, such as the id of a single setting: "advanced" is in
 * the map, "setting-zoom" is not, and neither is the key "general". The cast only satisfies the
 * parameter type of has; the lookup at run time decides.
 */
export const isSettingsSectionId = (id: string): id is SettingsSectionId =>
  labels.has(id as SettingsSectionId);
