import { relations, sql } from "drizzle-orm";
import { index, integer, sqliteTable, text, uniqueIndex } from "drizzle-orm/sqlite-core";
import type { AppChatContext } from "#bridge/contracts/context.ts";
import type { EncodedAttachment } from "#bridge/shared/chat-turns/request.ts";
import type { SqlPlace } from "#bridge/shared/data-return.ts";
import type { ResolvedModelSelection } from "#bridge/shared/settings-record.ts";
import { createdAt, flag, rowId, time, updatedAt } from "./columns.ts";

/** A named group of apps. */
export const appCollections = sqliteTable("app_collections", {
  id: rowId(),
  name: text("name").notNull().unique(),
  createdAt: createdAt(),
  updatedAt: updatedAt(),
});

/** One app with its folder, or one codeless chat project. */
export const apps = sqliteTable(
  "apps",
  {
    id: rowId(),
    name: text("name").notNull(),
    /** Relative to the apps folder, or absolute; empty for a chat project. */
    path: text("path").notNull(),
    createdAt: createdAt(),
    updatedAt: updatedAt(),
    githubOrg: text("github_org"),
    githubRepo: text("github_repo"),
    supabaseProjectId: text("supabase_project_id"),
    chatContext: text("chat_context", { mode: "json" }).$type<AppChatContext>(),
    githubBranch: text("github_branch"),
    vercelProjectId: text("vercel_project_id"),
    vercelProjectName: text("vercel_project_name"),
    vercelTeamId: text("vercel_team_id"),
    vercelDeploymentUrl: text("vercel_deployment_url"),
    neonProjectId: text("neon_project_id"),
    neonDevelopmentBranchId: text("neon_development_branch_id"),
    neonPreviewBranchId: text("neon_preview_branch_id"),
    installCommand: text("install_command"),
    startCommand: text("start_command"),
    isFavorite: flag("is_favorite").notNull().default(false),
    /** The parent when the linked project is a branch. */
    supabaseParentProjectId: text("supabase_parent_project_id"),
    /** The organization whose tokens serve this app. */
    supabaseOrganizationSlug: text("supabase_organization_slug"),
    themeId: text("theme_id"),
    neonActiveBranchId: text("neon_active_branch_id"),
    /** The first turn still owes the app its blueprint. */
    needsAppBlueprint: flag("needs_app_blueprint").notNull().default(false),
    neonProductionAuthCookieSecret: text("neon_production_auth_cookie_secret"),
    neonDevelopmentAuthCookieSecret: text("neon_development_auth_cookie_secret"),
    collectionId: integer("collection_id").references(() => appCollections.id, {
      onDelete: "set null",
    }),
    selectedDatabaseBranchType: text("selected_database_branch_type", {
      enum: ["production", "development"],
    }),
    supabaseTestUserId: text("supabase_test_user_id"),
    neonTestBranchId: text("neon_test_branch_id"),
    testingEnabled: flag("testing_enabled").notNull().default(false),
    type: text("type", { enum: ["app", "chat"] })
      .notNull()
      .default("app"),
    isDefaultChatProject: flag("is_default_chat_project").notNull().default(false),
    /** The folder of a chat project. */
    directory: text("directory"),
    previewUrl: text("preview_url"),
    googleDriveSyncEnabled: flag("google_drive_sync_enabled").notNull().default(false),
    googleDriveFolderId: text("google_drive_folder_id"),
    googleDriveFolderName: text("google_drive_folder_name"),
    googleDriveLastSyncedAt: time("google_drive_last_synced_at"),
    /** The edge functions that this app has deployed to the linked project. */
    supabaseDeployedFunctions: text("supabase_deployed_functions", { mode: "json" }).$type<
      string[]
    >(),
    /** Those that could not be deployed when they had changed. The next turn tries again. */
    supabaseLateFunctions: text("supabase_late_functions", { mode: "json" }).$type<string[]>(),
  },
  (table) => [
    uniqueIndex("apps_default_chat_project_unique")
      .on(table.isDefaultChatProject)
      .where(sql`${table.isDefaultChatProject} = 1`),
  ],
);

const appId = () =>
  integer("app_id")
    .notNull()
    .references(() => apps.id, { onDelete: "cascade" });

/** One conversation of an app. */
export const chats = sqliteTable("chats", {
  id: rowId(),
  appId: appId(),
  title: text("title"),
  createdAt: createdAt(),
  /** The app's commit when the chat began. */
  initialCommitHash: text("initial_commit_hash"),
  compactedAt: time("compacted_at"),
  /** File with the transcript that the last compaction replaced. */
  compactionBackupPath: text("compaction_backup_path"),
  pendingCompaction: flag("pending_compaction"),
  /** As stored, older spellings included: read it through `parseStoredChatMode`. */
  chatMode: text("chat_mode"),
  isFavorite: flag("is_favorite").notNull().default(false),
  referencedAppIds: text("referenced_app_ids", { mode: "json" }).$type<number[]>(),
  modelSelection: text("model_selection", { mode: "json" }).$type<ResolvedModelSelection>(),
  /** The task of the mission's worker out of whose chat the user has opened this one. */
  missionTaskId: integer("mission_task_id"),
});

