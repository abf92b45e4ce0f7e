/*
 * Assembles what the agent part offers to the host: tools for a turn, type checks, request
 * handlers, and work for start and shutdown. Creating it only builds the object; the work waits
 * until its members are called. The start step marks every task stored as pending or running as
 * failed, so it must run before new tasks are recorded, or it would fail those too.
 */
import type { TypeChecks } from "#host/apps/requests/check-problems.ts";
import type { AgentTools } from "#host/chat/stream/agent-tools.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { getModelContextWindow } from "#host/models/limits.ts";
import { codeExplorer } from "./code-explorer/code-explorer.ts";
import { closeCodeSymbolIndexes } from "./code-index/symbol-index.ts";
import { registerComposedLinkHandler } from "./requests/composed-link.ts";
import { registerAgentTaskHandlers } from "./requests/list-agent-tasks.ts";
import { registerAgentToolConsentHandlers } from "./requests/tool-consents.ts";
import type { AgentServices } from "./services.ts";
import { closeOpenCodeRuntime } from "./sub-agents/opencode/shared-runtime.ts";
import { failInterruptedTasks } from "./sub-agents/task-records.ts";
import { typeCheckFailureKind, typeCheckUnavailableMessage } from "./type-checks/preconditions.ts";
import { checkTypesOfApp } from "./type-checks/run-type-check.ts";

/** The tools that a model can call, its sub-agents, and what both know of an app's code. */
export function createAgentSubsystem(
  services: AgentServices,
): Subsystem & { agentTools: AgentTools; typeChecks: TypeChecks } {
  // The stop of codeExplorer is wrapped so that it is called as a method and keeps its receiver;
  // the other functions are passed as they are.
  return {
    agentTools: {
      // The tools bring the model library with them, which a start does not need.
      async buildTurnTools(turn) {
        const { buildTurnTools } = await import("./turn-tools.ts");
        // Looked up for each turn, since it depends on the model that the turn has selected.
        const contextWindow = await getModelContextWindow(turn.selectedModel);
        return buildTurnTools(services, turn, contextWindow);
      },
    },
    typeChecks: { checkTypesOfApp, typeCheckFailureKind, typeCheckUnavailableMessage },
    registerHandlers() {
      registerAgentToolConsentHandlers(services);
      registerAgentTaskHandlers();
      registerComposedLinkHandler();
    },
    start: failInterruptedTasks,
    cleanupSteps: [
      { name: "opencode-runtime", run: closeOpenCodeRuntime },
      { name: "code-explorer", run: () => codeExplorer.stop() },
    ],
    dispose: closeCodeSymbolIndexes,
  };
}
