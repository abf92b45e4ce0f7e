/*
 * Answers requests for the agent tasks of a chat by passing its id on to the task records.
 */
import { agentTaskContracts } from "#bridge/contracts/agent-task.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { listTasksOfChat } from "../sub-agents/task-records.ts";

export function registerAgentTaskHandlers(): void {
  registerContractHandler(agentTaskContracts.listForChat, (_event, { chatId }) =>
    listTasksOfChat(chatId),
  );
}
