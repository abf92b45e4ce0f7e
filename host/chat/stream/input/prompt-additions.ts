import { posix } from "node:path";
import { and, eq, isNotNull, isNull, ne, or } from "drizzle-orm";
import { codeBlock } from "#bridge/shared/code-block.ts";
import type { SelectedComponent } from "#bridge/shared/chat-turns/request.ts";
import { formatLocalTime } from "#bridge/shared/local-time.ts";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import { type ElementMark, findMarkedLine } from "#bridge/shared/preview-page/element-mark.ts";
import { systemReminder } from "#bridge/shared/response-tags/attachment-tags.ts";
import { escapeVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { projectOfWork } from "#host/apps/default-chat-project.ts";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, plannerTasks } from "#host/core/database/index.ts";
import { planIdOf, readPlanFile } from "../../plans/plan-file.ts";

const logger = createLogger("chat_stream_handlers");

const maxPlannerTasks = 200;

/** For what the model reads with a prompt, while windows show only what the user wrote (`splitPrompt`). */
export const remind = (text: string) => `\n\n${systemReminder(text)}`;

export const spokenAnswerReminder = remind(
  "The user speaks with you, and what you write last is read aloud. End with one to three short sentences, without lists, tables, code or addresses.",
);

/** The prompt that "/implement-plan=<id>" stands for; undefined for any other prompt. */
export async function expandPlanCommand(
  prompt: string,
  appPath: string,
): Promise<string | undefined> {
  const planId = planIdOf(prompt);
  if (planId === undefined) return undefined;
  try {
    const plan = await readPlanFile(appPath, planId);
    if (!plan) throw new Error(`Plan not found: ${planId}`);
    return [
      "Please implement the following plan:",
      `## ${plan.meta.title || "Implementation Plan"}`,
      plan.content,
      "Start implementing this plan now. Follow its steps and create or change the files that it needs. " +
        `You may mark your progress in the plan file \`.velkrinStudio/plans/${planId}.md\`.`,
    ].join("\n\n");
  } catch (error) {
    logger.error("Failed to expand /implement-plan= prompt:", error);
    return undefined;
  }
}

export async function describeSelectedComponents(
  components: readonly SelectedComponent[],
  appPath: string,
): Promise<string> {
  if (components.length === 0) return "";
  let text = "Selected components:\n";
  for (const [index, component] of components.entries()) {
    const number = components.length > 1 ? `${index + 1}. ` : "";
    const found = await readSnippet(component, appPath);
    // The page has told the path, and could write anything in place of one.
    const file = found === null ? "" : ` (file: ${posix.normalize(component.relativePath)})`;
    text += `\n${number}Component: ${component.name}${file}\n${describeUse(component)}\n`;
    text += `Snippet:\n${fence(found?.snippet ?? "[component snippet not available]")}`;
    if (found?.line) text += `The component begins in this line of it:\n${fence(found.line)}`;
  }
  return text.trimEnd();
}

const fence = (code: string) => `${codeBlock("", code)}\n`;

/** The code of a list stands for all of its elements, and the user has clicked one. */
function describeUse({ text, number, count = 1 }: SelectedComponent): string {
  const place =
    count > 1
      ? `This code renders ${count} elements. The user picked number ${number}, and means only that one unless they say otherwise.\n`
      : "";
  return text
    ? `${place}It shows:\n${markOutsideText(escapeVelkrinTags(text), "the page")}\n`
    : place;
}

/**
 * One line before the component and three after it. Since it was picked, somebody may have written lines
 * above it; one that has changed itself is shown as it was. The line comes apart: models copy a mark that
 * stands in code.
 */
async function readSnippet(
  component: SelectedComponent,
  appPath: string,
): Promise<{ snippet: string; line?: string | undefined } | null> {
  const text = await findTextForPrompt(appPath, component.relativePath);
  if (text === null) return null;
  const { mark } = component;
  const isInPlace = !mark || isEditedInPlace(text, component, mark);
  const lineNumber = isInPlace ? component.lineNumber : findMarkedLine(text, mark);
  if (lineNumber === null) return mark ? { snippet: mark.code } : null;
  const lines = text.split(/\r?\n/);
  const snippet = lines.slice(Math.max(0, lineNumber - 2), lineNumber + 3).join("\n");
  return { snippet, line: lines[lineNumber - 1] };
}

/**
 * The visual editor leaves a component where it is, and changes its attributes or its text. So there are fewer
 * that begin as it did.
 */
function isEditedInPlace(text: string, component: SelectedComponent, mark: ElementMark): boolean {
  const areFewer = text.split(mark.code).length - 1 < mark.count;
  const lines = text.split("\n").slice(component.lineNumber - 1);
  const inPlace = lines.join("\n").slice(component.columnNumber);
  const tagOf = (code: string) => /^<[\w.:-]+/.exec(code)?.[0];
  return areFewer && tagOf(inPlace) === tagOf(mark.code);
}

/** A board keeps what is done for years, and a model is to be shown what is not. */
export const withDoneLast = <Card extends { status: string }>(cards: readonly Card[]): Card[] =>
  cards.toSorted((a, b) => Number(a.status === "done") - Number(b.status === "done"));

/** "My planner" is all of it to the user: its page shows the cards of every project. */
export function describeOtherCards(project: number | null): string {
  const { appId, status } = plannerTasks;
  const ofOthers = project === null ? isNotNull(appId) : or(isNull(appId), ne(appId, project));
  const open = and(ofOthers, ne(status, "done"));
  const { length } = db.select({ appId }).from(plannerTasks).where(open).all();
  return length === 0
    ? ""
    : `\n[Open cards of other projects, or of none, that the user sees in the Planner and you do not: ${length}. Say so when the question may be about all.]`;
}

export function describePlannerTasks(appId: number): string {
  const project = projectOfWork(appId);
  const cards = db
    .select()
    .from(plannerTasks)
    .where(project === null ? isNull(plannerTasks.appId) : eq(plannerTasks.appId, project))
    .orderBy(plannerTasks.status, plannerTasks.position)
    .all();
  const leftOut = cards.length - maxPlannerTasks;
  const lines = (leftOut > 0 ? withDoneLast(cards) : cards)
    .slice(0, maxPlannerTasks)
    .map(({ status, title, priority, dueAt, description }) =>
      [
        `- [${status}] ${title}`,
        `priority=${priority}`,
        `to_do_by=${dueAt ? formatLocalTime(dueAt) : "none"}`,
        ...(description ? [description] : []),
      ].join(" | "),
    );
  if (leftOut > 0) lines.push(`[${leftOut} more tasks are not listed here.]`);
  const instruction =
    "The user enabled access to this project's Planner for this turn. Use this context when it helps. " +
    "If you have the tools `create_planner_task` and `update_planner_task`, you can create and change its cards.";
  const tasks = lines.join("\n") || "No planner tasks exist for this project.";
  return `${instruction}\n\n${tasks}${describeOtherCards(project)}`;
}
