import { eq } from "drizzle-orm";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { setQuotesAside } from "#bridge/shared/outside-text.ts";
import type { ModelSelection } from "#bridge/shared/settings-record.ts";
import { assertFolderExists } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { type InFolder, workInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";
import { getCodebaseRoom } from "#host/models/limits.ts";
import { bytesPerToken } from "#host/models/local/window.ts";
import { parseChatContext } from "../codebase/chat-context.ts";
import {
  type CodebaseFile,
  extractCodebase,
  measureCodebase,
} from "../codebase/extract-codebase.ts";
import { parseReferencedAppIds } from "../records/chat-record.ts";
import { loadChat, updateChatRow } from "../records/load-chat.ts";

const logger = createLogger("mention_apps");

export interface MentionedAppCodebase {
  appName: string;
  /** The formatted codebase. */
  codebaseInfo: string;
  files: CodebaseFile[];
}

/** The names that the prompt's "@app:" mentions stand for. Full stops may follow a name. */
function findMentionedAppNames(prompt: string, names: readonly string[]): string[] {
  const longestFirst = names.filter(Boolean).toSorted((a, b) => b.length - a.length);
  // A name may hold blanks and any other character, so the known names tell where it ends.
  return prompt
    .normalize()
    .split("@app:")
    .slice(1)
    .flatMap((rest) => {
      const isNamed = (name: string) =>
        rest.slice(0, name.length).toLowerCase() === name.toLowerCase() &&
        !/^\.*[\w-]/.test(rest.slice(name.length));
      return longestFirst.find((name) => isNamed(name.normalize())) ?? [];
    });
}

/** For build mode. An app whose codebase cannot be read is left out. */
export async function getMentionedAppCodebases(
  prompt: string,
  currentApp: AppRecord,
  model: ModelSelection,
): Promise<MentionedAppCodebase[]> {
  const mentioned = resolveApps(prompt, [], currentApp.id);
  if (mentioned.length === 0) return [];
  const room = (await roomBeside(currentApp, model)) / mentioned.length;
  const codebases: MentionedAppCodebase[] = [];
  for (const app of mentioned) {
    try {
      const { formattedOutput, files } = await extractCodebase({
        ...codebaseOf(app),
        knownFolder: resolveAppDirectory(currentApp),
        room,
      });
      codebases.push({ appName: app.name, codebaseInfo: formattedOutput, files });
      logger.info(`Extracted codebase for mentioned app: ${app.name}`);
    } catch (error) {
      logger.error(`Error extracting codebase for app ${app.name}:`, error);
    }
  }
  return codebases;
}

const codebaseOf = (app: AppRecord) => ({
  appPath: resolveAppDirectory(app),
  chatContext: parseChatContext(app.chatContext),
});

/**
 * How many characters of other apps fit into a request with the code of this one. Of a longer request, a
 * local server would cut off the beginning without a word.
 */
async function roomBeside(app: AppRecord, model: ModelSelection): Promise<number> {
  const { appPath, chatContext } = codebaseOf(app);
  const room = await getCodebaseRoom(model);
  const own = (await measureCodebase(appPath, chatContext)) * bytesPerToken;
  return Math.max(room - own, room / 10);
}

export function formatMentionedApps(codebases: readonly MentionedAppCodebase[]): string {
  return codebases
    .map(({ appName, codebaseInfo }) => `\n\n=== Referenced App: ${appName} ===\n${codebaseInfo}`)
    .join("");
}

/** For the tool modes: the chat keeps the apps that it mentions. Returns the ids of all of them. */
export function updateReferencedApps(chatId: number, prompt: string): number[] {
  const chat = loadChat(chatId);
  const stored = parseReferencedAppIds(chat.referencedAppIds);
  const ids = resolveApps(prompt, stored, chat.appId).map(({ id }) => id);
  if (ids.length !== stored.length || ids.some((id) => !stored.includes(id))) {
    updateChatRow(chatId, { referencedAppIds: ids });
    publishInvalidations([{ family: "chat", chatId }]);
  }
  return ids;
}

/** Whether a path of a tool leads into a referenced app, such as "@app:Shop/src/App.tsx". */
export const isInReferencedApp = (path: string): boolean => path.startsWith("@app:");

/** Runs `work` in the folder that a path of a tool leads into, with the path from there. */
export function inFolderOfPath<T>(
  path: string,
  { chatId, inFolder }: { chatId: number; inFolder: InFolder },
  work: (folder: string, path: string) => Promise<T>,
): Promise<T> {
  if (!isInReferencedApp(path)) return inFolder((folder) => work(folder, path));
  const { appId, referencedAppIds } = loadChat(chatId);
  const referenced = resolveApps("", parseReferencedAppIds(referencedAppIds), appId);
  const place = path.slice("@app:".length);
  // A model may write letters such as the Bengali "য়" in another form than the name has.
  const plain = (text: string) => `${text.normalize().toLowerCase()}/`;
  const isIn = (name: string) => plain(place).startsWith(plain(name));
  const app = referenced.find(({ name }) => isIn(name));
  if (!app) {
    const names = referenced.map(({ name }) => name).join(", ") || "none";
    throw new VelkrinStudioError(
      `${path} is in no app that the user has mentioned. These are: ${names}`,
      ErrorKind.NotFound,
    );
  }
  return workInFolder(app.id, "read-referenced-app", (folder) => {
    assertFolderExists(folder);
    return work(folder, place.split("/").slice(app.name.split("/").length).join("/"));
  });
}

/** The known apps that still exist, then the mentioned ones; the first of each name. */
function resolveApps(prompt: string, knownIds: number[], currentAppId: number): AppRecord[] {
  const { words } = setQuotesAside(prompt);
  if (knownIds.length === 0 && !words.includes("@app:")) return [];
  const candidates = db.select().from(apps).where(eq(apps.type, "app")).all();
  const names = candidates.map(({ name }) => name);
  const found = new Set([
    ...knownIds.flatMap((id) => candidates.filter((app) => app.id === id)),
    ...findMentionedAppNames(words, names).flatMap((name) =>
      candidates.filter((app) => app.name.toLowerCase() === name.toLowerCase()),
    ),
  ]);

  const byName = new Map<string, AppRecord>();
  for (const app of found) {
    if (app.id === currentAppId) continue;
    if (!byName.has(app.name.toLowerCase())) byName.set(app.name.toLowerCase(), app);
    else {
      logger.warn(
        `Multiple apps share the name "${app.name}"; skipping duplicate (app id: ${app.id}). Rename apps to disambiguate references.`,
      );
    }
  }
  return [...byName.values()];
}
