import { assertLegacyRemoteDefinition } from "#host/machines/manifest.ts";
import type { Subsystem } from "#host/machines/subsystem.ts";
import { planHandoffMachine } from "./plan-handoff/definition.ts";
import { registerPlanHandlers } from "./plans/handlers.ts";
import type { ChatServices } from "./records/services.ts";
import { registerChatHandlers } from "./requests/index.ts";
import { chatStreamMachine } from "./turns/definition.ts";
import { registerUserInputHandlers } from "./user-input/handlers.ts";

/** Chats, their messages and their turns. */
export function createChatSubsystem(services: ChatServices): Subsystem {
  return {
    registerHandlers() {
      registerChatHandlers(services);
      registerUserInputHandlers();
      registerPlanHandlers();
    },
    machines: [
      assertLegacyRemoteDefinition(chatStreamMachine),
      assertLegacyRemoteDefinition(planHandoffMachine),
    ],
  };
}
