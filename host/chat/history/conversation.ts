import type { ModelMessage, UserModelMessage } from "ai";
import { nameAttachments } from "#bridge/shared/response-tags/attachment-tags.ts";
import type { MessageRow } from "#host/core/database/index.ts";
import { ENGINE_NAME } from "#host/models/gateway/access.ts";
import { type HistoryReader, nameRevisionBefore, viewEarlierAnswer } from "./earlier-answer.ts";
import { waitsForDecision } from "../proposals/waiting-sql.ts";
import { readCompactionSummary } from "../compaction/messages.ts";
import { todayIs } from "./text.ts";
import { omitStalePageSnapshots } from "./page-snapshots.ts";
import { repairToolCallPairs } from "./stored-messages.ts";

export type HistoryRow = Pick<
  MessageRow,
  | "id"
  | "role"
  | "content"
  | "createdAt"
  | "model"
  | "requestId"
  | "approvalState"
  | "sourceCommitHash"
  | "commitHash"
  | "isCompactionSummary"
>;

interface ConversationOptions {
  reader: HistoryReader;
  maxEarlierTurns: number;
  /** Turns a stored prompt into what was sent in its own turn. */
  presentPrompt(text: string, id: number): Promise<UserModelMessage>;
  /** The turn's own message, in place of its stored text. */
  own: { id: number; message: UserModelMessage };
}

interface StoredTurn {
  prompt: HistoryRow;
  answers: HistoryRow[];
}

/**
 * The history is cut and shortened only after every third turn. In between, each request begins with
 * all that the one before it sent, which providers then serve from their cache.
 */
const turnsBetweenCuts = 3;
const maxFirstPromptLength = 4000;

/** Which of a chat's turns are sent, and which of these may lose their long tool results. */
function selectTurns(rows: readonly HistoryRow[], maxEarlierTurns: number) {
  const turns = splitTurns(rows.filter(({ isCompactionSummary }) => !isCompactionSummary));
  const earlier = turns.length - 1;
  const lastCut = earlier - (earlier % turnsBetweenCuts);
  const start = Math.max(0, lastCut - maxEarlierTurns);
  // The last answer before the cut keeps what it has just read.
  return {
    turns: turns.slice(start),
    firstLeftOut: start > 0 ? turns[0] : undefined,
    firstWhole: lastCut - 1 - start,
  };
}

/** The prompts that are still sent. */
export function sentPromptIds(rows: readonly HistoryRow[], maxEarlierTurns: number): number[] {
  return selectTurns(rows, maxEarlierTurns).turns.map(({ prompt }) => prompt.id);
}

/** The messages of a chat as the model reads them. `rows` begin with the summary, if there is one. */
export async function buildConversation(
  rows: readonly HistoryRow[],
  { reader, maxEarlierTurns, presentPrompt, own }: ConversationOptions,
): Promise<ModelMessage[]> {
  const summary = rows.find(({ isCompactionSummary }) => isCompactionSummary);
  const { turns, firstLeftOut, firstWhole } = selectTurns(
    omitStalePageSnapshots(rows),
    maxEarlierTurns,
  );

  const prompts = await Promise.all(
    turns.map(async ({ prompt: { id, content } }) =>
      id === own.id ? own.message : presentPrompt(nameThePlan(content), id),
    ),
  );
  const verdictOf = (answer: HistoryRow) => {
    const later = rows.slice(rows.findIndex(({ id }) => id === answer.id) + 1);
    return answer.approvalState ?? (waitsForDecision(answer, later) ? "waiting" : "undecided");
  };
  const readAnswers = (answers: HistoryRow[], isShortened: boolean) =>
    answers.map((answer) =>
      viewEarlierAnswer({ ...answer, verdict: verdictOf(answer) }, reader, { isShortened }),
    );
  const read = turns.map(({ answers }) => readAnswers(answers, false));
  const shortened = turns
    .slice(0, Math.max(0, firstWhole))
    .map(({ answers }) => readAnswers(answers, true));
  const saved = lengthOf(read.slice(0, shortened.length)) - lengthOf(shortened);
  // Whatever follows a change is sent anew, and costs ten times as much as what is repeated.
  if (firstLeftOut || saved > lengthOf(shortened)) read.splice(0, shortened.length, ...shortened);

  let before = describeBeginning(summary, firstLeftOut, reader);
  // The answer before the first prompt is in the summary.
  let outcomes = summary && !firstLeftOut ? nameRevisionBefore(summary, reader) : [];
  const messages = turns.flatMap(({ prompt, answers }, index): ModelMessage[] => {
    // Each message keeps its own date, so that the newest one is the only new text of a request.
    const reminder = [todayIs(prompt.createdAt), ...outcomes].join("\n");
    const prompted = surround(
      prompts[index]!,
      before,
      `<system-reminder>\n${reminder}\n</system-reminder>`,
    );
    before = "";
    const views = read[index]!;
    outcomes = views.flatMap((view) => view.outcomes);
    return [
      withCommits(prompted, prompt),
      ...views.flatMap((view, at) => view.messages.map((one) => withCommits(one, answers[at]!))),
    ];
  });
  return repairToolCallPairs(messages);
}

const lengthOf = (views: ReturnType<typeof viewEarlierAnswer>[][]) => JSON.stringify(views).length;

function splitTurns(rows: readonly HistoryRow[]): StoredTurn[] {
  const turns: StoredTurn[] = [];
  for (const row of rows) {
    if (row.role === "user") turns.push({ prompt: row, answers: [] });
    else turns.at(-1)?.answers.push(row);
  }
  return turns;
}

/** The whole plan was sent only in its own turn. */
const nameThePlan = (prompt: string) =>
  prompt.replace(
    /^\/implement-plan=(\S+)$/,
    "Please implement the plan in `.velkrinStudio/plans/$1.md`.",
  );

/** What stands in for the messages that are not sent. */
function describeBeginning(
  summary: HistoryRow | undefined,
  firstTurn: StoredTurn | undefined,
  { hasTool }: HistoryReader,
): string {
  if (!summary && !firstTurn) return "";
  const beginning = summary
    ? `Summary of this conversation so far:\n\n${readCompactionSummary(summary.content)}`
    : `This conversation began with the request:\n\n${nameAttachments(
        firstTurn?.prompt.content ?? "",
      )
        .slice(0, maxFirstPromptLength)
        .toWellFormed()}`;
  const leftOut = firstTurn ? "The messages after that are left out up to here." : "";
  const help = hasTool("read_chat")
    ? "`read_chat` shows the earlier messages themselves."
    : leftOut && "Ask the user if you need to know what they said.";
  const note = [leftOut, help].filter(Boolean).join(" ");
  return `<earlier-conversation>\n${[beginning, note].filter(Boolean).join("\n\n")}\n</earlier-conversation>`;
}

/** Adds text around the text of a message, which may also hold images. */
export function surround(
  message: UserModelMessage,
  before: string,
  after: string,
): UserModelMessage {
  const around = (text: string) => [before, text, after].filter(Boolean).join("\n\n");
  if (typeof message.content === "string") return { ...message, content: around(message.content) };
  const at = message.content.findIndex(({ type }) => type === "text");
  const content = message.content.map((part, index) =>
    index === at && part.type === "text" ? { ...part, text: around(part.text) } : part,
  );
  return { ...message, content };
}

const withCommits = <M extends ModelMessage>(
  message: M,
  { sourceCommitHash, commitHash }: HistoryRow,
): M => ({ ...message, providerOptions: { [ENGINE_NAME]: { sourceCommitHash, commitHash } } });
