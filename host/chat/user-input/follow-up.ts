/*
 * Delivers a due follow-up to its chat and reports back to userInputService whether the turn was
 * accepted.
 */
import { createLogger } from "#host/base/logging.ts";
import { dispatchUserInputFollowUp, waitForChatActorIdle } from "../turns/dispatch.ts";
import { userInputService } from "./index.ts";
import type { DueFollowUp } from "./service.ts";

const logger = createLogger("user_input");

/** Sends the prompt into its chat once that is idle, unless the request is withdrawn meanwhile. */
export async function dispatchDueUserInputFollowUp(followUp: DueFollowUp): Promise<void> {
  const { requestId, chatId } = followUp;
  const isDue = () => userInputService.dueFollowUp(requestId) !== undefined;
  let isAccepted = false;
  try {
    await waitForChatActorIdle(chatId);
    // The request is checked again after the wait, so one withdrawn meanwhile is never sent. A
    // thrown error leaves isAccepted false and ends as a rejection below.
    isAccepted = isDue() && (await dispatchUserInputFollowUp(followUp)) === "accepted";
  } catch (error) {
    logger.error("User-input command failed: broadcast-follow-up-due", error);
  }
  if (!isDue()) return;
  if (isAccepted) userInputService.followUpDispatched(requestId);
  else userInputService.followUpRejected(requestId);
}
