/*
 * Lets the chat model read, add and change the cards of a project's kanban board. Status, priority
 * and due date arrive as free text and pass through small parsers before a card is written.
 * Creating and updating then record the change for the answer's undo and remember the card's notes
 * as this turn has last seen them. An update consults that memory first, so that it neither
 * overwrites notes unknown to the model nor drops most of them. The checks throw before the write,
 * which leaves the board as it was.
 */
import { z } from "zod";
import { plannerTaskPrioritySchema, plannerTaskStatusSchema } from "#bridge/contracts/planner.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";
import { formatLocalTime } from "#bridge/shared/local-time.ts";
import { defineTool, type ToolCall, ToolFailure } from "#host/agent/tool-set/tool.ts";
import { projectOfWork } from "#host/apps/default-chat-project.ts";
import { describeOtherCards, withDoneLast } from "#host/chat/stream/input/prompt-additions.ts";
import type { PlannerTaskRow } from "#host/core/database/index.ts";
import {
  createCard,
  dueDateOf,
  findCard,
  listCards,
  nextCardPosition,
  updateCard,
} from "../planner/cards.ts";
import { noteChange } from "../turn-changes.ts";

/**
 * The refusal below and the schema texts of the tools spell this number out, so they have to
 * change with it.
 */
const maxTitleLength = 180;
const titleRefusal = "Planner card title must be 1–180 characters.";

const optionalText = (description: string) => z.string().describe(description).optional();
/**
 * "In progress", "in_progress" and "IN-PROGRESS" all become "inprogress", which is what gets
 * compared.
 */
const lettersOf = (text: string) => text.toLowerCase().replaceAll(/[^a-z]/g, "");
/** Models also write what the user reads on the board, "In progress". A value that it lacks counts as absent. */
const findValue = <Value extends string>(values: readonly Value[], text = "") =>
  values.find((value) => lettersOf(value) === lettersOf(text));
/**
 * Absent and unknown texts both give undefined, and the caller decides what that means: the list
 * drops its filter, an update keeps the present status.
 */
const statusOf = (text?: string) => findValue(plannerTaskStatusSchema.options, text);
const priorityOf = (text?: string) => findValue(plannerTaskPrioritySchema.options, text);

/**
 * `Date` would take 05.06.2026 for a day in May, and the 30th of February for one in March. Small models
 * write what the user has said, "at ten", with the sign of Greenwich.
 */
function dateOf(text: string): Date | null {
  // No text means no due date. Creating relies on it as its default, and an update clears a date
  // with it.
  if (!text) return null;
  // "2026-10-28T10:00Z" becomes "2026-10-28T10:00", so that ten stays ten on the user's clock.
  // Other offsets, such as +02:00, are left in the text.
  const date = dueDateOf(text.replace(/(?:Z|[+-]00:00)$/i, ""));
  // The day is checked in the text, because a date that has rolled over into the next month is
  // still a valid `Date`. A bad time after a good day is left to the NaN test.
  const hasDay = z.iso.date().safeParse(text.slice(0, 10)).success;
  if (!hasDay || Number.isNaN(date.getTime())) throw new ToolFailure(`Invalid dueAt date: ${text}`);
  return date;
}

