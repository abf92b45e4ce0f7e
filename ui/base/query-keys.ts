/**
 * The cache key of every query family. Whoever invalidates a key reaches all keys that begin with
 * it, so a family's `all` is the beginning of its other keys; where a family has several
 * beginnings, a comment says so.
 */
export const queryKeys = {
  system: {
    all: ["system"],
    appVersion: ["system", "appVersion"],
    installedBrowsers: ["system", "installedBrowsers"],
    nodejsStatus: ["system", "nodejsStatus"],
    platform: ["system", "platform"],
    initialLoadTelemetryContext: ["system", "initialLoadTelemetryContext"],
  },
  settings: {
    all: ["settings"],
    user: ["settings", "user"],
    envVars: ["settings", "envVars"],
    revealed: ({ providerId }: { providerId: string }) =>
      ["settings", "revealed", providerId] as const,
    appsFolder: ["settings", "appsFolder"],
  },
  apps: {
    all: ["apps"],
    detail: ({ appId }: App) => ["apps", "detail", appId] as const,
    /** The warnings depend on the app's database. */
    sqlWarnings: ({
      appId,
      sql,
      requestId,
    }: App & { sql: string; requestId: string | null | undefined }) =>
      ["apps", "detail", appId, "sql", sql, requestId] as const,
    screenshots: ({ appId }: App) => ["apps", "screenshots", appId] as const,
    portConflict: ({ appId }: App) => ["apps", "portConflict", appId] as const,
    thumbnails: ["apps", "thumbnails"],
    allSearches: ["apps", "search"],
    search: ({ query }: { query: string }) => ["apps", "search", query] as const,
  },
  appCollections: { all: ["appCollections"] },
  chats: {
    all: ["chats"],
    /** The chats of all apps when `appId` is null. */
    list: ({ appId }: { appId: number | null }) => ["chats", appId] as const,
    detail: ({ chatId }: Chat) => ["chats", "detail", chatId] as const,
    undoneTurn: ({ chatId }: Chat) => ["chats", "detail", chatId, "undoneTurn"] as const,
    search: ({ appId, query }: { appId: number | null; query: string }) =>
      ["chats", "search", appId, query] as const,
  },
  tasks: {
    all: ["tasks"],
    page: ({ page, pageSize }: { page: number; pageSize: number }) =>
      ["tasks", "page", page, pageSize] as const,
    tokens: ({ taskId }: { taskId: number }) => ["tasks", "tokens", taskId] as const,
  },
  agentTasks: { forChat: ({ chatId }: Chat) => ["agentTasks", chatId] as const },
  planner: {
    all: ["planner"],
    list: ({ appId }: Partial<App>) => ["planner", "list", appId ?? "all"] as const,
  },
  missions: {
    all: ["missions"],
    list: ({ projectId }: { projectId?: number }) =>
      ["missions", "list", projectId ?? "all"] as const,
    detail: ({ projectId, slug }: { projectId?: number; slug: string }) =>
      ["missions", "detail", projectId ?? "all", slug] as const,
  },
  skills: { list: ["skills"] },
  plans: {
    all: ["plans"],
    forChat: ({ appId, chatId }: App & Chat) => ["plans", "forChat", appId, chatId] as const,
  },
  proposals: {
    all: ["proposal"],
    detail: ({ chatId }: Chat) => ["proposal", chatId] as const,
    /** The key of the mutation that approves a proposal. */
    approval: ({ chatId }: Chat) => ["proposal", chatId, "approval"] as const,
  },
  versions: {
    all: ["versions"],
    list: ({ appId }: App) => ["versions", appId] as const,
    restoredData: ({ appId, messageId }: App & { messageId: number }) =>
      ["versions", appId, "restoredData", messageId] as const,
    ofBranch: ({ appId, ref }: App & { ref: string }) => ["versions", appId, "of", ref] as const,
    changes: ({
      appId,
      versionId,
      requestId,
    }: App & { versionId: string; requestId?: string | null | undefined }) =>
      ["versions", appId, "changes", versionId, requestId] as const,
  },
  branches: {
    all: ["branches"],
    byApp: ({ appId }: App) => ["branches", appId] as const,
    current: ({ appId }: App) => ["branches", appId, "current"] as const,
    local: ({ appId }: App) => ["branches", appId, "local"] as const,
    inventory: ({ appId, current }: App & { current: string | undefined }) =>
      ["branches", appId, "inventory", current] as const,
    onlyOn: ({ appId, branch }: App & { branch: string }) =>
      ["branches", appId, "onlyOn", branch] as const,
  },
  uncommittedFiles: {
    all: ["uncommittedFiles"],
    byApp: ({ appId }: App) => ["uncommittedFiles", appId] as const,
    diff: ({ appId, filePath }: App & File) =>
      ["uncommittedFiles", appId, "diff", filePath] as const,
  },
  problems: {
    all: ["problems"],
    byApp: ({ appId }: App) => ["problems", appId] as const,
  },
  tests: {
    all: ["tests"],
    list: ({ appId }: App) => ["tests", "list", appId] as const,
    screenshot: ({ appId, filePath }: App & File) =>
      ["tests", "screenshot", appId, filePath] as const,
    legacy: ({ appId }: App) => ["tests", "legacy", appId] as const,
  },
  contextPaths: {
    all: ["context-paths"],
    byApp: ({ appId }: App) => ["context-paths", appId] as const,
  },
  tokenCount: {
    all: ["tokenCount"],
    forChat: ({ chatId, input }: Chat & { input: string }) =>
      ["tokenCount", chatId, input] as const,
  },
  appFiles: {
    all: ["app-files"],
    byApp: ({ appId }: App) => ["app-files", appId] as const,
    content: ({ appId, filePath }: App & File) =>
      ["app-files", appId, "content", filePath] as const,
    tag: ({ appId, filePath }: App & File) => ["app-files", appId, "tag", filePath] as const,
    drawing: ({ appId, filePath }: App & File) =>
      ["app-files", appId, "drawing", filePath] as const,
    officeTree: ({ appId, filePath }: App & File) =>
      ["app-files", appId, "office-tree", filePath] as const,
    officeEditor: ({ appId, filePath }: App & File) =>
      ["app-files", appId, "office-editor", filePath] as const,
    archiveEntries: ({ appId, filePath }: App & File) =>
      ["app-files", appId, "archive-entries", filePath] as const,
    chatProjectFiles: ({ appId }: App) => ["app-files", appId, "chatProjectFiles"] as const,
    search: ({ appId, query }: App & { query: string }) =>
      ["app-files", appId, "search", query] as const,
  },
  // Two beginnings.
  appName: {
    check: ({ name }: { name: string }) => ["checkAppName", name] as const,
    folderPreview: ({ name, appId }: { name: string; appId?: number }) =>
      ["appFolderPreview", name, appId ?? null] as const,
  },
  securityReview: {
    all: ["security-review"],
    byApp: ({ appId }: App) => ["security-review", appId] as const,
  },
  appTheme: {
    all: ["app-theme"],
    byApp: ({ appId }: App) => ["app-theme", appId] as const,
  },
  themes: { all: ["themes"] },
  customThemes: { all: ["custom-themes"] },
  themeGenerationModelOptions: { all: ["theme-generation-model-options"] },
  templates: { all: ["templates"] },
  prompts: { all: ["prompts"] },
  agentTools: { all: ["agent-tools"] },
  // Four beginnings.
  languageModels: {
    providers: ["languageModelProviders"],
    byProviders: ["language-models-by-providers"],
    /** Begins `forProvider` and both local lists. */
    lists: ["language-models"],
    forProvider: ({ providerId }: { providerId: string }) =>
      ["language-models", providerId] as const,
    onServer: ({ providerId }: { providerId: string }) => ["server-models", providerId] as const,
    ollamaLocal: ["language-models", "ollama-local"],
    lmStudioLocal: ["language-models", "lmstudio-local"],
  },
  cloudSandboxes: { status: ({ appId }: App) => ["cloudSandboxStatus", appId] as const },
  googleDrive: {
    account: ["google-drive", "account"],
    project: ({ appId }: App) => ["google-drive", "project", appId] as const,
  },
  vercel: {
    all: ["vercel"],
    projects: ["vercel", "projects"],
    availability: ({ name }: { name: string }) => ["vercel", "availability", name] as const,
    deployments: ({ appId }: App) => ["vercel", "deployments", appId] as const,
    syncPreview: ({ appId }: App) => ["vercel", "syncPreview", appId] as const,
  },
  // Two beginnings.
  appUpgrades: {
    all: ["app-upgrades"],
    byApp: ({ appId }: App) => ["app-upgrades", appId] as const,
    isCapacitor: ({ appId }: App) => ["is-capacitor", appId] as const,
  },
  mcp: {
    all: ["mcp"],
    servers: ["mcp", "servers"],
    toolsByServer: {
      all: ["mcp", "tools-by-server"],
      one: (serverId: number) => ["mcp", "tools-by-server", serverId] as const,
    },
    consents: ["mcp", "consents"],
    catalog: ["mcp", "catalog"],
    callbackPort: ["mcp", "callbackPort"],
    isOauthStorageEncrypted: ["mcp", "isOauthStorageEncrypted"],
  },
  tessorin: { status: ["tessorin", "status"] },
  morvint: {
    all: ["morvint"],
    status: ["morvint", "status"],
    pendingPairings: ["morvint", "pendingPairings"],
    grants: ["morvint", "grants"],
  },
  supabase: {
    all: ["supabase"],
    organizations: ["supabase", "organizations"],
    projects: ["supabase", "projects"],
    legacyAppKey: ({ appId, projectId }: App & { projectId: string }) =>
      ["supabase", "legacyAppKey", appId, projectId] as const,
    legacyAppKeyForApp: ({ appId }: App) => ["supabase", "legacyAppKey", appId] as const,
    leftoverFunctions: ({ appId }: App) => ["supabase", "leftoverFunctions", appId] as const,
    branches: ({ projectId, organizationSlug }: SupabaseProject) =>
      ["supabase", "branches", projectId, organizationSlug] as const,
    edgeLogs: ({ projectId, appId, organizationSlug }: SupabaseProject & App) =>
      ["supabase", "edgeLogs", projectId, appId, organizationSlug] as const,
  },
  github: {
    all: ["github"],
    repos: ["github", "repos"],
    branches: ({ owner, repo }: { owner: string; repo: string }) =>
      ["github", "branches", owner, repo] as const,
    availability: ({ repo }: { repo: string }) => ["github", "availability", repo] as const,
    collaborators: ({ appId }: App) => ["github", "collaborators", appId] as const,
    push: ({ appId, revision }: App & { revision: number }) =>
      ["github", "push", appId, revision] as const,
  },
  migration: {
    all: ["migration"],
    /** The key of the mutation that changes production. */
    run: ({ appId }: App) => ["migration", appId] as const,
    remainder: ({ appId }: App) => ["migration", "remainder", appId] as const,
  },
  neon: {
    all: ["neon"],
    projects: ["neon", "projects"],
    project: ({ appId, projectId }: App & { projectId: string | null }) =>
      ["neon", "project", appId, projectId] as const,
    emailPasswordConfig: ({ appId, branchId }: App & { branchId: string | null }) =>
      ["neon", "emailPasswordConfig", appId, branchId] as const,
    branchEnvVars: ({ appId, branchType }: App & { branchType: string }) =>
      ["neon", "branch-env-vars", appId, branchType] as const,
  },
  signInPages: ["sign-in-pages"],
  appEnvVars: {
    all: ["app-env-vars"],
    byApp: ({ appId }: App) => ["app-env-vars", appId] as const,
    value: ({ appId, key }: App & { key: string }) => ["app-env-vars", appId, key] as const,
  },
  media: { all: ["media"] },
} as const;

interface App {
  appId: number;
}

interface Chat {
  chatId: number;
}

interface File {
  filePath: string;
}

interface SupabaseProject {
  projectId: string;
  organizationSlug: string | null;
}