const chatId = (name: string) =>
  integer(name)
    .notNull()
    .references(() => chats.id, { onDelete: "cascade" });

/** What was written in a composer and is not stored as a message yet, or begun in another field. */
export const drafts = sqliteTable("drafts", {
  id: rowId(),
  /** The window in which it was written. */
  windowSessionId: text("window_session_id").notNull(),
  /** Null for the composer of the home screen. */
  chatId: integer("chat_id").references(() => chats.id, { onDelete: "cascade" }),
  text: text("text").notNull(),
  /** The files of a queued prompt; those in a composer are kept by its window. */
  attachments: text("attachments", { mode: "json" }).$type<EncodedAttachment[]>(),
  /** Empty for the composer. The text of any other field is JSON. */
  field: text("field").notNull().default(""),
});

/** What a message has taught the model about files of the project. */
export interface FileNews {
  /**
   * By path: the name of the text that it has seen or written, null for a file that it knows to be
   * gone, and "changed" for one of which it only knows that its text is another by now.
   */
  texts: Record<string, string | null>;
  /** Files of which it has heard what others have changed, and not seen the whole text since. */
  onlyHeard?: string[];
  /** By path, the lines that it has read of a text of which it has not read all: from and to, counted from 1. */
  parts?: Record<string, { text: string; lines: [number, number][]; total: number }>;
  /** What a prompt tells of files that others have changed since the answer before it. */
  note?: string;
}

interface SqlRun extends SqlPlace {
  /** In milliseconds. */
  at: number;
  /** The app's commit at that time. */
  version: string | null;
  /** The latest transaction before it, and its own ones, where it can be taken back. */
  transactions?: { before: string; own: string[] };
  /** The number of the SQL that runs: after a quit or a kill nobody knows how it has ended. */
  running?: number;
}

/** What an answer has done to a card of the planner, a task or a coworker: rows as JSON keeps them. */
export interface WorkItemChange {
  kind: "card" | "task";
  id: number;
  /** Null where there was none. */
  before: Record<string, unknown> | null;
  after: Record<string, unknown>;
}

/** One message of the user or of the assistant. */
export const messages = sqliteTable(
  "messages",
  {
    id: rowId(),
    chatId: chatId("chat_id"),
    role: text("role", { enum: ["user", "assistant"] }).notNull(),
    /** Response tags included. */
    content: text("content").notNull(),
    createdAt: createdAt(),
    approvalState: text("approval_state", { enum: ["approved", "rejected"] }),
    /** The commit that applied the answer. */
    commitHash: text("commit_hash"),
    requestId: text("request_id"),
    /** The app's commit when the answer began. */
    sourceCommitHash: text("source_commit_hash"),
    /** The largest total of a single model call of the turn. */
    maxTokensUsed: integer("max_tokens_used"),
    /** The turn as the model client keeps it; the version tells which form that is. */
    aiMessagesJson: text("ai_messages_json", { mode: "json" }).$type<{
      messages: unknown[];
      sdkVersion: string;
    }>(),
    model: text("model"),
    isCompactionSummary: flag("is_compaction_summary"),
    /** The question of the host that this message answers. */
    userInputRequestId: text("user_input_request_id"),
    outputTokensUsed: integer("output_tokens_used"),
    inputTokensUsed: integer("input_tokens_used"),
    modelCallCount: integer("model_call_count"),
    /** The positions of the answer's SQL statements that have run. */
    executedSql: text("executed_sql", { mode: "json" }).$type<number[]>(),
    /** The time in the app's Neon database before the first of them. */
    databaseTime: text("database_time"),
    knownFiles: text("known_files", { mode: "json" }).$type<FileNews>(),
    /** The latest transaction there after the last statement: an undo loses what later ones have made. */
    databaseTransaction: text("database_transaction"),
    /** How the answer has changed a database; null if it only read, or is older than this. */
    sqlRun: text("sql_run", { mode: "json" }).$type<SqlRun>(),
    workItems: text("work_items", { mode: "json" }).$type<WorkItemChange[]>(),
  },
  (table) => [
    uniqueIndex("messages_chat_user_input_request_unique").on(
      table.chatId,
      table.userInputRequestId,
    ),
  ],
);

