// Answers whose SQL the database lacks, since it has gone back to a time before. Their list of executed
// statements is empty, so that a redo runs them again.
import { and, eq, gt, gte, isNotNull, lt } from "drizzle-orm";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { appendToMessage } from "#host/chat/applier/apply-response.ts";
import { ApplyReport } from "#host/chat/applier/report.ts";
import { runSqlTags } from "#host/chat/applier/run-sql.ts";
import { changeAnswers, followInForks, listAnswers } from "#host/chat/records/change-answers.ts";
import { parseExecuteSqlTags } from "#host/chat/response-tags/parsers.ts";
import { markDatabaseBeforeChange } from "#host/cloud/neon/timestamps.ts";
import { type AppRecord, db, type MessageRow, messages } from "#host/core/database/index.ts";
import { recordOf } from "./undone-turns.ts";

/** Stands at the end of an answer until its SQL has run again: a kill may come before that. */
const missingSql = `\n\n${formatResponseTag(
  "output",
  { type: "warning", message: "The database is without the SQL of this answer" },
  "It went back to a time before it, and the SQL has not run again since, or not all of it. Undo the answer and redo it to run it.",
)}`;

/** What the SQL had to report when it last ran. */
const formerReports =
  /\n*<velkrin-studio-output type="error" message="(?:The connection was lost, so this SQL|Failed to execute SQL query)[^>]*>.*?<\/velkrin-studio-output>/gs;

const hasForgottenSql = ({ executedSql }: MessageRow) => executedSql?.length === 0;

export function markForgottenSql(message: MessageRow): MessageRow {
  if (!hasForgottenSql(message)) return message;
  return { ...message, content: message.content.replace(missingSql, "") + missingSql };
}

/** A moment of a database of an app. Another app, such as a copy, may use the same one. */
interface Past {
  appId: number;
  time: string;
  database: string;
}

const isLater = ({ databaseTime, sqlRun }: MessageRow, itsApp: number, past: Past) =>
  databaseTime !== null &&
  databaseTime >= past.time &&
  (sqlRun ? sqlRun.database === past.database : itsApp === past.appId);

/** The other chats whose SQL an undo in this one takes back, too. */
export function nameLaterChats(chatId: number, past: Past): string[] {
  const later = listAnswers(gte(messages.databaseTime, past.time));
  // A fork has the same answers.
  const ours = new Set(
    later.filter(({ chats: { id } }) => id === chatId).map((row) => recordOf(row.messages)),
  );
  const titles = later.flatMap(({ messages: message, chats: { appId, title } }) =>
    !ours.has(recordOf(message)) && title && isLater(message, appId, past) ? title : [],
  );
  return [...new Set(titles)];
}

/** To be called once the database is as it was then. */
export function forgetLaterSql(past: Past): void {
  changeAnswers(gte(messages.databaseTime, past.time), (message, { appId, isUndone }) => {
    if (!isLater(message, appId, past)) return message;
    const none = { executedSql: [], databaseTime: null, databaseTransaction: null };
    const forgotten = { ...message, ...none };
    return isUndone ? forgotten : markForgottenSql(forgotten);
  });
}

/**
 * Whether the database was without the SQL even before the undo, and has that of a later answer, which may
 * have made up for it: what is converted twice is wrong.
 */
function isOvertaken(message: MessageRow, { neonDevelopmentBranchId }: AppRecord): boolean {
  const { id, chatId, content } = message;
  if (!content.includes(missingSql)) return false;
  const isBefore = and(eq(messages.chatId, chatId), lt(messages.id, id));
  // A fork has copies of them, which are newer.
  const former = new Set(db.select().from(messages).where(isBefore).all().map(recordOf));
  const isThere = and(gt(messages.id, id), isNotNull(messages.databaseTime));
  const later = db.select().from(messages).where(isThere).all();
  return later.some(
    (one) => one.sqlRun?.database === neonDevelopmentBranchId && !former.has(recordOf(one)),
  );
}

/** Returns what the user should know. */
export async function runForgottenSql(
  record: AppRecord,
  broughtBack: MessageRow[],
): Promise<string[]> {
  // There it was taken back. Meanwhile the user may have switched to production.
  const app = { ...record, neonActiveBranchId: record.neonDevelopmentBranchId };
  const forgotten = broughtBack.filter(hasForgottenSql);
  if (forgotten.some((message) => isOvertaken(message, app)))
    return [
      "The SQL of this answer did not run again, since a later answer has changed the database. If the app does not fit the database, say so in the chat.",
    ];
  for (const message of forgotten) {
    const { id: messageId, content: text } = message;
    const content = text.replace(missingSql, "").replace(formerReports, "");
    const report = new ApplyReport();
    const requestId = recordOf(message);
    await runSqlTags(parseExecuteSqlTags(content), { app, messageId, requestId, report });
    // Until now, the version of the redo had the data from before its SQL.
    await markDatabaseBeforeChange(app);
    db.update(messages).set({ content }).where(eq(messages.id, messageId)).run();
    appendToMessage(messageId, report.format());
    followInForks(messageId);
  }
  return [];
}
