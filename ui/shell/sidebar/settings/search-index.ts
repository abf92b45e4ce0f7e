/*
 * Holds a fixed table of the settings that a person can look up, one record for each place to
 * which a search can lead. Each record joins its target and section with the texts to match: a
 * label, a description and further keywords. The array is written out by hand, so a new setting
 * can be found through it only once it has a record here. Records of one section stand next to
 * each other, from web automation down to the danger zone. The ids are imported as values and not
 * as types alone, because the array reads their members.
 */
import { SettingId, SettingsSectionId } from "./setting-ids.ts";

/**
 * With a SettingId the record leads to one setting; with a SettingsSectionId it leads to a section
 * as a whole, and then id and sectionId are the same member, as for providers, agentPermissions
 * and advanced. A section can have both kinds: advanced has a record of its own and three more for
 * settings within it. No id stands twice in the array; keep it so, since the result rows in
 * settings-sidebar.tsx use the id as their React key. All five fields are required, so the
 * compiler rejects a record that leaves one out.
 */
export interface SettingsSearchEntry {
  /** The element to which the search leads. */
  id: SettingId | SettingsSectionId;
  /**
   * The short name of the target. A result row in settings-sidebar.tsx shows a label and the name
   * of the section but no description, so the label has to make sense with those two alone; "Max
   * Tool Calls (Agent)" therefore carries its mode in brackets. With the keys of search.ts a label
   * has weight 2, the highest, so a hit here counts for more than the same hit in another field.
   * The label need not resemble the id: chatEventNotification is labelled "Notifications" and
   * pluginsList "Plugins", so look a record up by its id.
   */
  label: string;
  /**
   * The section that holds the target. It is written out because the id does not tell it, and a
   * chosen result hands both to the function that scrolls there. A setting that moves to another
   * section needs a new value here; the compiler accepts any member and so cannot notice an old
   * one. Settings that sound alike may live apart: autoApproveNonSchemaSql is under advanced,
   * autoApproveSafeMcpTools under experiments. With the keys of search.ts the section's name is
   * searched too, at the lowest weight of 0.5, so a word from it can bring up the settings of that
   * section.
   */
  sectionId: SettingsSectionId;
  /**
   * Says in a sentence or two what the setting does. The result rows do not show it, yet with the
   * keys of search.ts it is searched at weight 1, so a change of wording also changes what is
   * found: "compiler" occurs for enableCodeExplorer in this text and in neither its label nor its
   * keywords. Facts in it are plain text and must be kept true by hand, such as the 10 minutes of
   * keepPreviewsRunning. The same goes for conditions: that enableMcpToolSearch requires sandbox
   * script execution is only told here, and nothing in the record enforces it.
   */
  description: string;
  /**
   * Further words by which somebody may look for the target, above all those that the label and
   * description lack: "postgres" leads to both Supabase and Neon, though neither says it
   * elsewhere. One word may stand in several records, and some repeat the label, as "zoom" does.
   * All are in lower case, which costs nothing since Fuse ignores case by default. With the keys
   * of search.ts they have weight 1.5, between label and description. That search wants each typed
   * word somewhere in the record, so "neon postgres" can take the first from the label and the
   * second from here.
   */
  keywords: readonly string[];
}

