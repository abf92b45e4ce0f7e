import { and, asc, eq, isNotNull } from "drizzle-orm";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { type EntryChange, isFile, isFolder } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import type { InFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, type FileNews, messages } from "#host/core/database/index.ts";
import { listTakenBack } from "../records/taken-back.ts";
import { updateMessage } from "../records/update-message.ts";
import { findFileNews } from "./file-news.ts";
import { findGaps, followLines, joinLines, type LineRange } from "./read-lines.ts";
import { repeatEdit } from "./replaced-texts.ts";

const log = createLogger("known_files");

type KnownTexts = Map<string, string | null>;

/** Of a text, by its name, the lines that a model has read, where it has read only a part. */
type ReadPart = NonNullable<FileNews["parts"]>[string];

/** What the model of a chat or of a sub-agent knows of each file. */
export class KnownFiles {
  /** See `FileNews`. */
  readonly #texts: KnownTexts = new Map();
  /** What it has last seen or written as a whole, and may write again from memory. */
  readonly #seen: KnownTexts = new Map();
  readonly #parts = new Map<string, ReadPart>();
  /** What the model has deleted in this turn, with the text that it had last seen there. */
  readonly #deleted = new Map<string, { text: string; seen: string | null | undefined }>();
  /** What the model has made in this turn of a template, whose text it has not heard. */
  readonly #made = new Set<string>();
  /** Of the files that the calls of the present answer show, what the model had seen when it wrote them. */
  readonly #seenBefore = new Map<string, string | null | undefined>();
  #answered: unknown;
  readonly #learned: FileNews = { texts: {} };
  readonly #store: (learned: FileNews) => void;

  constructor(earlier: readonly FileNews[] = [], store: (learned: FileNews) => void = () => {}) {
    for (const { texts, onlyHeard, parts } of earlier) {
      for (const [path, text] of Object.entries(texts)) {
        this.#texts.set(path, text);
        if (!onlyHeard?.includes(path)) this.#seen.set(path, text);
      }
      for (const [path, part] of Object.entries(parts ?? {})) this.#parts.set(path, part);
    }
    this.#store = store;
  }

