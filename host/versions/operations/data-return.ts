import { and, asc, eq, isNotNull } from "drizzle-orm";
import {
  type DataReturn,
  isKnownLoss,
  type LostData,
  type SqlPlace,
} from "#bridge/shared/data-return.ts";
import { conflictError, notFoundError } from "#bridge/shared/errors.ts";
import { listCommands, listToldOutside } from "#host/chat/history/sub-agent-calls.ts";
import { canTakeBack, changedPlaceOf, hasDatabase, isMigration } from "#host/cloud/sql-place.ts";
import { type AppRecord, chats, db, type MessageRow, messages } from "#host/core/database/index.ts";
import { gitLog } from "#host/git/history.ts";
import { AppDatabase, type DataMoment } from "./app-database.ts";
import { type ForkPoint, listMessages } from "./chat-fork.ts";

/**
 * How an app's data follow its code to an earlier moment. Whatever goes back asks this first: so what the
 * user was told before is what happens.
 */
export interface ReturnPlan extends Pick<DataReturn, "staying" | "isMissing"> {
  /** To which the database goes back; null if it stays as it is. */
  moment: DataMoment | null;
}

export const unchangedData: ReturnPlan = { moment: null, staying: [], isMissing: false };

/** Going back in the database costs all rows that have come since, so only SQL is a reason. */
export function planUndo(app: AppRecord, answer: MessageRow): ReturnPlan {
  const place = changedPlaceOf(app, answer);
  if (!place) return unchangedData;
  const { databaseTime: time, databaseTransaction: transaction, sqlRun } = answer;
  return time && canTakeBack(app, place)
    ? { ...unchangedData, moment: { time, transaction, own: sqlRun?.transactions } }
    : { ...unchangedData, staying: [place] };
}

export interface RestoredMoment {
  version: string;
  /** Those that are taken back with the files. */
  undone: MessageRow[];
  /** Those of all chats that have changed a database since. */
  later: MessageRow[];
  /** Those whose work stays. */
  kept?: MessageRow[];
}

/** `head` is the version that the app has now: the data are its own, apart from the SQL of later answers. */
export function planRestore(app: AppRecord, restored: RestoredMoment, head: string): ReturnPlan {
  const { version, undone, later, kept = [] } = restored;
  const isCurrent = version === head;
  const own = AppDatabase.of(app)?.momentOf(version);
  const isMissing = own === null && !isCurrent;
  const hasRunSince = (answers: MessageRow[]) =>
    !!own && answers.some((one) => (planUndo(app, one).moment?.time ?? "") >= own.time);
  // Uncommitted work that stays needs later data than its version.
  const isTooOld = hasRunSince(kept);
  const isWanted = !isTooOld && (!isCurrent || (own?.isLeft && hasRunSince(later)));
  const ofVersion = isWanted ? own : null;
  // A version's own moment is when it was left, and some of them may have run before.
  const onVersion = undone.filter(({ sqlRun }) => isTooOld || sqlRun?.version === version);
  const moments = isMissing ? [] : onVersion.flatMap((one) => planUndo(app, one).moment ?? []);
  const [moment = null] = [...moments, ...(ofVersion ? [ofVersion] : [])].toSorted((a, b) =>
    a.time < b.time ? -1 : Number(a.time > b.time),
  );
  const staying = new Map<string, SqlPlace>();
  for (const answer of later)
    for (const place of planUndo(app, answer).staying) staying.set(place.database, place);
  return { moment, staying: [...staying.values()], isMissing };
}

/** The time is a whole second, and what ran in the same one belongs to the moment itself, unless on its version. */
const listLaterSql = (appId: number, since: Date, version?: string): MessageRow[] =>
  db
    .select()
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(eq(chats.appId, appId), isNotNull(messages.sqlRun)))
    .all()
    .map((row) => row.messages)
    .filter(
      ({ sqlRun }) => sqlRun!.at >= +since + 1000 || (version && sqlRun!.version === version),
    );

async function readVersion(path: string, ref: string) {
  const [entry] = await gitLog({ path, ref, depth: 1 });
  if (!entry) throw notFoundError("Version not found");
  return { version: entry.oid, time: entry.commit.author.timestamp * 1000 };
}

/** When the code may first have changed after a version, whose time is a whole second. */
export const afterVersion = async (path: string, ref: string) =>
  (await readVersion(path, ref)).time + 1000;

