/*
 * Joins the parts of the chat feature into one subsystem for the host: request handlers, two state
 * machines, work at start and a cleanup step. The services passed in reach the chat handlers and
 * the turn runner, and through the runner the machine that streams answers.
 */
import { assertLegacyRemoteDefinition } from "#host/machines/manifest.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { reportCutSql } from "./applier/run-sql.ts";
import { planHandoffMachine } from "./plan-handoff/definition.ts";
import { registerPlanHandlers } from "./plans/handlers.ts";
import type { ChatServices } from "./records/services.ts";
import { registerChatHandlers } from "./requests/index.ts";
import { createChatTurnRunner } from "./stream/run-turn.ts";
import { markInterruptedAnswers } from "./stream/unfinished-answers.ts";
import { createChatStreamMachine } from "./turns/definition.ts";
import { interruptAllChatStreams } from "./turns/running-streams.ts";
import { dispatchDueUserInputFollowUp } from "./user-input/follow-up.ts";
import { registerUserInputHandlers } from "./user-input/handlers.ts";
import { userInputService } from "./user-input/index.ts";

/** Chats, their messages and their turns. */
export function createChatSubsystem(services: ChatServices): Subsystem {
  // Made once for each subsystem and closed over by the stream machine, so its turns share this
  // runner and its services.
  const runTurn = createChatTurnRunner(services);
  return {
    registerHandlers() {
      registerChatHandlers(services);
      registerUserInputHandlers();
      registerPlanHandlers();
    },
    machines: [
      assertLegacyRemoteDefinition(createChatStreamMachine(runTurn)),
      assertLegacyRemoteDefinition(planHandoffMachine),
    ],
    start() {
      // The listener does not wait for the dispatch, and void marks the promise as dropped on
      // purpose.
      userInputService.onFollowUpDue((followUp) => void dispatchDueUserInputFollowUp(followUp));
      reportCutSql();
      markInterruptedAnswers();
    },
    cleanupSteps: [
      {
        name: "chat-turns",
        // The step is over only when the interruption has settled, so a later await on it covers
        // the turns too. The user input service is disposed before that wait begins.
        async run() {
          userInputService.dispose();
          await interruptAllChatStreams();
        },
      },
    ],
  };
}
