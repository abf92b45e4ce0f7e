/*
 * Connects the planner requests of the windows to the functions that work on cards, and answers
 * each request with what its function returns.
 */
import { plannerContracts } from "#bridge/contracts/planner.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { createCard, deleteCard, listCards, moveCard, updateCard } from "./cards.ts";

export function registerPlannerHandlers(): void {
  registerContractHandler(plannerContracts.listTasks, (_event, { appId }) => listCards(appId));
  registerContractHandler(plannerContracts.createTask, (_event, fields) => createCard(fields));
  // The id only picks the card; what is left of the request goes on as the changes.
  registerContractHandler(plannerContracts.updateTask, (_event, { taskId, ...changes }) =>
    updateCard(taskId, changes),
  );
  registerContractHandler(plannerContracts.moveTask, (_event, { taskId, status, position }) =>
    moveCard(taskId, status, position),
  );
  registerContractHandler(plannerContracts.deleteTask, (_event, taskId) => deleteCard(taskId));
}
