/** Every tag name but "think" is this prefix followed by a kind. */
export const RESPONSE_TAG_PREFIX = "velkrin-studio-";

/** The kinds that may stand in a chat message; the transcript opens a block for each. */
export const RESPONSE_TAG_KINDS = [
  // Written by the model and carried out by the host.
  "write",
  "search-replace",
  "rename",
  "delete",
  "copy",
  "add-dependency",
  "execute-sql",
  "chat-summary",
  "command",
  "security-finding",
  // Written by the model or a tool, and only shown.
  "add-integration",
  "image-generation",
  "video-generation",
  "office-file",
  "edit",
  // Written by the host.
  "mcp-tool-call",
  "mcp-tool-result",
  "output",
  "compaction",
  "test-assertions",
  "step-limit",
  // Cards for the work of tools.
  "read",
  "read-logs",
  "read-guide",
  "read-chat",
  "list-files",
  "grep",
  "git",
  "status",
  "script",
  "code-search",
  "code-search-result",
  "codebase-context",
  "explore-code",
  "explore-chat-history",
  "search-chats",
  "web-search",
  "web-search-result",
  "web-crawl",
  "web-fetch",
  "image-search",
  "mcp-tool-search",
  "mcp-tool-schema",
  "database-schema",
  "db-table-schema",
  "supabase-table-schema",
  "supabase-project-info",
  "neon-table-schema",
  "neon-project-info",
  "enable-nitro",
  "app-blueprint",
  "write-plan",
  "exit-plan",
  "questionnaire",
  "generate-test",
  "problem-report",
] as const;

/** The kinds that only prompts hold: they tell the model something and have no card. */
export const PROMPT_TAG_KINDS = ["attachment", "text-attachment", "file", "git-context"] as const;

export type ResponseTagKind = (typeof RESPONSE_TAG_KINDS)[number];
export type PromptTagKind = (typeof PROMPT_TAG_KINDS)[number];
export type ResponseTagName = `${typeof RESPONSE_TAG_PREFIX}${ResponseTagKind}` | "think";

export const RESPONSE_TAG_NAMES: readonly ResponseTagName[] = [
  ...RESPONSE_TAG_KINDS.map((kind) => `${RESPONSE_TAG_PREFIX}${kind}` as const),
  "think",
];
