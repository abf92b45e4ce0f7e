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
import { SettingsSectionId } from "./setting-ids.ts";

export interface SettingsSection {
  id: SettingsSectionId;
  label: Phrase;
  Icon: LucideIcon;
  tone?: "danger";
}

/** The sections of the settings, as the sidebar lists them. */
export const settingsSections: readonly SettingsSection[] = [
  {
    id: SettingsSectionId.general,
    label: phrase("home:base.settingsPage.general"),
    Icon: SlidersHorizontal,
  },
  {
    id: SettingsSectionId.workflow,
    label: phrase("home:base.settingsPage.workflow"),
    Icon: Workflow,
  },
  { id: SettingsSectionId.ai, label: phrase("home:base.settingsPage.ai"), Icon: Brain },
  {
    id: SettingsSectionId.mediaGeneration,
    label: phrase("home:base.settingsPage.mediaGeneration"),
    Icon: Image,
  },
  {
    id: SettingsSectionId.providers,
    label: phrase("home:base.settingsPage.modelProviders"),
    Icon: KeyRound,
  },
  { id: SettingsSectionId.plugins, label: phrase("home:base.settingsPage.plugins"), Icon: Plug },
  {
    id: SettingsSectionId.integrations,
    label: phrase("home:base.settingsPage.integrations"),
    Icon: Link,
  },
  {
    id: SettingsSectionId.agentPermissions,
    label: phrase("home:base.settingsPage.agentPermissions"),
    Icon: ShieldCheck,
  },
  {
    id: SettingsSectionId.telemetry,
    label: phrase("home:base.settingsPage.telemetryLabel"),
    Icon: Activity,
  },
  { id: SettingsSectionId.advanced, label: phrase("common:advanced"), Icon: Wrench },
  {
    id: SettingsSectionId.webAutomation,
    label: phrase("home:base.settingsPage.webAutomation"),
    Icon: Globe,
  },
  {
    id: SettingsSectionId.experiments,
    label: phrase("home:base.settingsPage.experiments"),
    Icon: FlaskConical,
  },
  {
    id: SettingsSectionId.dangerZone,
    label: phrase("home:base.settingsPage.dangerZone"),
    Icon: TriangleAlert,
    tone: "danger",
  },
];

const labels = new Map(settingsSections.map(({ id, label }) => [id, label]));

export const settingsSectionLabel = (id: SettingsSectionId): Phrase =>
  labels.get(id) ?? verbatim("");

export const isSettingsSectionId = (id: string): id is SettingsSectionId =>
  labels.has(id as SettingsSectionId);
