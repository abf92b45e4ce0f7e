/*
 * Builds the list that the search of the settings looks through, from three sources: the sections
 * that have keywords, the table of rows here, and the switch and select records shared with the
 * bridge. Each source is brought to entries with an id, a sectionId, a label and keywords, where a
 * short section key such as "general" becomes the element id "general-settings".
 * useScrollToSetting also looks up ids here, to learn which section holds a setting before it
 * opens the page. The lists are built once, when the module loads.
 */
import {
  type SelectName,
  selectSettings,
  type SettingWords,
  type SwitchName,
  switchSettings,
} from "#bridge/shared/settings-record.ts";
import type { Phrase } from "../translations/text-keys.ts";
import { inAllLanguages, phrase, verbatim } from "../translations/translator.ts";
import { SettingsSectionId, settingsSections } from "./sections.ts";

/**
 * The words of one row before its section is resolved. The id is left out because it is the row's
 * key in the table, so an id cannot come up twice there.
 */
interface RowWords {
  /**
   * A key such as "webAutomation", not the element id "web-automation" that it stands for; a
   * misspelt key fails to compile, and the index looks the id up.
   */
  section: keyof typeof SettingsSectionId;
  label: Phrase;
  /**
   * Rows without one, such as the theme, enter the index without the property, so a reader of the
   * index must expect it to be absent.
   */
  description?: Phrase;
  /**
   * Plain strings that do not go through the translator, so a word in another language must be
   * listed itself, as "idioma" and "언어" are for the language.
   */
  keywords: readonly string[];
}

/**
 * Returns its argument unchanged and exists for the types. Each row is checked against RowWords
 * while Id is inferred as the exact keys, so that keyof below gives "setting-theme" and the
 * others. Annotated as a Record of string, the table would have only string for its keys.
 */
const define = <Id extends string>(rows: Record<Id, RowWords>) => rows;

