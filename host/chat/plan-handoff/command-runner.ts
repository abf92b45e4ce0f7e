/*
 * Does the work behind the two commands of the hand-off machine and reports back to it by events.
 * The first command checks the plan's hash and starts the display timer; the second stores the
 * plan, picks or creates the chat, waits until that chat is idle and submits the turn. Progress
 * goes out as CHECKPOINT events and an error as FAILED, both with the handoffId by which the
 * machine drops stale ones. An abort signal runs through the second command, so replaced work
 * stops without a report.
 */
import { planEvents, type PlanHandoffPresentation } from "#bridge/contracts/plan.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { hashPlan, type PlanHandoffRequest } from "#bridge/shared/machines/plan-handoff.ts";
import { updateApp } from "#host/apps/app-records.ts";
import { createLogger } from "#host/base/logging.ts";
import type { CommandRunner, MachineContext } from "#host/machines/definition.ts";
import { writeChatPlanFile } from "../plans/plan-file.ts";
import { createChatForApp } from "../records/create-chat.ts";
import { deleteChat } from "../records/delete-chat.ts";
import { updateChatRow } from "../records/load-chat.ts";
import { publishChatTurnInvalidations } from "../turns/turn-listeners.ts";
import {
  dispatchPlanImplementationTurn,
  pauseWaitingPrompts,
  waitForChatActorIdle,
} from "../turns/dispatch.ts";
import type { PlanHandoffPhase, PlanHandoffTypes } from "./transition.ts";

const logger = createLogger("plan_handoff");

/** How long the window shows the accepted plan before any work starts. */
const displayMs = 2500;

/**
 * Reports a phase and throws once the hand-off is aborted, so each call is also a point at which
 * the work can stop.
 */
type Checkpoint = (phase: PlanHandoffPhase, targetChatId?: number) => void;

export function planHandoffCommandRunner({
  timers,
  tasks,
}: MachineContext<PlanHandoffTypes>): CommandRunner<PlanHandoffTypes> {
  return async ({ type, intent }, send) => {
    const { handoffId } = intent;
    // Timer and task are both named by the handoffId, so they replace only those of the same
    // hand-off.
    const name = `handoff:${handoffId}`;
    const controller = new AbortController();
    // A prompt that waits for the planning turn would be cut off, or write another plan that nobody has accepted.
    if (!intent.acceptInNewChat) pauseWaitingPrompts(intent.sourceChatId);
    try {
      // The hash is checked before the timer starts, so a plan that doesn't match fails at once
      // and is not shown for 2500 ms first.
      if (type === "begin-handoff") {
        await assertPlanHandoffIntegrity(intent);
        const elapsed = () => ({ type: "DISPLAY_ELAPSED", handoffId }) as const;
        timers.replace(name, handoffId, displayMs, elapsed, send);
        return;
      }
      // Registers how to stop this run before any work begins; the callback only aborts the
      // signal, and handOver notices at its next checkpoint or wait.
      tasks.replace(name, () => controller.abort());
      await handOver(intent, controller.signal, (phase, targetChatId) => {
        controller.signal.throwIfAborted();
        send({ type: "CHECKPOINT", handoffId, phase, targetChatId });
      });
    } catch (error) {
      // An aborted run stays silent: its error is the abort itself and must not turn the state to
      // failed.
      if (!controller.signal.aborted)
        send({ type: "FAILED", handoffId, error: errorMessage(error) });
    } finally {
      // Only run-handoff has registered a task. The return in begin-handoff passes through here
      // too, and its timer must stay.
      if (type === "run-handoff") tasks.remove(name);
    }
  };
}

async function assertPlanHandoffIntegrity({ plan, planHash, planVersion }: PlanHandoffRequest) {
  // Both comparisons are needed: the first ties the version to the hash, the second ties the hash
  // to the plan's actual content.
  if (planVersion === planHash && planHash === (await hashPlan(plan))) return;
  const message = "Plan handoff payload does not match its immutable version";
  throw new VelkrinStudioError(message, ErrorKind.Validation);
}

async function handOver(
  intent: PlanHandoffRequest,
  signal: AbortSignal,
  checkpoint: Checkpoint,
): Promise<void> {
  const { handoffId, sourceChatId, appId, acceptInNewChat, originWindowSessionId } = intent;

  // The file is written before the chat is touched, because the submitted turn names the plan by
  // its slug and not by its text.
  checkpoint("persisting");
  // The turn that carries it out makes it an accepted one.
  const plan = { ...intent.plan, chatId: sourceChatId, status: "draft" as const };
  const planSlug = await writeChatPlanFile(appId, plan);
  // The model would propose one, and wait again, before it builds what is accepted already.
  updateApp(appId, { needsAppBlueprint: false });

  checkpoint("preparing-chat");
  // A new chat is created before the try block below, so a failed creation leaves nothing for its
  // catch to remove.
  const targetChatId = acceptInNewChat
    ? await createChatForApp({
        appId,
        title: intent.plan.title,
        initialChatMode: "local-agent",
        fromChatId: sourceChatId,
      })
    : sourceChatId;
  const present = () =>
    presentPlanHandoff({ handoffId, sourceChatId, targetChatId, appId }, originWindowSessionId);

  try {
    checkpoint("awaiting-stream-idle", targetChatId);
    // In the same chat the window is told before the wait, which cancels the running planning
    // turn. For a new chat it is told only after the turn is admitted, since the chat is removed
    // again on failure.
    if (!acceptInNewChat) present();
    await waitForChatActorIdle(targetChatId, { cancelActive: !acceptInNewChat, signal });

    checkpoint("submitting");
    const turn = { handoffId, targetChatId, appId, planSlug, originWindowSessionId };
    await dispatchPlanImplementationTurn({ ...turn, signal });
  } catch (error) {
    // Removes only the chat created here; otherwise the target is the user's own source chat. A
    // failed removal is logged, so the caller still gets the first error.
    if (acceptInNewChat) await afterAdmission("Chat removal", () => deleteChat(targetChatId));
    throw error;
  }

  checkpoint("started");
  if (acceptInNewChat) present();
  else {
    // A new chat was created in this mode; the source chat may still be in another one, so it is
    // switched once its turn is admitted.
    await afterAdmission("Chat mode update", () =>
      updateChatRow(targetChatId, { chatMode: "local-agent" }),
    );
  }
  publishChatTurnInvalidations(targetChatId);
}

/** The turn's admission has decided the hand-off; a later failure does not change that. */
async function afterAdmission(step: string, work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    logger.error(`[plan-handoff] ${step} failed after implementation admission`, error);
  }
}

function presentPlanHandoff(presentation: PlanHandoffPresentation, originSessionId?: string): void {
  // The registry picks the window from the one that accepted the plan and the source chat. Without
  // a session there is nobody to tell, and the hand-off goes on.
  const sessionId = windowRegistry.routePresentation({
    effect: "navigation",
    initiatorWindowSessionId: originSessionId,
    entity: { kind: "chat", id: presentation.sourceChatId },
  });
  if (sessionId === undefined) return;
  const endpoint = windowRegistry.endpointForSession(sessionId);
  safeSend(endpoint, planEvents.handoffPresentation.channel, presentation);
}
