import { and, asc, eq, inArray } from "drizzle-orm";
import { escapeXmlAttribute } from "#bridge/shared/escaping.ts";
import { isRecord } from "#bridge/shared/json.ts";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import {
  agentEvents,
  agentTasks,
  db,
  type MessageRow,
  messages,
} from "#host/core/database/index.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { mayHaveRun } from "#host/cloud/sql/lost-answer.ts";
import { isMigration } from "#host/cloud/sql-place.ts";
import { findNewest, listTakenBack } from "../records/taken-back.ts";
import { pairCalls, readAnswerSteps } from "./answer-steps.ts";
import { parseExecuteSqlTags, parseFileChanges } from "../response-tags/parsers.ts";
import { cutOutcome } from "./answer-tags.ts";

/** A call that changes something. One without an output has not ended. */
export interface SubAgentCall {
  tool: string;
  input: unknown;
  outputPreview?: string;
  /** What a plugin or a site was told to do, or a command did beside the files, no undo takes back. */
  isLasting?: true;
}

export const subAgentCallEvent = "call";
/** Room for some fifty: whoever has sent half of many invitations must know to whom. */
const maxToldLength = 20_000;

const sendingOperations =
  /^(?:click|input|send_keys|select_dropdown_option|answer_dialog|execute_js|run_recipe)/;

const editingTools = ["write_file", "search_replace"];

const commandTool = "execute_command";
const isCommand = ({ tool }: Pick<SubAgentCall, "tool">) => tool === commandTool;

/**
 * Whether a call may do what no undo takes back. A command may change a database, and so may a migration
 * that the app finds. In a browser, looking at pages changes nothing.
 */
export const isLastingCall = (tool: string, input: unknown): boolean =>
  isCommand({ tool }) ||
  (editingTools.includes(tool) && isRecord(input) && isMigration(String(input.file_path))) ||
  (tool === "browser_automation" &&
    isRecord(input) &&
    typeof input.tool === "string" &&
    sendingOperations.test(input.tool));

/** Also those of a run that a stop, a failing model or a kill has ended. */
export const readCallsOfSubAgent = (taskId: string): SubAgentCall[] =>
  db
    .select({ payload: agentEvents.payload })
    .from(agentEvents)
    .where(and(eq(agentEvents.taskId, taskId), eq(agentEvents.eventType, subAgentCallEvent)))
    .orderBy(asc(agentEvents.id))
    .all()
    .map(({ payload }) => payload as SubAgentCall);

/** What the sub-agents of an answer have done whose reports it lacks. */
export function describeUnreportedCalls({
  requestId,
  content,
}: Pick<MessageRow, "requestId" | "content">): string[] {
  if (!requestId) return [];
  const unreported = db
    .select({ id: agentTasks.id })
    .from(agentTasks)
    .where(eq(agentTasks.requestId, requestId))
    .all()
    .filter(({ id }) => !content.includes(id))
    .map(({ id }) => ({ id, lines: listCalls(readCallsOfSubAgent(id)) }))
    .filter(({ lines }) => lines.length > 0);
  const room = shareRoom(unreported.map(({ lines }) => lengthOf(lines)));
  return unreported.map(
    ({ id, lines }) => `Already done by its sub-agent ${id}: ${tellNewest(lines, room)}`,
  );
}

/** The most that each text may take, so that all have room together. What short ones leave is for the others. */
function shareRoom(lengths: number[]): number {
  let left = maxToldLength;
  for (const [index, length] of lengths.toSorted((a, b) => a - b).entries()) {
    const share = left / (lengths.length - index);
    if (length > share) return share;
    left -= length;
  }
  return maxToldLength;
}

const lastingNote =
  /The user has taken back your last answer\. No undo reaches.*?(?=\n<\/system-reminder>)/gs;

/**
 * What plugins, sites, commands and SQL have done for the answers that the next prompt replaces, as after an
 * undo. A prompt that is sent again brings what `additions` tells.
 */
export function describeLastingCalls(
  chatId: number,
  { isRedo, additions }: { isRedo: boolean; additions: string },
): string {
  const isReplaced = and(eq(messages.id, findNewest(chatId)), eq(messages.role, "assistant"));
  const replaced = isRedo ? db.select().from(messages).where(isReplaced).all() : [];
  return describeCallsFor([...listTakenBack(chatId), ...replaced], additions);
}

/** The messages of which the next prompt tells something, of those that a fork of the chat leaves behind. */
export async function listLasting(chatId: number, leftBehind: MessageRow[]): Promise<MessageRow[]> {
  const all = [...leftBehind, ...listTakenBack(chatId)];
  // One that has replaced another has that one's changes, too.
  const records = await mapConcurrently(all, 16, async ({ requestId }) =>
    requestId ? readRecord(requestId) : null,
  );
  return all.filter(
    (message, index) => message.knownFiles || records[index]?.length || describeCallsFor([message]),
  );
}

