/*
 * Takes the whole checklist at each call, hands it to the turn's callback if there is one, and
 * sends it to the windows with the chat's id. Nothing is merged with an earlier list.
 */
import { z } from "zod";
import { agentEvents, agentTodoSchema } from "#bridge/contracts/agent.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const updateTodosTool = defineTool({
  name: "update_todos",
  effect: "reads",
  isEssential: true,
  offeredTo: ["main"],
  summary: "Update the agent's task checklist for this chat.",
  description: "Replace your checklist, which the user sees.",
  input: z.object({ todos: z.array(agentTodoSchema) }),
  failure: () => "Error updating todos",
  run({ todos }, { chatId, onTodosUpdate }) {
    onTodosUpdate?.(todos);
    broadcastToWindows(agentEvents.todosUpdate.channel, { chatId, todos });
    // Any other status counts as remaining: 2 completed of 5 gives "2/5 completed, 3 remaining".
    const completed = todos.filter(({ status }) => status === "completed").length;
    return `Updated todos (${completed}/${todos.length} completed, ${todos.length - completed} remaining).`;
  },
});
