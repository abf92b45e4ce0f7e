import { and, asc, eq, isNotNull } from "drizzle-orm";
import { type EntryChange, isFolder } from "#host/apps/changes/entries.ts";
import type { InFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, type FileNews, messages } from "#host/core/database/index.ts";
import { type Turn, updateMessage } from "../stream/turn.ts";
import { findFileNews } from "./file-news.ts";

const log = createLogger("known_files");

type KnownTexts = FileNews["texts"];

/** What the model of a chat or of a sub-agent has last seen or written of each file. */
export class KnownFiles {
  readonly #texts: Map<string, string | null>;
  readonly #learned: KnownTexts = {};
  readonly #store: (learned: KnownTexts) => void;

  constructor(earlier: KnownTexts = {}, store: (learned: KnownTexts) => void = () => {}) {
    this.#texts = new Map(Object.entries(earlier));
    this.#store = store;
  }

  /** Undefined for a file that the model has never seen; for the others see `FileNews`. */
  textOf(path: string): string | null | undefined {
    return this.#texts.get(path);
  }

  learn(path: string, text: string | null): void {
    if (this.textOf(path) === text) return;
    this.#texts.set(path, text);
    this.#learned[path] = text;
    this.#store(this.#learned);
  }

  /** After a change by a tool. What it has moved or copied is as well known as before. */
  follow(changes: readonly EntryChange[], knows: KnownResult = "nothing new"): void {
    const seen = new Set(this.#texts.values());
    for (const { path, before, after } of changes) {
      if (isFolder(after ?? before)) continue;
      const isKnown =
        knows === "the text" ||
        (knows === "the change" && this.textOf(path) === (before?.id ?? null)) ||
        (after !== null && seen.has(after.id));
      if (after && isKnown) this.learn(path, after.id);
      else if (!after && this.#texts.has(path)) this.learn(path, null);
    }
  }
}

/** What a model knows of the texts that a tool leaves, since it has given all or a part of them. */
export type KnownResult = "the text" | "the change" | "nothing new";

/**
 * What the model of a turn knows of the files. The turn's prompt tells it what others have changed since
 * its last answer. All is kept with the messages, so what an undo takes out of a chat is not known.
 */
export async function openKnownFiles({
  chatId,
  userMessageId,
  assistantMessageId,
  inFolder,
}: Pick<Turn, "chatId" | "userMessageId" | "assistantMessageId"> & {
  inFolder: InFolder;
}): Promise<KnownFiles> {
  const known = loadKnownTexts(chatId);
  const news = await inFolder((folder) => findFileNews(folder, known)).catch((error: unknown) => {
    log.warn("Failed to look for files that others have changed:", error);
    return null;
  });
  if (news) updateMessage(userMessageId, { knownFiles: news });
  return new KnownFiles({ ...known, ...news?.texts }, (texts) =>
    updateMessage(assistantMessageId, { knownFiles: { texts } }),
  );
}

/** The tags of an answer have changed these files. */
export function noteAppliedChanges(messageId: number, changes: readonly EntryChange[]): void {
  const { id, knownFiles } = messages;
  const answer = db.select({ knownFiles }).from(messages).where(eq(id, messageId)).get();
  const texts = { ...answer?.knownFiles?.texts };
  const known = new KnownFiles(texts, (learned) => Object.assign(texts, learned));
  known.follow(changes, "the text");
  updateMessage(messageId, { knownFiles: { texts } });
}

function loadKnownTexts(chatId: number): KnownTexts {
  const rows = db
    .select({ knownFiles: messages.knownFiles })
    .from(messages)
    .where(and(eq(messages.chatId, chatId), isNotNull(messages.knownFiles)))
    .orderBy(asc(messages.createdAt), asc(messages.id))
    .all();
  return Object.assign({}, ...rows.map(({ knownFiles }) => knownFiles?.texts));
}