/** What the search knows of the rows with a control of their own, by the id of their element. */
const rowsWithControls = define({
  "setting-theme": {
    section: "general",
    label: phrase("settings:general.theme"),
    keywords: ["dark mode", "light mode", "appearance", "color", "system"],
  },
  "setting-language": {
    section: "general",
    label: phrase("settings:general.language"),
    description: phrase("settings:general.languageDescription"),
    keywords: ["translation", "locale", "idioma", "语言", "언어"],
  },
  "setting-zoom": {
    section: "general",
    label: phrase("settings:general.zoom"),
    description: phrase("settings:general.zoomDescription"),
    keywords: ["font size", "magnify", "scale", "accessibility", "zoom"],
  },
  "setting-auto-update": {
    section: "general",
    label: phrase("settings:general.autoUpdate"),
    description: phrase("settings:general.autoUpdateDescription"),
    keywords: ["update", "automatic", "version", "upgrade"],
  },
  "setting-release-channel": {
    section: "general",
    label: phrase("settings:general.releaseChannel"),
    description: phrase("settings:general.releaseChannelDescription"),
    keywords: ["stable", "beta", "channel", "release", "version"],
  },
  "setting-runtime-mode": {
    section: "general",
    label: phrase("settings:general.runtimeMode"),
    description: phrase("settings:general.runtimeModeDescription"),
    keywords: ["node", "runtime", "bun", "environment"],
  },
  "setting-node-runtime": {
    section: "general",
    label: phrase("settings:general.nodeRuntime"),
    keywords: ["node", "nodejs", "runtime", "managed", "system"],
  },
  "setting-node-path": {
    section: "general",
    label: phrase("settings:general.nodePath"),
    description: phrase("settings:general.nodeSelectFolder"),
    keywords: ["node", "path", "nodejs", "binary", "executable"],
  },
  "setting-custom-apps-folder": {
    section: "general",
    label: phrase("settings:rows.customizeAppsFolder"),
    description: phrase("settings:rows.topLevelFolderMorvint"),
    keywords: [
      "customize",
      "apps",
      "path",
      "folder",
      "directory",
      "morvint-studio-apps",
      "projects",
    ],
  },
  "setting-default-chat-mode": {
    section: "workflow",
    label: phrase("settings:workflow.defaultChatMode"),
    description: phrase("settings:workflow.defaultChatModeDescription"),
    keywords: ["chat", "mode", "build", "agent", "mcp", "default"],
  },
  "setting-auto-approve": {
    section: "workflow",
    label: phrase("settings:workflow.autoApprove"),
    description: phrase("settings:workflow.autoApproveDescription"),
    keywords: ["approve", "automatic", "code changes", "auto"],
  },
  "setting-keep-previews-running": {
    section: "workflow",
    label: phrase("settings:rows.keepAppPreviewsRunning"),
    description: phrase("settings:rows.noteMayTakeMore"),
    keywords: [
      "preview",
      "idle",
      "timeout",
      "gc",
      "garbage collect",
      "memory",
      "forever",
      "keep",
      "running",
    ],
  },
  "setting-chat-event-notification": {
    section: "workflow",
    label: phrase("settings:rows.enableNotifications"),
    description: phrase("settings:rows.showNativeNotificationsWhen"),
    keywords: ["notification", "chat", "complete", "questionnaire", "alert", "background"],
  },
  "setting-default-model": {
    section: "ai",
    label: phrase("settings:rows.defaultModel"),
    description: phrase("settings:rows.usedNewChatsTasks"),
    keywords: ["model", "default", "provider", "llm", "worker", "task", "persona"],
  },
  "setting-router-model": {
    section: "ai",
    label: phrase("settings:rows.routerModel"),
    description: phrase("settings:rows.modelDecidesWhichCandidate"),
    keywords: ["router", "candidates", "fast", "sub-agent"],
  },
  "setting-image-model": {
    section: "mediaGeneration",
    label: phrase("settings:rows.imageModel"),
    description: phrase("settings:rows.modelUsedByAgents"),
    keywords: ["image", "generation", "model", "media", "picture", "dalle", "flux", "imagen"],
  },
  "setting-video-model": {
    section: "mediaGeneration",
    label: phrase("settings:rows.videoModel"),
    description: phrase("settings:rows.modelUsedByAgentsGenerate"),
    keywords: ["video", "generation", "model", "media", "veo", "sora", "clip"],
  },
  "setting-plugins-catalog": {
    section: "plugins",
    label: phrase("settings:plugins.addFromCatalog"),
    description: phrase("settings:plugins.curatedPluginsConnectWith"),
    keywords: ["catalog", "plugin", "mcp", "browse", "add", "store"],
  },
  "setting-telemetry": {
    section: "telemetry",
    label: phrase("settings:telemetry.enable"),
    description: phrase("settings:rows.recordsAnonymousUsageData"),
    keywords: ["telemetry", "analytics", "usage", "data", "privacy", "tracking"],
  },
  "setting-github": {
    section: "integrations",
    label: phrase("home:integrations.github.title"),
    keywords: ["github", "git", "integration", "connect", "account"],
  },
  "setting-vercel": {
    section: "integrations",
    label: phrase("home:integrations.vercel.title"),
    keywords: ["vercel", "deploy", "integration", "hosting", "connect"],
  },
  "setting-supabase": {
    section: "integrations",
    label: phrase("home:integrations.supabase.title"),
    keywords: [
      "supabase",
      "database",
      "integration",
      "backend",
      "connect",
      "postgres",
      "migration files",
      "edge functions",
    ],
  },
  "setting-neon": {
    section: "integrations",
    label: phrase("home:integrations.neon.title"),
    keywords: ["neon", "database", "integration", "postgres", "connect", "serverless"],
  },
  "setting-google-drive": {
    section: "integrations",
    label: verbatim("Google Drive"),
    keywords: ["google", "drive", "sync", "integration", "account"],
  },
  "setting-morvint-bridge": {
    section: "integrations",
    label: phrase("settings:mobileHost.morvintCloudRelayHost"),
    description: phrase("settings:mobileHost.relaysEncryptedPromptsFrom"),
    keywords: ["phone", "mobile", "relay", "pairing", "devices"],
  },
  "setting-enable-cloud-sandbox": {
    section: "experiments",
    label: phrase("settings:rows.enableCloudSandbox"),
    description: phrase("settings:rows.runAppOnCloud"),
    keywords: ["cloud", "sandbox", "runtime", "experiment", "secure"],
  },
  "setting-enable-mcp-tool-search": {
    section: "experiments",
    label: phrase("settings:rows.enableMcpToolSearch"),
    description: phrase("settings:rows.whenManyMcpTools"),
    keywords: ["mcp", "search", "tools", "agent", "sandbox", "context"],
  },
  "setting-reset": {
    section: "dangerZone",
    label: phrase("settings:rows.resetEverything"),
    description: phrase("settings:rows.deleteAllAppsChats"),
    keywords: ["reset", "delete", "clear", "wipe", "danger", "destructive"],
  },
  "setting-tessorin-bridge": {
    section: "webAutomation",
    label: phrase("settings:rows.enableTessorinMcpBridge"),
    description: phrase("settings:rows.optionalCompatibilityModeExternal"),
    keywords: ["tessorin", "extension", "bridge", "external"],
  },
});
/**
 * The union of the keys above, so a new row in the table extends it by itself. The ids of
 * switchRows and selectRows are not drawn into it, since they come from the shared records.
 */
export type SettingId = keyof typeof rowsWithControls;

/**
 * Turns one shared record into a row of the index. The id is taken from the record itself, unlike
 * in the table, where it is the key. Label and description pass through inAllLanguages here, while
 * the table's phrases go into the index as they stand. The spread adds a description only where
 * there is one: spreading undefined adds nothing, so the property is absent rather than undefined.
 */
const rowOf = ({ id, section, label, description, keywords }: SettingWords) => ({
  id,
  sectionId: SettingsSectionId[section],
  label: inAllLanguages(label),
  ...(description && { description: inAllLanguages(description) }),
  keywords,
});

/** The rows of the settings that are described by one record each. */
export const switchRows = Object.entries(switchSettings).map(([flag, setting]) => ({
  flag: flag as SwitchName,
  ...rowOf(setting),
}));
/**
 * Object.entries types its keys as plain string, hence the cast back to SelectName. The name is
 * the key in the shared record and tells which setting the row belongs to; the id is that of the
 * element. The rows keep the order of the record, and they stand before switchRows in the index,
 * where a search by id with find takes the first match.
 */
export const selectRows = Object.entries(selectSettings).map(([name, setting]) => ({
  name: name as SelectName,
  ...rowOf(setting),
}));

/** Everything that the search of the settings finds. */
export const settingsSearchIndex = [
  ...settingsSections.flatMap(({ keywords, ...section }) =>
    keywords ? [{ ...section, sectionId: section.id, keywords }] : [],
  ),
  ...Object.entries(rowsWithControls).map(([id, { section, ...words }]) => ({
    id,
    sectionId: SettingsSectionId[section],
    ...words,
  })),
  ...selectRows,
  ...switchRows,
];
