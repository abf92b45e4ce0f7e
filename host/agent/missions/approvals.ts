// Tool calls that wait for the user's decision. The ledger records them; the waiting is in memory.
import { randomInt } from "node:crypto";
import { EventEmitter } from "node:events";
import {
  defaultHitlPolicy,
  type HitlPolicy,
  type Mission,
  type MissionPendingApproval,
} from "#bridge/contracts/mission.ts";
import { createLogger } from "#host/base/logging.ts";
import type { HitlActionCategory } from "./hitl-policy.ts";
import { historyEntry } from "./ledger-format.ts";
import { isMissionHalted, readMissionLedger, writeMissionLedger } from "./ledger.ts";

const log = createLogger("mission-approvals");

const approvalTimeoutMs = 600_000;

export type MissionApprovalAnswer = { approved: true } | { approved: false; reason: string };

export interface MissionApprovalRequest {
  approvalId: string;
  botName: string;
  /** The name of the tool. */
  action: string;
  explanation: string;
  command: string;
}

export interface HeldAction {
  /** Looks the folder up: the project may be renamed while the user decides. */
  projectFolder(): string;
  missionSlug: string;
  requestingBot: string;
  toolName: string;
  /** The call as the user sees it. */
  command: string;
  category: HitlActionCategory;
  summary: string;
}

export const missionApprovalEvents = new EventEmitter<{
  approval_pending: [MissionApprovalRequest];
}>();

/** Each function answers its call, and then throws if the ledger can't be written. */
const pendingMissionApprovals = new Map<
  string,
  (answer: MissionApprovalAnswer, isAnswered?: boolean) => void
>();

/**
 * What the user has approved when its call was gone, as after a crash. The milestone runs again, and
 * he is not asked about the same call a second time.
 */
const approvedAhead = new Set<string>();

const keyOf = (...parts: string[]) => JSON.stringify(parts);

/** A ledger that can't be read lets nothing through. */
export function missionHitlPolicy(projectPath: string, slug: string): HitlPolicy {
  try {
    return readMissionLedger(projectPath, slug).hitlPolicy;
  } catch {
    return defaultHitlPolicy;
  }
}

/** No answer in time, and an abort, count as a rejection. */
export async function requestMissionApproval(
  action: HeldAction,
  signal?: AbortSignal,
  onAsked?: (approval: MissionPendingApproval) => void,
): Promise<MissionApprovalAnswer> {
  signal?.throwIfAborted();
  const { projectFolder, missionSlug, requestingBot, toolName, command, summary } = action;
  if (approvedAhead.delete(keyOf(projectFolder(), missionSlug, command))) return { approved: true };
  const suffix = randomInt(36 ** 4).toString(36);
  const id = `apprv_${Date.now()}_${suffix.padStart(4, "0")}`;
  const approval: MissionPendingApproval = {
    id,
    requestingBot,
    tool: toolName,
    actionCategory: action.category,
    summary,
    status: "pending",
    command,
  };
  addPendingApproval(projectFolder(), missionSlug, approval);

  const { promise, resolve } = Promise.withResolvers<MissionApprovalAnswer>();
  const timer = setTimeout(
    () => giveUp(id, "Approval request timed out after 10 minutes without response."),
    approvalTimeoutMs,
  );
  const onAbort = () => giveUp(id, "The turn was cancelled.");
  signal?.addEventListener("abort", onAbort);
  pendingMissionApprovals.set(id, (answer, isAnswered) => {
    pendingMissionApprovals.delete(id);
    clearTimeout(timer);
    signal?.removeEventListener("abort", onAbort);
    resolve(answer);
    const decision = answer.approved ? "approved" : "rejected";
    resolveMissionApproval(projectFolder(), missionSlug, id, decision, isAnswered);
  });
  onAsked?.(approval);
  missionApprovalEvents.emit("approval_pending", {
    approvalId: id,
    botName: requestingBot,
    action: toolName,
    explanation: summary,
    command,
  });
  return promise;
}

/** Returns whether a call was waiting. Any decision but "approved" is a rejection. */
export function settleMissionApproval(id: string, decision: string, feedback?: string): boolean {
  const settle = pendingMissionApprovals.get(id);
  const reason = feedback?.trim() || "Action rejected by user.";
  settle?.(decision === "approved" ? { approved: true } : { approved: false, reason });
  return settle !== undefined;
}

export const isApprovalWaiting = (id: string): boolean => pendingMissionApprovals.has(id);

/** Decides on a call that no longer waits. */
export function settleLostApproval(
  projectPath: string,
  slug: string,
  id: string,
  decision: "approved" | "rejected",
): Mission {
  const mission = resolveMissionApproval(projectPath, slug, id, decision);
  const command = mission.approvalsPending.find((approval) => approval.id === id)?.command;
  if (command && decision === "approved") approvedAhead.add(keyOf(projectPath, slug, command));
  return mission;
}

/** Rejects approvals whose calls are gone: their worker begins again, and asks again. */
export function withoutLostApprovals(approvals: MissionPendingApproval[]) {
  return approvals.map((approval) =>
    approval.status === "pending" && !pendingMissionApprovals.has(approval.id)
      ? withoutAnswer(approval)
      : approval,
  );
}

/** A worker that goes on later must not read that the user was against it. */
const withoutAnswer = (approval: MissionPendingApproval) => ({
  ...approval,
  status: "rejected" as const,
  summary: `${approval.summary} Nobody answered.`,
});

function resolveMissionApproval(
  projectPath: string,
  slug: string,
  id: string,
  status: "approved" | "rejected",
  isAnswered = true,
): Mission {
  const event = isAnswered ? `User ${status}` : "Nobody answered";
  const decide = (approval: MissionPendingApproval) =>
    isAnswered ? { ...approval, status } : withoutAnswer(approval);
  return writeMissionLedger(projectPath, slug, (mission) => ({
    ...withApprovals(
      mission,
      mission.approvalsPending.map((other) => (other.id === id ? decide(other) : other)),
    ),
    history: [`[${new Date().toISOString()}] ${event} approval request ${id}`],
  }));
}

function addPendingApproval(projectPath: string, slug: string, approval: MissionPendingApproval) {
  const { id, requestingBot, summary } = approval;
  writeMissionLedger(projectPath, slug, (mission) => ({
    ...withApprovals(mission, [...mission.approvalsPending, approval]),
    history: [historyEntry(requestingBot, `Requested approval: ${summary} (ID: ${id})`)],
  }));
}

function withApprovals(mission: Mission, approvalsPending: MissionPendingApproval[]) {
  // Pausing rejects the waiting calls one by one, which must not set the mission going again. Nor may what the
  // user has let a worker do in its chat after the mission has ended.
  if (isMissionHalted(mission) || mission.status === "DONE") return { approvalsPending };
  const isWaiting = approvalsPending.some(({ status }) => status === "pending");
  const unblocked = mission.status === "BLOCKED" ? "IN PROGRESS" : mission.status;
  return { approvalsPending, status: isWaiting ? ("BLOCKED" as const) : unblocked };
}

function giveUp(id: string, reason: string): void {
  try {
    pendingMissionApprovals.get(id)?.({ approved: false, reason }, false);
  } catch (error) {
    log.error(`Could not record the rejection of ${id}:`, error);
  }
}
