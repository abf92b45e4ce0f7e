import { randomUUID } from "node:crypto";
import { and, asc, desc, eq, isNull, like, ne, notInArray, notLike, or } from "drizzle-orm";
import { type Draft, secretFieldPrefix } from "#bridge/contracts/chat.ts";
import type { EncodedAttachment } from "#bridge/shared/chat-turns/request.ts";
import { flushDatabaseSoon } from "#host/core/database/flush.ts";
import { chats, db, drafts } from "#host/core/database/index.ts";
import { hostSession } from "#host/core/host-drafts.ts";
import { decryptSecret, encryptSecret } from "#host/core/settings/index.ts";

interface QueuedPrompt {
  chatId: number;
  intentId: string;
  prompt: string;
  attachments?: EncodedAttachment[];
}

const findChat = (id: number) =>
  db.select({ id: chats.id }).from(chats).where(eq(chats.id, id)).get();

const isOf = (windowSessionId: string, { chatId, field = "" }: Pick<Draft, "chatId" | "field">) =>
  and(
    eq(drafts.windowSessionId, windowSessionId),
    eq(drafts.field, field),
    chatId === null ? isNull(drafts.chatId) : eq(drafts.chatId, chatId),
  );

/** Queued prompts are kept as if a window of their own had written them, which ends with this run. */
const queuePrefix = "queue-";
const queueSession = `${queuePrefix}${randomUUID()}`;
const sessionOf = (intentId: string) => `${queueSession}-${intentId}`;

/**
 * Returns what stood in the window's fields, and in those of windows that are closed now. A field holds one
 * of them: the others wait until it is free.
 */
export function takeDrafts(windowSessionId: string, openWindows: readonly string[]): Draft[] {
  const isOwn = eq(drafts.windowSessionId, windowSessionId);
  const fieldOf = ({ chatId, field }: Pick<Draft, "chatId" | "field">) => `${chatId} ${field}`;
  db.transaction(() => {
    dropCopiesOfQueued();
    const filled = new Set(db.select().from(drafts).where(isOwn).all().map(fieldOf));
    const left = db
      .select()
      .from(drafts)
      .where(
        and(
          notInArray(drafts.windowSessionId, [windowSessionId, ...openWindows]),
          ne(drafts.windowSessionId, hostSession),
          notLike(drafts.windowSessionId, `${queueSession}%`),
        ),
      )
      .orderBy(desc(drafts.id))
      .all();
    for (const draft of left) {
      // A composer takes them all, one below the other.
      if (draft.field !== "" && filled.has(fieldOf(draft))) continue;
      filled.add(fieldOf(draft));
      db.update(drafts).set({ windowSessionId }).where(eq(drafts.id, draft.id)).run();
    }
  });
  return db
    .select({
      chatId: drafts.chatId,
      field: drafts.field,
      text: drafts.text,
      attachments: drafts.attachments,
    })
    .from(drafts)
    .where(isOwn)
    .orderBy(asc(drafts.id))
    .all()
    .flatMap(({ chatId, field, text, attachments }) => {
      if (field === "") return { chatId, text, ...(attachments && { attachments }) };
      const opened = openField(field, text);
      return opened === null ? [] : { chatId, field, text: opened };
    });
}

/** A queued prompt also stands in a composer while the user edits it, and for a moment after he has sent it. */
function dropCopiesOfQueued(): void {
  const { windowSessionId, chatId, field, text } = drafts;
  const queued = db
    .select({ chatId, text })
    .from(drafts)
    .where(like(windowSessionId, `${queuePrefix}%`))
    .all();
  for (const prompt of queued)
    db.delete(drafts)
      .where(
        and(
          eq(chatId, prompt.chatId!),
          eq(field, ""),
          eq(text, prompt.text),
          notLike(windowSessionId, `${queuePrefix}%`),
        ),
      )
      .run();
}

const isSecret = (field: string) => field.startsWith(secretFieldPrefix);

/** Null when the system's secret store can't read it any more. */
function openField(field: string, text: string): string | null {
  try {
    return isSecret(field) ? decryptSecret(text) : text;
  } catch {
    return null;
  }
}

export function saveDraft(
  windowSessionId: string,
  { chatId, field = "", text, attachments = [] }: Draft,
): void {
  db.transaction(() => {
    db.delete(drafts).where(isOf(windowSessionId, { chatId, field })).run();
    // The chat may have been deleted since.
    const isWanted = chatId === null || findChat(chatId) !== undefined;
    if (!isWanted || (text === "" && attachments.length === 0)) return;
    const files = attachments.length > 0 ? { attachments } : {};
    db.insert(drafts)
      .values({
        windowSessionId,
        chatId,
        field,
        text: isSecret(field) ? encryptSecret(text) : text,
        ...files,
      })
      .run();
  });
  flushDatabaseSoon();
}

/** Takes over what has been begun in a field of the chat, in any window. */
export function takeBegunTexts(chatId: number, field: string): string[] {
  const isBegun = and(eq(drafts.chatId, chatId), eq(drafts.field, field));
  return db
    .delete(drafts)
    .where(isBegun)
    .returning({ text: drafts.text })
    .all()
    .map(({ text }) => text);
}

/**
 * To be called with the transaction that stores a prompt: after a kill it is found in one place. Others that
 * wait may have the same text.
 */
export function forgetStoredPrompt({
  chatId,
  intentId,
  prompt,
}: Pick<QueuedPrompt, "chatId" | "intentId" | "prompt">): void {
  const { windowSessionId, text, field } = drafts;
  const isInComposer = and(eq(text, prompt), notLike(windowSessionId, `${queueSession}%`));
  const isSent = or(eq(windowSessionId, sessionOf(intentId)), isInComposer);
  db.delete(drafts)
    .where(and(eq(drafts.chatId, chatId), eq(field, ""), isSent))
    .run();
}

/** A prompt that waits for its turn is in memory; if this run ends before, the next one finds it. */
export function storeQueuedPrompt({ chatId, intentId, prompt, attachments }: QueuedPrompt): void {
  saveDraft(sessionOf(intentId), { chatId, text: prompt, attachments });
}

export function forgetQueuedPrompt({
  chatId,
  intentId,
}: Pick<QueuedPrompt, "chatId" | "intentId">): void {
  saveDraft(sessionOf(intentId), { chatId, text: "" });
}