  get texts(): FileNews["texts"] {
    return Object.fromEntries(this.#texts);
  }

  /**
   * The last text that the model had seen as a whole when it wrote its present answer; undefined for a file
   * that it had never seen.
   */
  seenTextOf(path: string): string | null | undefined {
    return (this.#seenBefore.has(path) ? this.#seenBefore : this.#seen).get(path);
  }

  /** Whether the model has seen the text, in this file or in another. */
  hasSeen(text: string): boolean {
    return [...this.#seen.keys()].some((path) => this.seenTextOf(path) === text);
  }

  hasMade(path: string): boolean {
    return this.#made.has(path);
  }

  /** Of a file whose text is sent no more, the model would make up what it does not remember. */
  forgetTexts(isSent: (path: string) => boolean): void {
    for (const texts of [this.#seen, this.#parts])
      for (const path of texts.keys()) if (!isSent(path)) texts.delete(path);
  }

  /** The calls of one answer come with the same messages. */
  beginCall(answered: unknown): void {
    if (answered === undefined || answered !== this.#answered) this.#seenBefore.clear();
    this.#answered = answered;
  }

  /** A call shows the model these lines, or all, which the rest of its answer can't heed yet. */
  show(path: string, part: ReadPart): void {
    const before = this.seenTextOf(path);
    this.#learnLines(path, part);
    if (before !== part.text) this.#seenBefore.set(path, before);
  }

  /** Whether the model has written its answer before it could see the text. */
  isOnlyShown(path: string): boolean {
    return this.#seenBefore.has(path);
  }

  /** The model has seen or written all of a file. */
  learn(path: string, text: string | null): void {
    this.#seenBefore.delete(path);
    this.#learn([{ path, text, isSeen: true }]);
  }

  /** The model has read these lines too, in whichever order. Once it has read all, it knows the file. */
  #learnLines(path: string, { text, lines, total }: ReadPart): void {
    const part = { text, lines: joinLines([...this.#linesOf(path, text), ...lines]), total };
    if (this.#seen.get(path) === text || findGaps(part).length === 0) {
      this.#parts.delete(path);
      this.#learn([{ path, text, isSeen: true }]);
      return;
    }
    this.#parts.set(path, part);
    (this.#learned.parts ??= {})[path] = part;
    this.#store(this.#learned);
    // The model is to hear what others change there.
    if (!this.#texts.has(path)) this.#learn([{ path, text, isSeen: false }]);
  }

  /** The lines that the model has not read of a text of which it has read others. */
  unreadLinesOf(path: string, text: string): LineRange[] {
    const part = this.#parts.get(path);
    return part?.text === text ? findGaps(part) : [];
  }

  #linesOf(path: string, text: string): LineRange[] {
    const part = this.#parts.get(path);
    return part?.text === text ? part.lines : [];
  }

  /** Returns the text of a file that the model has deleted, and knows it again as it did before that. */
  takeDeleted(path: string): string | undefined {
    const file = this.#deleted.get(path);
    this.#deleted.delete(path);
    if (file?.seen) this.#learn([{ path, text: file.seen, isSeen: true }]);
    else if (file) this.#seen.delete(path);
    return file?.text;
  }

  /** After a change by a tool. What it has moved or copied is as well known as before. */
  async follow(changes: readonly EntryChange[], knows: KnownResult = "nothing new"): Promise<void> {
    const moved = new Set(changes.map(({ after }) => after?.id));
    for (const { path, before, after } of changes) {
      if (knows === "the text") this.#seenBefore.delete(path);
      const target = !after && changes.find((change) => change.after?.id === before?.id);
      if (target && this.#seenBefore.has(path))
        this.#seenBefore.set(target.path, this.#seenBefore.get(path));
      if (knows === "the origin") this.#made.add(path);
      else this.#made.delete(path);
      if (!after && before && isFile(before) && !moved.has(before.id))
        this.#deleted.set(path, { text: before.id, seen: this.#seen.get(path) });
      else this.#deleted.delete(path);
    }
    const known = new Set(this.#texts.values());
    const learned = changes.map(async ({ path, before, after }) => {
      if (isFolder(after ?? before)) return [];
      if (!after) return this.#texts.has(path) ? { path, text: null, isSeen: true } : [];
      const former = before?.id ?? null;
      // Of a file that it has edited unread, it knows at least its own edit.
      const last = this.#texts.has(path) ? this.#texts.get(path)! : former;
      const isSeen = this.#seen.get(path) === last;
      const isEdited = knows === "the change";
      if (isEdited && last === former) return { path, text: after.id, isSeen };
      if (knows === "the text" || known.has(after.id))
        return { path, text: after.id, isSeen: true };
      // What others have changed in the file before stays unknown.
      const text = isEdited && former && last && (await repeatEdit(last, former, after.id));
      return text ? { path, text, isSeen } : [];
    });
    this.#learn((await Promise.all(learned)).flat());
    if (knows !== "the change") return;
    for (const { path, before, after } of changes) {
      // Of most it knows the whole text already.
      const isPart = before && after && this.#seen.get(path) !== after.id;
      const lines = isPart ? this.#linesOf(path, before.id) : [];
      const part = lines.length > 0 && (await followLines(lines, before!.id, after!.id));
      if (part) this.#learnLines(path, part);
    }
  }

  #learn(news: { path: string; text: string | null; isSeen: boolean }[]): void {
    const isNew = ({ path, text }: (typeof news)[0]) =>
      this.#texts.get(path) !== text || this.#seen.get(path) !== text;
    const learned = news.filter(isNew);
    if (learned.length === 0) return;
    const { texts } = this.#learned;
    for (const { path, text, isSeen } of learned) {
      this.#texts.set(path, text);
      if (isSeen) this.#seen.set(path, text);
      texts[path] = text;
    }
    this.#learned.onlyHeard = Object.keys(texts).filter(
      (path) => this.#seen.get(path) !== texts[path],
    );
    this.#store(this.#learned);
  }
}

/** What a model knows of the texts that a tool leaves, since it has given all or a part of them, or a template. */
export type KnownResult = "the text" | "the change" | "the origin" | "nothing new";

interface TurnPrompt {
  chatId: number;
  userMessageId: number;
  inFolder: InFolder;
  requestId: string;
  replaced?: Pick<ChatMessage, "requestId"> | undefined;
}

/**
 * What the model of a turn knows of the files. The turn's prompt tells it what others, or an undo, have
 * changed since its last answer. All is kept with the messages, so what an undo takes out of a chat is not known.
 */
export async function openKnownFiles(
  { chatId, userMessageId, inFolder, requestId, replaced }: TurnPrompt,
  store: (learned: FileNews) => void,
): Promise<KnownFiles> {
  const earlier = loadFileNews(chatId);
  const { texts: known } = new KnownFiles(earlier);
  const takenBack = listTakenBack(chatId, userMessageId);
  const { texts: undone } = new KnownFiles(takenBack.flatMap(({ knownFiles }) => knownFiles ?? []));
  // Where the chat is a fork, these are still in the first one, and so is what they have changed.
  const leftBehind = takenBack.filter((message) => message.chatId !== chatId);
  const gone = [...leftBehind, replaced].map((answer) => answer?.requestId);
  const news = await findLeftTexts([...gone, requestId])
    .then((left) => inFolder((folder) => findFileNews(folder, { known, undone, left })))
    .catch((error: unknown) => {
      log.warn("Failed to look for files that others have changed:", error);
      return null;
    });
  if (news) updateMessage(userMessageId, { knownFiles: news });
  return new KnownFiles(news ? [...earlier, news] : earlier, store);
}

/** The texts from before the changes of these records. A turn that begins has one only of the answer that it replaces. */
async function findLeftTexts(records: (string | null | undefined)[]): Promise<FileNews["texts"]> {
  const found = await Promise.all(records.flatMap((record) => (record ? readRecord(record) : [])));
  const files = found
    .flatMap((changes) => changes ?? [])
    .filter(({ before, after, isMoved }) => isFile(before ?? after) && !isMoved);
  // The first change of a file counts.
  return Object.fromEntries(
    files.toReversed().map(({ path, before }) => [path, before?.id ?? null]),
  );
}

/** The tags of an answer have changed these files. */
export async function noteAppliedChanges(
  messageId: number,
  changes: readonly EntryChange[],
): Promise<void> {
  const { id, knownFiles } = messages;
  const answer = db.select({ knownFiles }).from(messages).where(eq(id, messageId)).get();
  const known = new KnownFiles(answer?.knownFiles ? [answer.knownFiles] : []);
  await known.follow(changes, "the text");
  updateMessage(messageId, { knownFiles: { texts: known.texts } });
}

const loadFileNews = (chatId: number): FileNews[] =>
  db
    .select({ knownFiles: messages.knownFiles })
    .from(messages)
    .where(and(eq(messages.chatId, chatId), isNotNull(messages.knownFiles)))
    .orderBy(asc(messages.createdAt), asc(messages.id))
    .all()
    .flatMap(({ knownFiles }) => knownFiles ?? []);
