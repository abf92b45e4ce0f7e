/*
 * Gathers one large report about a chat: its app, messages, settings, tools, logs, memory and
 * code. The chat leads to its app, and both must exist before the slower work starts. That work
 * runs side by side, and its results are then joined with the database records and the summary of
 * the settings. What belongs to the rest of the host comes in through `sources`.
 */
import { eq } from "drizzle-orm";
import { appChatContextSchema } from "#bridge/contracts/context.ts";
import type { SessionDebugBundle } from "#bridge/contracts/debug-bundle.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { type AppRecord, apps, chats, db } from "../../database/index.ts";
import { resolveAppPath } from "../../folders.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings } from "../../settings/index.ts";
import { readLogTail } from "./log-tail.ts";
import { collectMemoryDiagnostics } from "./memory/index.ts";
import { describeApp, describeChat, describeMcpServers, describeProviders } from "./records.ts";
import { summarizeSettingsForDebug } from "./settings-summary.ts";
import type { DebugSources } from "./sources.ts";
import { readToolchain } from "./toolchain.ts";
import { readUpdaterLogs } from "./updater-logs.ts";

const log = createLogger("debug_handlers");

const mostLogLines = 5_000;

/** Everything that helps to understand what went wrong in one chat. */
export async function getSessionDebugBundle(
  chatId: number,
  sources: DebugSources,
): Promise<SessionDebugBundle> {
  const chat = db.select().from(chats).where(eq(chats.id, chatId)).get();
  if (!chat) throw notFound("Chat", chatId);
  const app = db.select().from(apps).where(eq(apps.id, chat.appId)).get();
  if (!app) throw notFound("App", chat.appId);

  const settings = readSettings();
  // One rejected promise here makes the whole bundle fail, except for the memory diagnostics,
  // which have a catch of their own. The model stored with the chat wins over the one resolved
  // from the settings, and being a plain value it passes through Promise.all unchanged.
  const [toolchain, memoryDiagnostics, model, codebase, logs, updaterLogs] = await Promise.all([
    readToolchain(sources.pnpmEnv()),
    collectMemoryDiagnostics({
      processes: () => sources.shell().processes(),
      runningApps: sources.runningApps,
    }).catch((error: unknown) => {
      // A report without memory figures is still useful, so this failure is logged and becomes
      // null.
      log.error("Failed to collect memory diagnostics:", error);
      return null;
    }),
    chat.modelSelection ?? sources.resolveSelectedModel(settings),
    describeCodebase(app, sources),
    readLogTail(mostLogLines),
    readUpdaterLogs(),
  ]);
  // The telemetry id is null for a user who opted out, even if an id is stored. Otherwise a
  // missing or empty id becomes "unknown", so the two cases can be told apart.
  return {
    schemaVersion: 4,
    exportedAt: new Date().toISOString(),
    system: {
      velkrinStudioVersion: sources.version,
      platform: process.platform,
      architecture: process.arch,
      ...toolchain,
      shellVersion: await sources.shell().browserVersion(),
      telemetryId:
        settings.telemetryConsent === "opted_out" ? null : settings.telemetryUserId || "unknown",
    },
    settings: summarizeSettingsForDebug(settings, model),
    app: describeApp(app),
    chat: describeChat(chat),
    providers: describeProviders(),
    mcpServers: describeMcpServers(),
    codebase,
    logs,
    updaterLogs,
    memoryDiagnostics,
  };
}

const notFound = (what: string, id: number) =>
  new VelkrinStudioError(`${what} with ID ${id} not found`, ErrorKind.NotFound);

async function describeCodebase(app: AppRecord, sources: DebugSources): Promise<string> {
  // A codeless project has no path, and an empty one would lead to the code of all apps.
  if (app.type === "chat") return "";
  // A stored context that does not fit the schema gives no data, and the empty context below takes
  // its place instead of failing the report.
  const context = appChatContextSchema.safeParse(app.chatContext);
  return await sources.extractCodebase(
    resolveAppPath(app.path),
    context.data ?? { contextPaths: [], smartContextAutoIncludes: [] },
  );
}