function findLastingCalls(takenBack: MessageRow[]): SubAgentCall[] {
  const requestIds = takenBack.flatMap(({ requestId }) => requestId ?? []);
  const ofSubAgents = db
    .select({ id: agentTasks.id })
    .from(agentTasks)
    .where(inArray(agentTasks.requestId, requestIds))
    .all()
    .flatMap(({ id }) => readCallsOfSubAgent(id))
    .filter(({ isLasting }) => isLasting);
  const ofAnswers = takenBack.flatMap((answer) => [
    ...readLastingCalls(answer.content),
    ...listLastingSql(answer),
    ...listWrittenMigrations(answer),
  ]);
  return [...ofAnswers, ...ofSubAgents];
}

const sqlTool = "execute-sql";

/** A database that has gone back lacks it, and so does the list of what has run. */
const listLastingSql = ({ content, executedSql, sqlRun }: MessageRow): SubAgentCall[] =>
  parseExecuteSqlTags(content)
    .filter((_, index) => sqlRun && executedSql?.includes(index))
    .map((tag) => {
      const isLost = content.includes(escapeXmlAttribute(mayHaveRun(tag.content)));
      const outputPreview = isLost ? "may have run, so check" : "has run";
      return { tool: sqlTool, input: tag.content, outputPreview };
    });

/** Those that a model has written as a part of its answer. */
const listWrittenMigrations = ({ content, approvalState }: MessageRow): SubAgentCall[] => {
  const { writes, edits } = parseFileChanges(content);
  return [...writes, ...edits]
    .filter(({ path }) => approvalState === "approved" && isMigration(path))
    .map((input) => ({ tool: "write_file", input, outputPreview: "written" }));
};

/** The command lines that these answers have run. */
export const listCommands = (answers: MessageRow[]): string[] =>
  findLastingCalls(answers)
    .filter(isCommand)
    .map(({ input }) => {
      const { command, args } = input as { command: string; args?: string[] };
      return cutOutcome([command, ...(args ?? [])].join(" "));
    });

/** What plugins and sites were told for these answers. */
export const listToldOutside = (answers: MessageRow[]): string[] =>
  findLastingCalls(answers)
    .filter(({ tool }) => ![commandTool, sqlTool, ...editingTools].includes(tool))
    .map(({ tool, input }) => {
      const { element } = isRecord(input) ? input : {};
      const pressed = typeof element === "string" && element.replace(/^\[\d+\] /, "");
      return cutOutcome(pressed || `${tool} ${JSON.stringify(input)}`);
    });

function describeCallsFor(takenBack: MessageRow[], additions = ""): string {
  const calls = findLastingCalls(takenBack);
  // An undone prompt may itself have followed an undo.
  const notes = takenBack
    .flatMap(({ role, content }) => (role === "user" ? (content.match(lastingNote) ?? []) : []))
    .filter((note) => !additions.includes(note));
  if (calls.length > 0)
    notes.push(
      `The user has taken back your last answer. No undo reaches what plugins and sites had already been told for it, or what it has changed beside the project's files, as in a database. The data there may have gone back since. Files that had changed again, such as those below .data in which the app stores entries, may be as your answer left them. So look before you repeat anything, and where that does not tell, as whether a price is raised already, ask the user what the app shows: ${tellNewest(listCalls(calls))}`,
    );
  return notes.join("\n\n");
}

function readLastingCalls(answer: string): SubAgentCall[] {
  const steps = readAnswerSteps(answer);
  const resultOf = pairCalls(steps);
  let page: string[] = [];
  return steps.flatMap((step) => {
    if (step.type !== "call" || step.hasNotBegun) return [];
    const { tool, input } = step;
    const result = resultOf.get(step);
    if (input.tool === "read_page") page = result?.output.split("\n") ?? [];
    if (!isLastingCall(tool, input) || result?.failure === "skipped") return [];
    // A call names an element only by its number on the page that was read before.
    const { index } = isRecord(input.args) ? input.args : {};
    const element = page.find((line) => line.startsWith(`[${Number(index)}] `));
    return { tool, input: { ...input, element }, outputPreview: result?.output };
  });
}

const listCalls = (calls: SubAgentCall[]): string[] =>
  calls.map(({ tool, input, outputPreview = "cut off, perhaps halfway" }) =>
    cutOutcome(`${tool} ${JSON.stringify(input)}: ${outputPreview}`),
  );

const lengthOf = (lines: string[]) => lines.reduce((sum, line) => sum + line.length, 0);

function tellNewest(lines: string[], room = maxToldLength): string {
  let length = 0;
  const told = lines.toReversed().filter((line) => (length += line.length) <= room);
  const missing = lines.length - told.length;
  if (missing > 0) told.push(`(${missing} earlier calls are left out.)`);
  return markOutsideText(told.toReversed().join("\n"), "earlier calls");
}