const listPlannerTasksTool = defineTool({
  name: "list_planner_tasks",
  effect: "reads",
  offeredTo: ["main"],
  isUsable: ({ usesPlanner }) => usesPlanner,
  summary: "List the current project's Planner (kanban) cards.",
  description:
    "List the current project's Planner cards (kanban tasks) with their id, status, priority, due date, and description. Call this to see what's already on the board before creating or updating cards.",
  input: z.object({
    status: optionalText("Optional filter: backlog, todo, in_progress, or done."),
  }),
  failure: () => "Error listing planner tasks",
  run(input, call) {
    // An unknown status gives the whole board instead of a failure.
    const status = statusOf(input.status);
    const project = projectOfWork(call.appId);
    const all = listCards(project);
    const others = describeOtherCards(project);
    // Tested before the filter, so that an empty board and a status without cards get different
    // answers.
    if (all.length === 0) return `No planner cards exist for this project yet.${others}`;
    const cards = all.filter((card) => !status || card.status === status);
    // Reached only with a status: without one, `cards` equals `all`, which is not empty here.
    if (cards.length === 0) return `No planner card has the status ${status}.${others}`;
    const describeRest = (shown: number) =>
      `[${cards.length - shown} more cards. List those of one status.]`;
    // The text on other cards is appended at the end, so its length comes off first: of 8000
    // characters with 500 for the others, 7500 are left for the list.
    const room = call.maxLength - others.length;
    const list = fitLines(withDoneLast(cards).map(describeCard), room, describeRest);
    // A card that found no room must not count as seen, or an update could replace notes that the
    // model was never shown.
    for (const card of cards) if (list.includes(describeCard(card))) noteSeen(card, call);
    return list + others;
  },
});

const createPlannerTaskTool = defineTool({
  name: "create_planner_task",
  effect: "acts",
  offeredTo: ["main"],
  isUsable: ({ usesPlanner }) => usesPlanner,
  summary: "Create a new card on the project's Planner (kanban board).",
  description:
    "Create a new card on the current project's Planner (kanban board). Provide a title and optionally a description, status (backlog/todo/in_progress/done), priority (low/medium/high), and a due date (ISO 8601 string).",
  input: z.object({
    title: z.string().trim().describe("Short card title (1–180 characters)."),
    description: optionalText("Optional longer details for the card."),
    status: optionalText("backlog | todo | in_progress | done (default: todo)."),
    priority: optionalText("low | medium | high (default: medium)."),
    dueAt: optionalText(
      "Optional due date as an ISO 8601 string in the user's local time, e.g. 2026-10-28T09:00.",
    ),
  }),
  failure: () => "Error creating planner task",
  run({ title, description, status, priority, dueAt = "" }, call) {
    // The schema has trimmed the title already, so one of mere blanks arrives empty and is
    // refused.
    if (!title || title.length > maxTitleLength) throw new ToolFailure(titleRefusal);
    // The due date is parsed while the arguments are built, so a bad one throws before a card
    // exists.
    const card = createCard({
      appId: call.appId,
      title,
      description: description?.trim(),
      status: statusOf(status),
      priority: priorityOf(priority),
      dueAt: dateOf(dueAt),
    });
    // Null as the former state marks a creation: an undo then removes the card instead of
    // restoring fields.
    noteChange(call, "card", null, card);
    // Without this, a later update of the description in the same turn would be judged by
    // `updatedAt`, which for a new card can lie after the turn's start.
    noteSeen(card, call);
    return confirm("Created", card);
  },
});

const updatePlannerTaskTool = defineTool({
  name: "update_planner_task",
  effect: "acts",
  offeredTo: ["main"],
  isUsable: ({ usesPlanner }) => usesPlanner,
  summary: "Update an existing Planner card's status, priority, title, description, or due date.",
  description:
    "Update an existing Planner card by its id (from list_planner_tasks): change its status, priority, title, description, or due date.",
  input: z.object({
    taskId: z.number().describe("The planner card id to update."),
    status: optionalText("backlog | todo | in_progress | done."),
    priority: optionalText("low | medium | high."),
    title: optionalText("New title (1–180 characters)."),
    description: optionalText("New description."),
    dueAt: optionalText("New due date as ISO 8601 in local time, or an empty string to clear it."),
  }),
  failure: () => "Error updating planner task",
  run({ taskId, title, description, priority, dueAt, ...input }, call) {
    const appId = projectOfWork(call.appId);
    const card = findCard(taskId);
    // An unknown id gives undefined here, so it gets the same answer as a card of another project.
    if (card?.appId !== appId) throw new ToolFailure(`Planner card #${taskId} not found.`);
    // An omitted description skips this check and passes the next one as an empty text.
    if (description !== undefined) assertKnowsNotes(card, call);
    assertKeepsNotes(card, description?.trim());
    const status = statusOf(input.status) ?? card.status;
    // `dueAt` is passed only if the model gave it, since null clears the date. The position
    // changes only with the status, so repeating the present status does not move the card.
    const updated = updateCard(taskId, {
      title: title?.trim() || undefined,
      description: description?.trim(),
      priority: priorityOf(priority),
      ...(dueAt !== undefined && { dueAt: dateOf(dueAt) }),
      ...(status !== card.status && { status, position: nextCardPosition(appId, status) }),
    });
    noteChange(call, "card", card, updated);
    noteSeen(updated, call);
    return confirm("Updated", updated);
  },
});

