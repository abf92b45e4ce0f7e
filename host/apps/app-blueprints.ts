import { and, eq, isNotNull } from "drizzle-orm";
import {
  type AppBlueprint,
  appBlueprintEvents,
  approvalOpening,
} from "#bridge/contracts/app-blueprint.ts";
import { broadcastToWindows, type EventTarget, safeSend } from "#bridge/host/broadcast.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { readHostDraft, writeHostDraft } from "#host/core/host-drafts.ts";
import { createLogger } from "#host/base/logging.ts";
import { updateApp } from "./app-records.ts";
import { readRecord } from "./changes/record.ts";

const log = createLogger("app_blueprint_handlers");

/** Once approved, a blueprint stays as it is. */
interface ReviewedBlueprint extends AppBlueprint {
  approved: boolean;
}

const field = "blueprints";

/** What the model has wanted to build in a chat, the newest last. */
const readBlueprints = (chatId: number) =>
  (readHostDraft(chatId, field) ?? []) as ReviewedBlueprint[];

export function presentBlueprint(chatId: number, blueprint: AppBlueprint): void {
  const blueprints = [...readBlueprints(chatId), { ...blueprint, approved: false }];
  writeHostDraft(chatId, field, blueprints);
}

function storeBlueprint(chatId: number, changed: ReviewedBlueprint): void {
  const blueprints = readBlueprints(chatId).map((one) =>
    one.requestId === changed.requestId ? changed : one,
  );
  writeHostDraft(chatId, field, blueprints);
}

export function approveBlueprint(chatId: number, blueprint: ReviewedBlueprint): void {
  storeBlueprint(chatId, { ...blueprint, approved: true });
}

/** The newest one whose answer is in the chat: an undo takes that out, and a redo brings it back. */
export function findBlueprint(chatId: number): ReviewedBlueprint | undefined {
  const answers = db
    .select({ requestId: messages.requestId })
    .from(messages)
    .where(eq(messages.chatId, chatId))
    .all();
  const present = new Set(answers.map(({ requestId }) => requestId));
  return readBlueprints(chatId).findLast(({ requestId }) => present.has(requestId));
}

/** For a chat that begins with messages of another one. What is approved only there can be changed. */
export function copyBlueprints(fromChatId: number, chatId: number): void {
  const copied = db
    .select({ requestId: messages.requestId, content: messages.content })
    .from(messages)
    .where(eq(messages.chatId, chatId))
    .orderBy(messages.id)
    .all();
  const blueprints = readBlueprints(fromChatId).flatMap((blueprint) => {
    const answer = copied.findIndex(({ requestId }) => requestId === blueprint.requestId);
    if (answer < 0) return [];
    const later = copied.slice(answer + 1);
    return { ...blueprint, approved: later.some((one) => one.content.startsWith(approvalOpening)) };
  });
  if (blueprints.length > 0) writeHostDraft(chatId, field, blueprints);
}

/** To be called when turns with these prompts begin, are undone or come back: one may hold the approval. */
export async function followApproval(
  { appId, chatId }: { appId: number; chatId: number },
  type: "CARRIED_OUT" | "UNDONE",
  prompts: readonly string[],
): Promise<void> {
  if (!prompts.some((prompt) => prompt.startsWith(approvalOpening))) return;
  // The model may present another one, and its template replaces no work.
  updateApp(appId, { needsAppBlueprint: type === "UNDONE" && !(await isBuilt(appId)) });
  const blueprint = findBlueprint(chatId);
  if (!blueprint) return;
  blueprint.approved = type === "CARRIED_OUT";
  storeBlueprint(chatId, blueprint);
  const { approved, ...data } = blueprint;
  if (approved) broadcastToWindows(appBlueprintEvents.approved.channel, { chatId });
  else broadcastToWindows(appBlueprintEvents.update.channel, { chatId, data });
}

/** Whether an answer in one of the app's chats has changed its files. */
async function isBuilt(appId: number): Promise<boolean> {
  const answers = db
    .selectDistinct({ requestId: messages.requestId })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(eq(chats.appId, appId), isNotNull(messages.requestId)))
    .all();
  for (const { requestId } of answers)
    if ((await readRecord(requestId!))?.length !== 0) return true;
  return false;
}

interface Change {
  /** The window that asks for the change, and shows it already. */
  sender: EventTarget;
  chatId: number;
  /** Such as "edit". */
  operation: string;
}

/**
 * Changes the blueprint of a chat, if there is one, and shows it in the other windows. Refuses once
 * it is approved. Returns whether there is one.
 */
export function changeBlueprint(
  { sender, chatId, operation }: Change,
  change: (blueprint: ReviewedBlueprint) => void,
): boolean {
  const blueprint = findBlueprint(chatId);
  if (blueprint?.approved)
    throw preconditionError(`Cannot ${operation} approved app blueprint for chat ${chatId}`);
  if (!blueprint) {
    log.warn(`No app blueprint found for chat ${chatId}`);
    return false;
  }
  change(blueprint);
  storeBlueprint(chatId, blueprint);
  const { approved: _, ...data } = blueprint;
  for (const endpoint of windowRegistry.liveEndpoints())
    if (endpoint !== sender)
      safeSend(endpoint, appBlueprintEvents.update.channel, { chatId, data });
  return true;
}
