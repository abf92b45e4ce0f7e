import { relations } from "drizzle-orm";
import { integer, sqliteTable, text, uniqueIndex } from "drizzle-orm/sqlite-core";
import { createdAt, flag, rowId, time, updatedAt } from "./columns.ts";

/** A model provider that the user added. */
export const languageModelProviders = sqliteTable("language_model_providers", {
  /** The `provider` of a model selection. */
  id: text("id").primaryKey(),
  name: text("name").notNull(),
  api_base_url: text("api_base_url").notNull(),
  /** The environment variable that holds its API key. */
  env_var_name: text("env_var_name"),
  createdAt: createdAt(),
  updatedAt: updatedAt(),
});

/** A model that the user added, to a built-in provider or to one of their own. */
export const languageModels = sqliteTable("language_models", {
  /** The `customModelId` of a model selection. */
  id: rowId(),
  displayName: text("display_name").notNull(),
  /** The name that the provider knows it by. */
  apiName: text("api_name").notNull(),
  builtinProviderId: text("builtin_provider_id"),
  customProviderId: text("custom_provider_id").references(() => languageModelProviders.id, {
    onDelete: "cascade",
  }),
  description: text("description"),
  max_output_tokens: integer("max_output_tokens"),
  context_window: integer("context_window"),
  createdAt: createdAt(),
  updatedAt: updatedAt(),
});

export const mcpServers = sqliteTable(
  "mcp_servers",
  {
    id: rowId(),
    name: text("name").notNull(),
    transport: text("transport", { enum: ["stdio", "sse", "http"] }).notNull(),
    command: text("command"),
    args: text("args", { mode: "json" }).$type<string[]>(),
    /** Plain text of older versions; a start moves it into `envEncrypted`. */
    envJson: text("env_json", { mode: "json" }).$type<Record<string, string>>(),
    url: text("url"),
    enabled: flag("enabled").notNull().default(false),
    createdAt: createdAt(),
    updatedAt: updatedAt(),
    /** Plain text of older versions; a start moves it into `headersEncrypted`. */
    headersJson: text("headers_json", { mode: "json" }).$type<Record<string, string>>(),
    oauthEnabled: flag("oauth_enabled").notNull().default(false),
    /** Tokens and client registration, encrypted. */
    oauthState: text("oauth_state"),
    oauthClientId: text("oauth_client_id"),
    /** Encrypted. */
    oauthClientSecret: text("oauth_client_secret"),
    oauthScope: text("oauth_scope"),
    oauthCallbackPort: integer("oauth_callback_port"),
    /** The catalog entry that the server was installed from. */
    catalogSlug: text("catalog_slug"),
    envEncrypted: text("env_encrypted"),
    headersEncrypted: text("headers_encrypted"),
  },
  (table) => [uniqueIndex("uniq_mcp_catalog_slug").on(table.catalogSlug)],
);

/** The user's decision on one tool of one server. */
export const mcpToolConsents = sqliteTable(
  "mcp_tool_consents",
  {
    id: rowId(),
    serverId: integer("server_id")
      .notNull()
      .references(() => mcpServers.id, { onDelete: "cascade" }),
    toolName: text("tool_name").notNull(),
    consent: text("consent", { enum: ["ask", "always", "denied"] })
      .notNull()
      .default("ask"),
    updatedAt: updatedAt(),
  },
  (table) => [uniqueIndex("uniq_mcp_consent").on(table.serverId, table.toolName)],
);

/** A theme of the user; apps that use it get its prompt. */
export const customThemes = sqliteTable("custom_themes", {
  id: rowId(),
  name: text("name").notNull(),
  description: text("description"),
  prompt: text("prompt").notNull(),
  createdAt: createdAt(),
  updatedAt: updatedAt(),
});

/** The prompt library. */
export const prompts = sqliteTable("prompts", {
  id: rowId(),
  title: text("title").notNull(),
  description: text("description"),
  content: text("content").notNull(),
  createdAt: createdAt(),
  updatedAt: updatedAt(),
  slug: text("slug").unique(),
});

/** The connected Google Drive account: the row with the highest id. */
export const driveAccount = sqliteTable("drive_account", {
  id: rowId(),
  email: text("email"),
  refreshTokenEncrypted: text("refresh_token_encrypted").notNull(),
  accessTokenEncrypted: text("access_token_encrypted"),
  accessTokenExpiresAt: time("access_token_expires_at"),
  createdAt: createdAt(),
  updatedAt: updatedAt(),
});

/** A browser task that was learned, to be replayed. */
export const tessorinTaskRecipes = sqliteTable(
  "tessorin_task_recipes",
  {
    id: rowId(),
    /** Computed from instruction and domain. */
    fingerprint: text("fingerprint").notNull(),
    domain: text("domain").notNull(),
    instruction: text("instruction").notNull(),
    steps: text("steps", { mode: "json" }).$type<unknown[]>().notNull(),
    successCount: integer("success_count").notNull().default(0),
    failureCount: integer("failure_count").notNull().default(0),
    lastUsedAt: time("last_used_at"),
    createdAt: createdAt(),
    updatedAt: updatedAt(),
  },
  (table) => [uniqueIndex("tessorin_task_recipes_fingerprint_idx").on(table.fingerprint)],
);

/**
 * Skills of older versions. The skill store moves them into files and then drops the table; it
 * stays here so that no generated migration tries to drop it once more.
 */
export const skills = sqliteTable("skills", {
  id: rowId(),
  name: text("name").notNull().unique(),
  description: text("description").notNull(),
  instructions: text("instructions").notNull(),
  createdAt: createdAt(),
  updatedAt: updatedAt(),
});

export const languageModelProvidersRelations = relations(languageModelProviders, ({ many }) => ({
  languageModels: many(languageModels),
}));

export const languageModelsRelations = relations(languageModels, ({ one }) => ({
  provider: one(languageModelProviders, {
    fields: [languageModels.customProviderId],
    references: [languageModelProviders.id],
  }),
}));

export type LanguageModelProviderRow = typeof languageModelProviders.$inferSelect;
export type LanguageModelRow = typeof languageModels.$inferSelect;
export type McpServerRow = typeof mcpServers.$inferSelect;
export type McpToolConsentRow = typeof mcpToolConsents.$inferSelect;
export type CustomThemeRow = typeof customThemes.$inferSelect;
export type PromptRow = typeof prompts.$inferSelect;
export type DriveAccountRow = typeof driveAccount.$inferSelect;
export type TessorinTaskRecipeRow = typeof tessorinTaskRecipes.$inferSelect;