/** By turn, and card: its notes as the model has seen them last. */
const seenNotes = new WeakMap<object, Map<number, string>>();

/**
 * The `knownFiles` object serves as the turn's identity, so the calls of a turn have to share it.
 * Being a weak key, it lets the notes go when the turn's object does.
 */
function noteSeen({ id, description }: PlannerTaskRow, { knownFiles: turn }: ToolCall): void {
  const notes = seenNotes.get(turn) ?? new Map<number, string>();
  seenNotes.set(turn, notes.set(id, description));
}

/** While a model works on a card, its user may write into it what he finds on the spot. */
function assertKnowsNotes(card: PlannerTaskRow, call: ToolCall): void {
  // Undefined means that no tool has noted the card in this turn, while an empty string means that
  // its notes were seen empty. With a start at 10:00, an unnoted card changed at 10:02 is refused.
  const seen = seenNotes.get(call.knownFiles)?.get(card.id);
  // The prompt has shown each card as it was when the turn began.
  const isKnown =
    seen === undefined ? card.updatedAt.getTime() <= call.startedAt : seen === card.description;
  if (isKnown) return;
  // The failure below carries the present notes, so they count as seen, and a second attempt
  // passes unless they change again.
  noteSeen(card, call);
  throw new ToolFailure(
    `Nothing was changed: somebody else has changed this description meanwhile. Pass all that is to stay.\n${card.description}`,
  );
}

const words = new Intl.Segmenter(undefined, { granularity: "word" });
const wordsOf = (text: string) =>
  Array.from(words.segment(text.toLowerCase())).flatMap((one) =>
    one.isWordLike ? one.segment : [],
  );

/**
 * Small models write only what is new, as if it came to the notes of the user. These are short, such as a name with
 * a phone number, so what counts is how many of their words stay.
 */
function assertKeepsNotes({ description: notes }: PlannerTaskRow, text = ""): void {
  const [old, written] = [wordsOf(notes), wordsOf(text)];
  const kept = old.filter((word) => written.includes(word)).length;
  // True for a mere shortening, and for an empty text, since `every` holds on an empty list. That
  // is how notes can be cleared.
  const isRest = written.every((word) => old.includes(word));
  // Exactly half is not enough: of four old words, two kept are refused and three pass. Notes of
  // one or two words may be replaced freely.
  if (isRest || old.length < 3 || kept > old.length / 2) return;
  throw new ToolFailure(
    `Nothing was changed: the new description would take the place of this one. Pass all that is to stay. If the user wants it gone, pass an empty description first.\n${notes}`,
  );
}

/**
 * The list tool searches its output for this very text to learn which cards were shown, so equal
 * rows have to give equal lines.
 */
function describeCard({ id, status, title, priority, dueAt, description }: PlannerTaskRow): string {
  const due = dueAt ? formatLocalTime(dueAt) : "none";
  return `#${id} [${status}] ${title} | priority=${priority} | due=${due}${description && ` | ${description}`}`;
}

/**
 * Worded from the stored row, not the input, so the model sees which status took effect if its own
 * was not understood.
 */
function confirm(verb: string, { id, title, status, dueAt }: PlannerTaskRow): string {
  const due = dueAt ? ` due ${formatLocalTime(dueAt)}` : "";
  return `${verb} planner card #${id} "${title}" [${status}]${due}.`;
}

export const plannerTools = [listPlannerTasksTool, createPlannerTaskTool, updatePlannerTaskTool];
