import { atom } from "jotai";
import { type PlanComment, planCommentsField } from "#bridge/shared/plan-comments.ts";
import { begunByChatAtom } from "./begun.ts";
import { withEntry } from "./collections.ts";

export interface ChatPlan {
  /** Markdown. */
  content: string;
  title: string;
  summary?: string;
}

/** The latest plan of each chat. */
export const planStateAtom = atom<{ plansByChatId: ReadonlyMap<number, ChatPlan> }>({
  plansByChatId: new Map(),
});

/** By chat: true when the user wants its plan carried out in a new chat. */
export const planAcceptInNewChatAtom = atom<ReadonlyMap<number, boolean>>(new Map());

/** A comment on a passage of a plan. */
export interface PlanAnnotation extends PlanComment {
  chatId: number;
  /** In milliseconds since the epoch. */
  createdAt: number;
  /** In characters of the plan's rendered text. */
  startOffset: number;
  selectionLength: number;
}

export type PlanAnnotations = ReadonlyMap<number, readonly PlanAnnotation[]>;

export const planAnnotationsAtom = begunByChatAtom<readonly PlanAnnotation[]>(planCommentsField);

/** The chats whose model has been sent comments and still answers them. */
export const answeringPlanCommentsAtom = atom<ReadonlySet<number>>(new Set<number>());

export function addPlanAnnotation(
  annotations: PlanAnnotations,
  annotation: PlanAnnotation,
): PlanAnnotations {
  const { chatId } = annotation;
  return withEntry(annotations, chatId, [...(annotations.get(chatId) ?? []), annotation]);
}

export function editPlanAnnotation(
  annotations: PlanAnnotations,
  { chatId, id, comment }: Pick<PlanAnnotation, "chatId" | "id" | "comment">,
): PlanAnnotations {
  const edited = (annotations.get(chatId) ?? []).map((one) =>
    one.id === id ? { ...one, comment } : one,
  );
  return withEntry(annotations, chatId, edited);
}

export function removePlanAnnotation(
  annotations: PlanAnnotations,
  chatId: number,
  annotationId: string,
): PlanAnnotations {
  const others = (annotations.get(chatId) ?? []).filter(({ id }) => id !== annotationId);
  return withEntry(annotations, chatId, others);
}

/** What the user has added or edited since stays. */
export function removeSentPlanAnnotations(
  annotations: PlanAnnotations,
  chatId: number,
  sent: readonly PlanAnnotation[],
): PlanAnnotations {
  const others = (annotations.get(chatId) ?? []).filter((one) => !sent.includes(one));
  return withEntry(annotations, chatId, others);
}