/** A turn that was undone. It can come back until its chat goes on. */
export const undoneTurns = sqliteTable("undone_turns", {
  id: rowId(),
  chatId: chatId("chat_id"),
  firstMessageId: integer("first_message_id").notNull(),
  messages: text("messages", { mode: "json" }).$type<(typeof messages.$inferSelect)[]>().notNull(),
  /** Commits of the files before and after a restore, which has no record. */
  filesBefore: text("files_before"),
  filesAfter: text("files_after"),
  /** The commit that reverted the one of the answer, or that restored a version; or the merge that was opened again. */
  revertCommit: text("revert_commit"),
  createdAt: createdAt(),
  /** Names the record of what the undo has changed. */
  record: text("record"),
});

/** What the system knows of one commit of an app beyond the commit itself. */
export const versions = sqliteTable(
  "versions",
  {
    id: rowId(),
    appId: appId(),
    commitHash: text("commit_hash").notNull(),
    /** The point in time of the Neon database that belongs to the commit. */
    neonDbTimestamp: text("neon_db_timestamp"),
    createdAt: createdAt(),
    updatedAt: updatedAt(),
    isFavorite: flag("is_favorite").notNull().default(false),
    note: text("note"),
    /** The branch that told the time, its latest transaction then, and whether the files had changed by then. */
    neonDbOrigin: text("neon_db_origin", { mode: "json" }).$type<{
      projectId: string;
      branchId: string;
      transaction: string;
      isLeft?: boolean;
    }>(),
  },
  (table) => [uniqueIndex("versions_app_commit_unique").on(table.appId, table.commitHash)],
);

/** Leads from a finding of a security review to the chat that fixes it. */
export const securityFixChats = sqliteTable(
  "security_fix_chats",
  {
    id: rowId(),
    appId: appId(),
    reviewChatId: chatId("review_chat_id"),
    findingKey: text("finding_key").notNull(),
    fixChatId: chatId("fix_chat_id"),
    createdAt: createdAt(),
  },
  (table) => [
    uniqueIndex("security_fix_chats_unique").on(table.appId, table.reviewChatId, table.findingKey),
    index("security_fix_chats_review_chat_id_idx").on(table.reviewChatId),
    index("security_fix_chats_fix_chat_id_idx").on(table.fixChatId),
  ],
);

/*
 * The queues and notes of the full-text index. The index itself, `chat_search_fts`, and the triggers
 * that fill the queues stand in a migration written by hand.
 */

/** Messages whose document in the index is missing, outdated or left over. */
export const chatSearchDirtyMessages = sqliteTable("chat_search_dirty_messages", {
  messageId: integer("message_id").primaryKey(),
});

/** Chats whose documents carry an outdated title. */
export const chatSearchDirtyChats = sqliteTable("chat_search_dirty_chats", {
  chatId: integer("chat_id").primaryKey(),
});

export const chatSearchMeta = sqliteTable("chat_search_meta", {
  key: text("key").primaryKey(),
  value: text("value").notNull(),
});

export const appCollectionsRelations = relations(appCollections, ({ many }) => ({
  apps: many(apps),
}));

export const appsRelations = relations(apps, ({ many, one }) => ({
  chats: many(chats),
  versions: many(versions),
  securityFixChats: many(securityFixChats),
  collection: one(appCollections, {
    fields: [apps.collectionId],
    references: [appCollections.id],
  }),
}));

export const chatsRelations = relations(chats, ({ many, one }) => ({
  messages: many(messages),
  securityFixReviewMappings: many(securityFixChats, { relationName: "reviewChat" }),
  securityFixChatMappings: many(securityFixChats, { relationName: "fixChat" }),
  app: one(apps, { fields: [chats.appId], references: [apps.id] }),
}));

export const messagesRelations = relations(messages, ({ one }) => ({
  chat: one(chats, { fields: [messages.chatId], references: [chats.id] }),
}));

export const versionsRelations = relations(versions, ({ one }) => ({
  app: one(apps, { fields: [versions.appId], references: [apps.id] }),
}));

export const securityFixChatsRelations = relations(securityFixChats, ({ one }) => ({
  app: one(apps, { fields: [securityFixChats.appId], references: [apps.id] }),
  reviewChat: one(chats, {
    fields: [securityFixChats.reviewChatId],
    references: [chats.id],
    relationName: "reviewChat",
  }),
  fixChat: one(chats, {
    fields: [securityFixChats.fixChatId],
    references: [chats.id],
    relationName: "fixChat",
  }),
}));

export type AppRecord = typeof apps.$inferSelect;
export type AppCollectionRow = typeof appCollections.$inferSelect;
export type ChatRow = typeof chats.$inferSelect;
export type MessageRow = typeof messages.$inferSelect;
export type VersionRow = typeof versions.$inferSelect;
export type SecurityFixChatRow = typeof securityFixChats.$inferSelect;
