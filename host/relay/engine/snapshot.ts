import { count, desc, inArray } from "drizzle-orm";
import { currentModel } from "#bridge/shared/models/retired-models.ts";
import {
  type AppRecord,
  apps,
  chats,
  db,
  messages,
  plannerTasks,
} from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { modelNameOf, toMobileMode } from "./chats.ts";
import { listModelOptions } from "./model-options.ts";
import { toMobileCard } from "./planner.ts";
import { listScheduledTasks } from "./scheduled-tasks.ts";

const maxChats = 500;
const maxCards = 500;

/** All that the phone's lists show. `previewsUrl` is where the cloud serves this host's apps. */
export async function getDesktopSnapshot(previewsUrl: string) {
  const stored = readSettings();
  const settings = { ...stored, selectedModel: currentModel(stored.selectedModel) };
  const projects = db.select().from(apps).orderBy(desc(apps.updatedAt), desc(apps.id)).all();
  const cards = db
    .select()
    .from(plannerTasks)
    .orderBy(desc(plannerTasks.updatedAt), desc(plannerTasks.id))
    .limit(maxCards)
    .all();
  return {
    generatedAt: new Date().toISOString(),
    currentDesktopModel: settings.selectedModel,
    currentDesktopMode: toMobileMode(settings.selectedChatMode),
    projects: projects.map((app) => toMobileProject(app, previewsUrl)),
    chats: listChatSummaries(),
    availableModels: await listModelOptions(settings),
    plannerTasks: cards.map(toMobileCard),
    scheduledTasks: listScheduledTasks().tasks,
  };
}

function toMobileProject(app: AppRecord, previewsUrl: string) {
  return {
    id: `app_${app.id}`,
    name: app.name,
    type: app.type,
    path: app.type === "chat" ? (app.directory ?? "") : app.path,
    branch: app.githubBranch || "main",
    status: "idle",
    devServerUrl: `${previewsUrl}/${app.id}/`,
    isFavorite: app.isFavorite,
    createdAt: app.createdAt.toISOString(),
    updatedAt: app.updatedAt.toISOString(),
  };
}

function listChatSummaries() {
  const rows = db
    .select()
    .from(chats)
    .orderBy(desc(chats.createdAt), desc(chats.id))
    .limit(maxChats)
    .all();
  const chatIds = rows.map(({ id }) => id);
  const counts = db
    .select({ chatId: messages.chatId, total: count() })
    .from(messages)
    .where(inArray(messages.chatId, chatIds))
    .groupBy(messages.chatId)
    .all();
  const messageCounts = new Map(counts.map(({ chatId, total }) => [chatId, total]));
  return rows.map((chat) => ({
    id: `chat_${chat.id}`,
    workspaceId: `app_${chat.appId}`,
    title: chat.title?.trim() || "Untitled chat",
    createdAt: chat.createdAt.toISOString(),
    updatedAt: chat.createdAt.toISOString(),
    messageCount: messageCounts.get(chat.id) ?? 0,
    model: modelNameOf(chat) || "desktop default",
    provider: chat.modelSelection?.provider,
    mode: toMobileMode(chat.chatMode),
    isFavorite: chat.isFavorite,
  }));
}
