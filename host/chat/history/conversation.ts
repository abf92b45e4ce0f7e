import type { ModelMessage, UserModelMessage } from "ai";
import { systemReminder } from "#bridge/shared/response-tags/attachment-tags.ts";
import type { MessageRow } from "#host/core/database/index.ts";
import { ENGINE_NAME } from "#host/models/gateway/access.ts";
import { type CallStep, readAnswerSteps } from "./answer-steps.ts";
import { readAnswerTags } from "./answer-tags.ts";
import {
  hasCutSubAgent,
  type HistoryReader,
  nameRevisionBefore,
  type StoredAnswer,
  viewEarlierAnswer,
} from "./earlier-answer.ts";
import { findOutdatedTexts, findShownFiles } from "./outdated-texts.ts";
import { waitsForDecision } from "../proposals/waiting-sql.ts";
import { readCompactionSummary } from "../compaction/messages.ts";
import { todayIs } from "./text.ts";
import { omitStalePageSnapshots } from "./page-snapshots.ts";
import { describePrompt, nameThePlan } from "./transcript.ts";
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
  | "knownFiles"
>;

interface ConversationOptions {
  reader: HistoryReader;
  maxEarlierTurns: number;
  /** Tells what the sub-agents of an answer did whose reports it lacks. */
  describeUnreportedCalls(answer: HistoryRow): string[];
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
const maxLaterPrompts = 20;
const maxLaterPromptLength = 300;
const maxReplyLength = 1000;

/** Which of a chat's turns are sent, and which of these may lose their long tool results. */
function selectTurns(rows: readonly HistoryRow[], maxEarlierTurns: number) {
  const turns = splitTurns(rows.filter(({ isCompactionSummary }) => !isCompactionSummary));
  const earlier = turns.length - 1;
  const lastCut = earlier - (earlier % turnsBetweenCuts);
  const start = Math.max(0, lastCut - maxEarlierTurns);
  // The last answer before the cut keeps what it has just read.
  return {
    turns: turns.slice(start),
    leftOut: turns.slice(0, start),
    firstWhole: lastCut - 1 - start,
  };
}

/** The prompts that are still sent. */
export function sentPromptIds(rows: readonly HistoryRow[], maxEarlierTurns: number): number[] {
  return selectTurns(rows, maxEarlierTurns).turns.map(({ prompt }) => prompt.id);
}

/** The keys of the files whose texts are still sent. */
export function sentFileKeys(rows: readonly HistoryRow[], maxEarlierTurns: number): string[] {
  const answers = selectTurns(rows, maxEarlierTurns).turns.flatMap((turn) => turn.answers);
  return [...findShownFiles(answers.map(({ content }) => readAnswerSteps(content)))];
}

/** The messages of a chat as the model reads them. `rows` begin with the summary, if there is one. */
export async function buildConversation(
  rows: readonly HistoryRow[],
  { reader, maxEarlierTurns, describeUnreportedCalls, presentPrompt, own }: ConversationOptions,
): Promise<ModelMessage[]> {
  const summary = rows.find(({ isCompactionSummary }) => isCompactionSummary);
  const { turns, leftOut, firstWhole } = selectTurns(omitStalePageSnapshots(rows), maxEarlierTurns);

  const prompts = await Promise.all(
    turns.map(async ({ prompt: { id, content } }) =>
      id === own.id ? own.message : presentPrompt(nameThePlan(content), id),
    ),
  );
  const verdictOf = (answer: HistoryRow) => {
    const later = rows.slice(rows.findIndex(({ id }) => id === answer.id) + 1);
    return answer.approvalState ?? (waitsForDecision(answer, later) ? "waiting" : "undecided");
  };
  const answers = turns.map((turn) =>
    turn.answers.map((answer): StoredAnswer => {
      const steps = readAnswerSteps(answer.content);
      const unreportedCalls = hasCutSubAgent(steps) ? describeUnreportedCalls(answer) : [];
      return { ...answer, steps, verdict: verdictOf(answer), unreportedCalls };
    }),
  );
  const findOutdated = (all: StoredAnswer[][]) =>
    findOutdatedTexts(
      all.flat().map(({ steps }) => steps),
      reader,
    );
  const viewAll = (all: StoredAnswer[][], how: Parameters<typeof viewEarlierAnswer>[2]) =>
    all.map((ofTurn) => ofTurn.map((answer) => viewEarlierAnswer(answer, reader, how)));

  // Without the tools that write, a model would take the text that it once read for the present one.
  const outdated = reader.hasTool("write_file") ? new Set<CallStep>() : findOutdated(answers);
  const read = viewAll(answers, { outdated, isShortened: false });
  const shortened = viewAll(answers.slice(0, Math.max(0, firstWhole)), {
    outdated: findOutdated(answers.slice(0, Math.max(0, firstWhole + 1))),
    isShortened: true,
  });
  const saved = lengthOf(read.slice(0, shortened.length)) - lengthOf(shortened);
  // Whatever follows a change is sent anew, and costs ten times as much as what is repeated.
  if (leftOut.length > 0 || saved > lengthOf(shortened))
    read.splice(0, shortened.length, ...shortened);

  let before = describeBeginning(summary, leftOut, reader);
  // The answer before the first prompt is in the summary.
  let outcomes = summary && leftOut.length === 0 ? nameRevisionBefore(summary, reader) : [];
  const messages = turns.flatMap(({ prompt, answers: stored }, index): ModelMessage[] => {
    // Each message keeps its own date, so that the newest one is the only new text of a request.
    const news = prompt.knownFiles?.note ?? [];
    const reminders = [todayIs(prompt.createdAt), ...outcomes].concat(news);
    const prompted = surround(prompts[index]!, before, systemReminder(reminders.join("\n")));
    before = "";
    const views = read[index]!;
    outcomes = views.flatMap((view) => view.outcomes);
    return [
      withCommits(prompted, prompt),
      ...views.flatMap((view, at) => view.messages.map((one) => withCommits(one, stored[at]!))),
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

/**
 * What stands in for the messages that are not sent: what the user has asked for, and to what he has
 * replied with the first prompt that is.
 */
function describeBeginning(
  summary: HistoryRow | undefined,
  leftOut: readonly StoredTurn[],
  { hasTool }: HistoryReader,
): string {
  if (!summary && leftOut.length === 0) return "";
  const prompts = leftOut.map(({ prompt }) => describePrompt(prompt.content));
  const beginning = summary
    ? `Summary of this conversation so far:\n\n${readCompactionSummary(summary.content)}`
    : `This conversation began with the request:\n\n${cut(prompts.shift() ?? "", maxFirstPromptLength)}`;
  const later = prompts
    .slice(-maxLaterPrompts)
    .map((prompt) => `- ${cut(prompt.replaceAll(/\s+/g, " ").trim(), maxLaterPromptLength)}`);
  const untold = prompts.length - later.length;
  const between = untold > 0 ? ` ${untold} messages that are left out here, and then` : "";
  const reply = readProse(leftOut.at(-1)).slice(-maxReplyLength).toWellFormed();
  const help = hasTool("read_chat")
    ? "`read_chat` shows the earlier messages themselves."
    : leftOut.length > 0 && "Ask the user if you need to know more of what was said.";
  const parts = [
    beginning,
    later.length > 0 && `Then the user wrote${between}:\n${later.join("\n")}`,
    reply && `Your last answer to that ended with:\n\n${reply}`,
    help,
  ];
  return `<earlier-conversation>\n${parts.filter(Boolean).join("\n\n")}\n</earlier-conversation>`;
}

const cut = (text: string, length: number) =>
  text.length > length ? `${text.slice(0, length).toWellFormed()}…` : text;

/** What the answers of a turn say, without their changes. */
const readProse = (turn: StoredTurn | undefined) =>
  (turn?.answers ?? [])
    .flatMap(({ content }) => readAnswerSteps(content))
    .filter(({ type }) => type === "text")
    .map(
      (step) =>
        readAnswerTags("text" in step ? step.text : "", "approved", { writesTags: false }).text,
    )
    .join("\n\n")
    .trim();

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
