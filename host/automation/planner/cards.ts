// Every writer of cards goes through here, so that missions and all windows follow each change.
import { and, asc, eq, gte, max, sql } from "drizzle-orm";
import type { PlannerTaskStatus } from "#bridge/contracts/planner.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { projectOfWork } from "#host/apps/default-chat-project.ts";
import { db, type PlannerTaskRow, plannerTasks as cards } from "#host/core/database/index.ts";
import { belongsTo, requireProject } from "../projects.ts";
import { syncMilestoneFromPlannerTask } from "./mirror-milestone.ts";

export type NewCard = Omit<typeof cards.$inferInsert, "id">;

/** In the user's time zone, unless the text names another. What is due on a day has all of it. */
export const dueDateOf = (text: string) =>
  new Date(/^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T23:59` : text);

const notFound = () => new VelkrinStudioError("Planner task not found", ErrorKind.NotFound);
const announce = () => publishInvalidations([{ family: "planner" }]);

/** A slug names a mission within its project. In another one it leads to nothing, or to a namesake. */
const noMission = { missionSlug: null, missionMilestoneId: null };

const inColumn = (appId: number | null, status: PlannerTaskStatus) =>
  and(belongsTo(cards.appId, appId), eq(cards.status, status));

/** With null, the cards without a project; with undefined, all. */
export function listCards(appId?: number | null): PlannerTaskRow[] {
  return db
    .select()
    .from(cards)
    .where(appId === undefined ? undefined : belongsTo(cards.appId, appId))
    .orderBy(asc(cards.status), asc(cards.position), asc(cards.createdAt), asc(cards.id))
    .all();
}

export function findCard(cardId: number): PlannerTaskRow | undefined {
  return db.select().from(cards).where(eq(cards.id, cardId)).get();
}

/** The position at the end of a column. */
export function nextCardPosition(appId: number | null, status: PlannerTaskStatus): number {
  const row = db
    .select({ last: max(cards.position) })
    .from(cards)
    .where(inColumn(appId, status))
    .get();
  return (row?.last ?? -1) + 1;
}

export function createCard(fields: Omit<NewCard, "position">): PlannerTaskRow {
  const { status = "todo" } = fields;
  const appId = fields.appId == null ? null : projectOfWork(requireProject(fields.appId).id);
  const position = nextCardPosition(appId, status);
  return propagate(
    db
      .insert(cards)
      .values({ ...fields, appId, position })
      .returning()
      .get(),
  );
}

/** What is undefined stays as it is. */
export function updateCard(cardId: number, changes: Partial<NewCard>): PlannerTaskRow {
  if (changes.appId != null) requireProject(changes.appId);
  return propagate(writeCard(cardId, changes));
}

/** The cards from that position on make room; the column that the card leaves keeps a gap. */
export function moveCard(
  cardId: number,
  status: PlannerTaskStatus,
  position: number,
): PlannerTaskRow {
  const card = findCard(cardId);
  if (!card) throw notFound();
  const moved = db.transaction(() => {
    db.update(cards)
      .set({ position: sql`${cards.position} + 1` })
      .where(and(inColumn(card.appId, status), gte(cards.position, position)))
      .run();
    return writeCard(cardId, { status, position });
  });
  return propagate(moved);
}

/** The milestone of a mission's card keeps its last state. */
export function deleteCard(cardId: number): void {
  if (!findCard(cardId)) throw notFound();
  db.delete(cards).where(eq(cards.id, cardId)).run();
  announce();
}

// The next two follow a ledger, so nothing is mirrored back into it.

export function insertMilestoneCards(milestoneCards: NewCard[]): void {
  db.insert(cards).values(milestoneCards).run();
  announce();
}

export function setMilestoneCardStatus(
  link: { appId: number | null; missionSlug: string; missionMilestoneId: string },
  status: PlannerTaskStatus,
): void {
  db.update(cards)
    .set({ status, updatedAt: new Date() })
    .where(
      and(
        belongsTo(cards.appId, link.appId),
        eq(cards.missionSlug, link.missionSlug),
        eq(cards.missionMilestoneId, link.missionMilestoneId),
      ),
    )
    .run();
  announce();
}

/** Tells neither the windows nor a mission. */
export function writeCard(cardId: number, changes: Partial<NewCard>): PlannerTaskRow {
  const card = findCard(cardId);
  if (!card) throw notFound();
  const appId = changes.appId == null ? changes.appId : projectOfWork(changes.appId);
  return db
    .update(cards)
    .set({
      ...(appId !== undefined && appId !== card.appId && noMission),
      ...changes,
      appId,
      updatedAt: new Date(),
    })
    .where(eq(cards.id, cardId))
    .returning()
    .get();
}

/** To be called as an app is deleted: its cards stay, without a project. */
export function releaseCardsOf(appId: number): void {
  db.update(cards).set(noMission).where(eq(cards.appId, appId)).run();
  announce();
}

/** The windows come first: the change is stored, also when mirroring it throws. */
function propagate(card: PlannerTaskRow): PlannerTaskRow {
  announce();
  syncMilestoneFromPlannerTask(card);
  return card;
}