/** A version of the app's history, which goes back together with the chat that has made it. */
export async function momentOfVersion(
  appId: number,
  path: string,
  ref: string,
): Promise<RestoredMoment> {
  const { version, time } = await readVersion(path, ref);
  const author = findAuthor(appId, version);
  const undone = author ? listMessages(author.chatId).filter(({ id }) => id > author.id) : [];
  const later = listLaterSql(appId, new Date(time), version);
  return { version, undone, later };
}

/** The answer that has made the version. */
export function findAuthor(appId: number, commitHash: string) {
  return db
    .select({ chatId: messages.chatId, id: messages.id })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(eq(chats.appId, appId), eq(messages.commitHash, commitHash)))
    .orderBy(asc(messages.id))
    .get();
}

/** The answers that have found this version. */
export const listBegunAt = (appId: number, commitHash: string): MessageRow[] =>
  db
    .select()
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(eq(chats.appId, appId), eq(messages.sourceCommitHash, commitHash)))
    .orderBy(asc(messages.id))
    .all()
    .map((row) => row.messages);

/** The moment of a message, to which the files of all chats go back. */
export function momentOfMessage(point: ForkPoint): RestoredMoment | null {
  const { chat, version, laterMessages } = point;
  if (!version) return null;
  const sentAt = laterMessages[0]!.createdAt;
  const ofOthers = listLaterSql(chat.appId, sentAt).filter(({ chatId }) => chatId !== chat.id);
  const later = [...laterMessages, ...ofOthers];
  const undone = new Set(later.map(({ id }) => id));
  // The uncommitted work that the message has found stays, whichever chat it is from.
  const onVersion = listLaterSql(chat.appId, sentAt, version);
  const kept = onVersion.filter(({ id }) => !undone.has(id));
  return { version, undone: later, later, kept };
}

/** What the user is told before. */
export async function describeReturn(app: AppRecord, plan: ReturnPlan): Promise<DataReturn> {
  const { moment, staying, isMissing } = plan;
  const lost = moment && ((await AppDatabase.of(app)?.findChangesSince(moment)) ?? null);
  return { lost, staying, isMissing };
}

/** Rows may have come since he was told, and another chat may have made a table. */
export async function assertKnownLoss(
  app: AppRecord,
  plan: ReturnPlan,
  told: LostData | null | undefined,
): Promise<void> {
  if (isKnownLoss(await describeReturn(app, plan), told)) return;
  throw conflictError("The database was changed a moment ago. Please try again.");
}

/** What the user is told afterwards of what did not come back. */
export function describeStayingData({ staying, isMissing }: ReturnPlan): string[] {
  const notes = staying.map(
    ({ service, isProduction }) =>
      `The database${isProduction ? " of production" : ""} stays as it is: SQL on ${service} can't be taken back there.`,
  );
  if (isMissing)
    notes.push("The database stays as it is: no data of this version are kept any more.");
  return notes;
}

/** Nobody has noted what a command has changed beside the files. */
export async function describeLeftByCommands(app: AppRecord, answers: MessageRow[]) {
  const commands = listCommands(answers);
  if (commands.length === 0 || !(await hasDatabase(app))) return null;
  return `If a command has changed the database, that stays: ${showSome(commands)}`;
}

/** An order or a booking still counts, though the chat no longer tells of it. */
export function describeToldOutside(answers: MessageRow[]): string | null {
  const calls = listToldOutside(answers);
  if (calls.length === 0) return null;
  return `If a plugin or website has changed something, that stays: ${showSome(calls)}`;
}

/** Only SQL of the chat is taken back by the database itself. */
export async function describeLeftByMigrations(
  app: AppRecord,
  { moment, staying }: ReturnPlan,
  takenBack: string[],
): Promise<string | null> {
  const files = takenBack.filter(isMigration);
  if (files.length === 0 || moment || staying.length > 0 || !(await hasDatabase(app))) return null;
  return `If the app has run these migrations, the database stays as they have left it: ${showSome(files)}`;
}

function showSome(calls: string[]): string {
  const all = [...new Set(calls)];
  const others = all.length > 5 ? [`… (+${all.length - 5})`] : [];
  return [...all.slice(0, 5), ...others].join("; ");
}
