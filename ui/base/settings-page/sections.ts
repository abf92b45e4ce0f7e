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
import { SettingsSectionId } from "./setting-ids.ts";

export interface SettingsSection {
  id: SettingsSectionId;
  label: string;
  Icon: LucideIcon;
  tone?: "danger";
}

/** The sections of the settings, as the sidebar lists them. */
export const settingsSections: readonly SettingsSection[] = [
  { id: SettingsSectionId.general, label: "General", Icon: SlidersHorizontal },
  { id: SettingsSectionId.workflow, label: "Workflow", Icon: Workflow },
  { id: SettingsSectionId.ai, label: "AI", Icon: Brain },
  { id: SettingsSectionId.mediaGeneration, label: "Media Generation", Icon: Image },
  { id: SettingsSectionId.providers, label: "Model Providers", Icon: KeyRound },
  { id: SettingsSectionId.plugins, label: "Plugins", Icon: Plug },
  { id: SettingsSectionId.integrations, label: "Integrations", Icon: Link },
  { id: SettingsSectionId.agentPermissions, label: "Agent Permissions", Icon: ShieldCheck },
  { id: SettingsSectionId.telemetry, label: "Telemetry", Icon: Activity },
  { id: SettingsSectionId.advanced, label: "Advanced", Icon: Wrench },
  { id: SettingsSectionId.webAutomation, label: "Web Automation", Icon: Globe },
  { id: SettingsSectionId.experiments, label: "Experiments", Icon: FlaskConical },
  { id: SettingsSectionId.dangerZone, label: "Danger Zone", Icon: TriangleAlert, tone: "danger" },
];

const labels = new Map(settingsSections.map(({ id, label }) => [id, label]));

export const settingsSectionLabel = (id: SettingsSectionId): string => labels.get(id) ?? "";

export const isSettingsSectionId = (id: string): id is SettingsSectionId =>
  labels.has(id as SettingsSectionId);
