/*
 * Turns database rows into the plain parts of a debug bundle, with dates as ISO text. The app and
 * the chat arrive as rows that the caller has loaded, while messages, providers, models and MCP
 * servers are queried here, synchronously. Commands, arguments and addresses pass through the mask
 * functions, and the stored AI messages through stripInlineMedia, before they go into the result.
 */
import { eq } from "drizzle-orm";
import type { SessionDebugBundle } from "#bridge/contracts/debug-bundle.ts";
import {
  type AppRecord,
  type ChatRow,
  db,
  languageModelProviders,
  languageModels,
  mcpServers,
  messages,
} from "../../database/index.ts";
import { stripInlineMedia } from "./inline-media.ts";
import { maskArguments, maskCommand, maskUrl } from "./mask-arguments.ts";

// Each field is named, so that the secrets that are also in these rows stay behind.

export function describeApp(app: AppRecord): SessionDebugBundle["app"] {
  // The `&&` guards let a null or empty command or address through as it is, so the mask functions
  // are called only with text that has content.
  return {
    id: app.id,
    name: app.name,
    path: app.path,
    createdAt: app.createdAt.toISOString(),
    updatedAt: app.updatedAt.toISOString(),
    githubOrg: app.githubOrg,
    githubRepo: app.githubRepo,
    githubBranch: app.githubBranch,
    supabaseProjectId: app.supabaseProjectId,
    supabaseOrganizationSlug: app.supabaseOrganizationSlug,
    neonProjectId: app.neonProjectId,
    vercelProjectId: app.vercelProjectId,
    vercelProjectName: app.vercelProjectName,
    vercelDeploymentUrl: app.vercelDeploymentUrl,
    installCommand: app.installCommand && maskCommand(app.installCommand),
    startCommand: app.startCommand && maskCommand(app.startCommand),
    previewUrl: app.previewUrl && maskUrl(app.previewUrl),
    chatContext: app.chatContext,
    themeId: app.themeId,
  };
}

export function describeChat(chat: ChatRow): SessionDebugBundle["chat"] {
  // Messages with the same creation time would have no fixed order, so the id decides between them
  // and the conversation reads the same in each export.
  const rows = db
    .select()
    .from(messages)
    .where(eq(messages.chatId, chat.id))
    .orderBy(messages.createdAt, messages.id)
    .all();
  return {
    id: chat.id,
    appId: chat.appId,
    title: chat.title,
    initialCommitHash: chat.initialCommitHash,
    createdAt: chat.createdAt.toISOString(),
    messages: rows.map((row) => ({
      id: row.id,
      role: row.role,
      content: row.content,
      createdAt: row.createdAt.toISOString(),
      aiMessagesJson: stripInlineMedia(row.aiMessagesJson),
      model: row.model,
      totalTokens: row.maxTokensUsed,
      approvalState: row.approvalState,
      sourceCommitHash: row.sourceCommitHash,
      commitHash: row.commitHash,
      requestId: row.requestId,
    })),
  };
}

/** The providers and models that the user added. */
export function describeProviders(): SessionDebugBundle["providers"] {
  // The base address of a provider stays out of the result, which tells only whether it differs
  // from an empty string. For the key, the name of the environment variable is given, not its
  // value.
  const providers = db.select().from(languageModelProviders).all();
  const models = db.select().from(languageModels).all();
  return {
    customProviders: providers.map(({ id, name, api_base_url, env_var_name }) => ({
      id,
      name,
      hasApiBaseUrl: api_base_url !== "",
      envVarName: env_var_name,
    })),
    customModels: models.map((model) => ({
      id: model.id,
      displayName: model.displayName,
      apiName: model.apiName,
      builtinProviderId: model.builtinProviderId,
      customProviderId: model.customProviderId,
      maxOutputTokens: model.max_output_tokens,
      contextWindow: model.context_window,
    })),
  };
}

export function describeMcpServers(): SessionDebugBundle["mcpServers"] {
  // These columns are picked in the query itself, because the spread below copies whatever the
  // query returns. A column added here therefore lands in the bundle unmasked, unless it also gets
  // a line of its own after the spread.
  const { id, name, transport, command, args, url, enabled } = mcpServers;
  const rows = db.select({ id, name, transport, command, args, url, enabled }).from(mcpServers);
  return rows.all().map((row) => ({
    ...row,
    command: row.command && maskCommand(row.command),
    args: row.args && maskArguments(row.args),
    url: row.url && maskUrl(row.url),
  }));
}
