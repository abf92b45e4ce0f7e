import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { agentToolConsentSchema } from "#bridge/shared/settings-record.ts";
import { problemReportSchema } from "./misc.ts";

const agentToolInfoSchema = z.object({
  /** As the model sees it. */
  name: z.string(),
  description: z.string(),
  isAllowedByDefault: z.boolean(),
  /** For such a tool "ask" means that calls may ask; the others run unless it is "never". */
  asksFirst: z.boolean(),
  consent: agentToolConsentSchema,
});
export type AgentToolInfo = z.infer<typeof agentToolInfoSchema>;

export const agentTodoSchema = z.object({
  id: z.string(),
  content: z.string(),
  status: z.enum(["pending", "in_progress", "completed"]),
});
export type AgentTodo = z.infer<typeof agentTodoSchema>;

export const agentContracts = {
  getTools: defineContract({
    channel: "agent-tool:get-tools",
    input: z.void(),
    output: z.array(agentToolInfoSchema),
  }),
  setConsent: defineContract({
    channel: "agent-tool:set-consent",
    input: z.object({ toolName: z.string(), consent: agentToolConsentSchema }),
    output: z.void(),
    invalidates: () => [{ family: "settings" }],
  }),
  /** Whether the address of a link, in a chat or a file, may hold what a model has read. */
  isComposedLink: defineContract({
    channel: "agent:is-composed-link",
    input: z.object({
      address: z.string(),
      place: z.union([
        z.object({ chatId: z.number() }),
        z.object({ appId: z.number(), path: z.string() }),
      ]),
    }),
    output: z.boolean(),
  }),
};

export const agentEvents = {
  /** Carries the whole list. */
  todosUpdate: defineEvent({
    channel: "agent-tool:todos-update",
    payload: z.object({ chatId: z.number(), todos: z.array(agentTodoSchema) }),
  }),
  problemsUpdate: defineEvent({
    channel: "agent-tool:problems-update",
    payload: z.object({ appId: z.number(), problems: problemReportSchema }),
  }),
};