/** Everything that the search of the settings finds. */
export const settingsSearchIndex: readonly SettingsSearchEntry[] = [
  {
    id: SettingId.webAutomation,
    label: "Web Automation",
    sectionId: SettingsSectionId.webAutomation,
    description: "Configure embedded and external browser sessions, profiles, and automation.",
    keywords: ["browser", "chrome", "firefox", "cookies", "session", "tessorin", "automation"],
  },
  {
    id: SettingId.theme,
    label: "Theme",
    sectionId: SettingsSectionId.general,
    description: "Switch between system, light, and dark mode",
    keywords: ["dark mode", "light mode", "appearance", "color", "system"],
  },
  {
    id: SettingId.zoom,
    label: "Zoom Level",
    sectionId: SettingsSectionId.general,
    description: "Adjust the zoom level to make content easier to read",
    keywords: ["font size", "magnify", "scale", "accessibility", "zoom"],
  },
  {
    id: SettingId.autoUpdate,
    label: "Auto Update",
    sectionId: SettingsSectionId.general,
    description: "Automatically update the app when new versions are available",
    keywords: ["update", "automatic", "version", "upgrade"],
  },
  {
    id: SettingId.releaseChannel,
    label: "Release Channel",
    sectionId: SettingsSectionId.general,
    description: "Choose between stable and beta release channels",
    keywords: ["stable", "beta", "channel", "release", "version"],
  },
  {
    id: SettingId.runtimeMode,
    label: "Runtime Mode",
    sectionId: SettingsSectionId.general,
    description: "Configure Node runtime settings",
    keywords: ["node", "runtime", "bun", "environment"],
  },
  {
    id: SettingId.nodePath,
    label: "Node Path",
    sectionId: SettingsSectionId.general,
    description: "Set a custom Node.js installation path",
    keywords: ["node", "path", "nodejs", "binary", "executable"],
  },
  {
    id: SettingId.nodeRuntime,
    label: "Node Runtime",
    sectionId: SettingsSectionId.general,
    description: "Choose between system Node.js and VelkrinStudio-managed Node.js",
    keywords: ["node", "nodejs", "runtime", "managed", "system"],
  },
  {
    id: SettingId.customAppsFolder,
    label: "Customize Apps Folder",
    sectionId: SettingsSectionId.general,
    description: "Set the top-level folder that VelkrinStudio will store new applications in",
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
  {
    id: SettingId.defaultChatMode,
    label: "Default Chat Mode",
    sectionId: SettingsSectionId.workflow,
    description: "Choose the default mode for new chats",
    keywords: ["chat", "mode", "build", "agent", "mcp", "default"],
  },
  {
    id: SettingId.autoApprove,
    label: "Auto-approve",
    sectionId: SettingsSectionId.workflow,
    description: "Automatically approve code changes and run them",
    keywords: ["approve", "automatic", "code changes", "auto"],
  },
  {
    id: SettingId.appBlueprint,
    label: "App Blueprint",
    sectionId: SettingsSectionId.workflow,
    description:
      "Generate a lightweight app blueprint (name, design, color, template) before building new apps",
    keywords: ["blueprint", "app", "new app", "template", "questionnaire", "design", "workflow"],
  },
  {
    id: SettingId.testingForNewApps,
    label: "Enable Testing for New Apps",
    sectionId: SettingsSectionId.workflow,
    description: "Automatically opt newly created apps into AI E2E testing by default",
    keywords: ["testing", "tests", "e2e", "new app", "opt in", "default", "workflow"],
  },
  {
    id: SettingId.autoExpandPreview,
    label: "Auto Expand Preview",
    sectionId: SettingsSectionId.workflow,
    description: "Automatically expand the preview panel when code changes are made",
    keywords: ["preview", "expand", "panel", "automatic", "auto"],
  },
  {
    id: SettingId.keepPreviewsRunning,
    label: "Keep app previews running forever",
    sectionId: SettingsSectionId.workflow,
    description:
      "Prevent idle app previews from being stopped after 10 minutes; uses more memory but enables faster preview loads when switching apps",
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
  {
    id: SettingId.chatEventNotification,
    label: "Notifications",
    sectionId: SettingsSectionId.workflow,
    description:
      "Show native notifications when a chat response completes or a questionnaire needs your input while the app is not focused",
    keywords: ["notification", "chat", "complete", "questionnaire", "alert", "background"],
  },
  {
    id: SettingId.defaultModel,
    label: "Default Model",
    sectionId: SettingsSectionId.ai,
    description: "The model used for new chats and for anything that doesn't pick its own",
    keywords: ["model", "default", "provider", "llm", "worker", "task", "persona"],
  },
  {
    id: SettingId.maxChatTurns,
    label: "Max Chat Turns",
    sectionId: SettingsSectionId.ai,
    description: "Set the maximum number of conversation turns",
    keywords: ["turns", "max", "conversation", "limit", "chat"],
  },
  {
    id: SettingId.maxToolCallSteps,
    label: "Max Tool Calls (Agent)",
    sectionId: SettingsSectionId.ai,
    description: "Set the maximum number of tool calls for local agent mode",
    keywords: ["tool", "calls", "max", "limit", "agent", "steps", "local", "loop"],
  },
  {
    id: SettingId.contextCompaction,
    label: "Context Compaction",
    sectionId: SettingsSectionId.ai,
    description: "Automatically compact long conversations to stay within context limits",
    keywords: ["context", "compaction", "compact", "summarize", "tokens", "window", "memory"],
  },
  {
    id: SettingId.imageModel,
    label: "Image Generation Model",
    sectionId: SettingsSectionId.mediaGeneration,
    description: "Choose the model used to generate images in chat",
    keywords: ["image", "generation", "model", "media", "picture", "dalle", "flux", "imagen"],
  },
  {
    id: SettingId.videoModel,
    label: "Video Generation Model",
    sectionId: SettingsSectionId.mediaGeneration,
    description: "Choose the model used to generate videos in chat",
    keywords: ["video", "generation", "model", "media", "veo", "sora", "clip"],
  },
  {
    id: SettingsSectionId.providers,
    label: "Model Providers",
    sectionId: SettingsSectionId.providers,
    description: "Configure AI model providers and API keys",
    keywords: [
      "provider",
      "model",
      "api key",
      "openai",
      "anthropic",
      "claude",
      "gpt",
      "gemini",
      "llm",
    ],
  },
  {
    id: SettingId.pluginsList,
    label: "Plugins",
    sectionId: SettingsSectionId.plugins,
    description: "Connect plugins (MCP servers) to give the AI new tools",
    keywords: ["plugin", "mcp", "server", "tool", "integration", "connect"],
  },
  {
    id: SettingId.pluginsCatalog,
    label: "Plugin Catalog",
    sectionId: SettingsSectionId.plugins,
    description: "Browse curated plugins that connect with minimal setup",
    keywords: ["catalog", "plugin", "mcp", "browse", "add", "store"],
  },
  {
    id: SettingId.telemetry,
    label: "Telemetry",
    sectionId: SettingsSectionId.telemetry,
    description: "Enable or disable anonymous usage data collection",
    keywords: ["telemetry", "analytics", "usage", "data", "privacy", "tracking"],
  },
  {
    id: SettingId.github,
    label: "GitHub Integration",
    sectionId: SettingsSectionId.integrations,
    description: "Connect your GitHub account",
    keywords: ["github", "git", "integration", "connect", "account"],
  },
  {
    id: SettingId.vercel,
    label: "Vercel Integration",
    sectionId: SettingsSectionId.integrations,
    description: "Connect your Vercel account for deployments",
    keywords: ["vercel", "deploy", "integration", "hosting", "connect"],
  },
  {
    id: SettingId.supabase,
    label: "Supabase Integration",
    sectionId: SettingsSectionId.integrations,
    description: "Connect your Supabase project",
    keywords: ["supabase", "database", "integration", "backend", "connect", "postgres"],
  },
  {
    id: SettingId.neon,
    label: "Neon Integration",
    sectionId: SettingsSectionId.integrations,
    description: "Connect your Neon database",
    keywords: ["neon", "database", "integration", "postgres", "connect", "serverless"],
  },
  {
    id: SettingsSectionId.agentPermissions,
    label: "Agent Permissions",
    sectionId: SettingsSectionId.agentPermissions,
    description: "Configure permissions for agent built-in tools",
    keywords: ["agent", "permissions", "tools", "approve", "allow", "consent"],
  },
  {
    id: SettingsSectionId.advanced,
    label: "Advanced",
    sectionId: SettingsSectionId.advanced,
    description: "Power-user settings for Git, sandboxing, packages, and MCP",
    keywords: ["advanced", "git", "sandbox", "npm", "mcp", "security", "native"],
  },
  {
    id: SettingId.enableSandboxScriptExecution,
    label: "Enable sandbox script execution",
    sectionId: SettingsSectionId.advanced,
    description:
      "Allow local-agent attachment scripts to inspect files with execute_sandbox_script",
    keywords: ["script", "scripts", "sandbox", "attachments", "mustard", "agent"],
  },
  {
    id: SettingId.blockUnsafeNpmPackages,
    label: "Block unsafe npm packages",
    sectionId: SettingsSectionId.advanced,
    description: "Detect unsafe packages with the Socket package-security service, and block them",
    keywords: ["socket", "npm", "firewall", "package", "unsafe", "security"],
  },
  {
    id: SettingId.autoApproveNonSchemaSql,
    label: "Skip consent for non-schema SQL",
    sectionId: SettingsSectionId.advanced,
    description:
      "In Agent mode, skip the consent prompt when running SQL that does not change the database schema. Schema changes still require approval",
    keywords: ["sql", "database", "consent", "approve", "schema", "agent", "supabase", "neon"],
  },
  {
    id: SettingId.autoApproveSafeMcpTools,
    label: "Skip consent for safe MCP tools",
    sectionId: SettingsSectionId.experiments,
    description:
      "In Agent mode, use a fast model to judge each MCP tool call and skip the consent prompt for safe ones. Risky actions still require approval",
    keywords: ["mcp", "consent", "approve", "tool", "agent", "safe", "auto", "experiment"],
  },
  {
    id: SettingId.enableCloudSandbox,
    label: "Enable Cloud Sandbox",
    sectionId: SettingsSectionId.experiments,
    description:
      "Run your app on the Cloud for a more secure runtime that uses fewer local system resources",
    keywords: ["cloud", "sandbox", "runtime", "experiment", "secure"],
  },
  {
    id: SettingId.enableMcpToolSearch,
    label: "Enable MCP tool search",
    sectionId: SettingsSectionId.experiments,
    description:
      "When many MCP tools are enabled, let the agent search for the tools on demand instead of listing every tool in its context. Requires sandbox script execution",
    keywords: ["mcp", "search", "tools", "agent", "sandbox", "context"],
  },
  {
    id: SettingId.enablePnpmMinimumReleaseAgeWarning,
    label: "Enable pnpm upgrade warning",
    sectionId: SettingsSectionId.experiments,
    description: "Show the pnpm release-age warning toast and one-click pnpm upgrade action",
    keywords: ["pnpm", "npm", "package", "release", "warning", "toast", "upgrade", "experiment"],
  },
  {
    id: SettingId.enableCodeExplorer,
    label: "Enable code explorer",
    sectionId: SettingsSectionId.experiments,
    description:
      "Let the local agent explore configured TypeScript projects with a compiler-backed code graph",
    keywords: ["code", "explorer", "typescript", "symbol", "graph", "agent", "tools", "experiment"],
  },
  {
    id: SettingId.enableMultiWindow,
    label: "Enable multiple windows",
    sectionId: SettingsSectionId.experiments,
    description: 'Show the experimental "Open in New Window" action in app context menus',
    keywords: ["window", "multiple", "multi-window", "app", "context menu", "experiment"],
  },
  {
    id: SettingId.enableSelectAppFromHomeChatInput,
    label: "Enable Select App from Home Chat Input",
    sectionId: SettingsSectionId.experiments,
    description:
      "Show an app selector in the home chat input to start a chat referencing an existing app",
    keywords: ["app", "select", "home", "chat", "experiment", "input"],
  },
  {
    id: SettingId.reset,
    label: "Reset Everything",
    sectionId: SettingsSectionId.dangerZone,
    description: "Delete all apps, chats, and settings. This action cannot be undone.",
    keywords: ["reset", "delete", "clear", "wipe", "danger", "destructive"],
  },
];
