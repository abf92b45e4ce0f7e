import { z } from "zod";
import { validationError } from "#bridge/shared/errors.ts";
import { settleMissionApproval } from "#host/agent/missions/approvals.ts";
import { createLogger } from "#host/base/logging.ts";
import type { KeyStore } from "../identity/key-store.ts";
import {
  type AppMessage,
  buildMessage,
  type ReceivedMessage,
  type SendMessage,
} from "../messages.ts";
import { createChat, getChatHistory, updateChatMode } from "./chats.ts";
import { optionalText } from "./ids.ts";
import { updateChatModel } from "./model-choice.ts";
import { createPlannerTask, deletePlannerTask, updatePlannerTask } from "./planner.ts";
import { executePrompt } from "./prompt.ts";
import {
  createScheduledTask,
  deleteScheduledTask,
  listScheduledTasks,
  runScheduledTask,
  updateScheduledTask,
} from "./scheduled-tasks.ts";
import { getDesktopSnapshot } from "./snapshot.ts";
import { RemoteTerminals } from "./terminals.ts";

const log = createLogger("morvint-local-engine");

type Operation = (request: ReceivedMessage, send: SendMessage) => Promise<AppMessage | void>;

const approvalSchema = z.object({
  approvalId: z.string().min(1),
  decision: z.string().min(1),
  feedback: optionalText,
});

/** An operation whose result is the payload of its one reply. */
function replying(
  replyType: string,
  run: (payload: ReceivedMessage["payload"]) => object | Promise<object>,
): Operation {
  return async (request) =>
    buildMessage("response", replyType, await run(request.payload), request);
}

async function respondToApproval({ payload }: ReceivedMessage): Promise<void> {
  const response = approvalSchema.safeParse(payload).data;
  if (!response) throw validationError("Invalid approval response");
  settleMissionApproval(response.approvalId, response.decision, response.feedback);
}

/** Carries out on this machine what an admitted phone asks for. */
export class LocalEngine {
  readonly #terminals = new RemoteTerminals();
  readonly #operations: Map<string, Operation>;

  constructor(keyStore: Pick<KeyStore, "getDeviceId" | "getCloudUrl">) {
    const hostDeviceId = () => keyStore.getDeviceId() ?? "desktop_host";
    const greet = () => ({ status: "ready", hostDeviceId: hostDeviceId() });
    const snapshot = () =>
      getDesktopSnapshot(`${keyStore.getCloudUrl()}/api/v1/preview/${hostDeviceId()}`);
    const operations: Record<string, Operation> = {
      "session.hello": replying("session.ready", greet),
      "desktop.snapshot.request": replying("desktop.snapshot", snapshot),
      "desktop.model.update": replying("chat.model.updated", updateChatModel),
      "chat.prompt": executePrompt,
      "chat.history.request": replying("chat.history", getChatHistory),
      "chat.create.request": replying("chat.created", createChat),
      "chat.model.update": replying("chat.model.updated", updateChatModel),
      "chat.mode.update": replying("chat.mode.updated", updateChatMode),
      "approval.respond": respondToApproval,
      "terminal.exec": (request, send) => this.#terminals.execute(request, send),
      "planner.task.create": replying("planner.task.created", createPlannerTask),
      "planner.task.update": replying("planner.task.updated", updatePlannerTask),
      "planner.task.delete": replying("planner.task.deleted", deletePlannerTask),
      "task.schedule.create": replying("task.schedule.created", createScheduledTask),
      "task.schedule.update": replying("task.schedule.updated", updateScheduledTask),
      "task.schedule.delete": replying("task.schedule.deleted", deleteScheduledTask),
      "task.schedule.run_now": replying("task.schedule.run_result", runScheduledTask),
      "task.schedule.list": replying("task.schedule.list", listScheduledTasks),
    };
    this.#operations = new Map(Object.entries(operations));
  }

  /** Returns the reply, if the message has one. A failure is thrown, and the phone gets nothing. */
  async handleMessage(request: ReceivedMessage, send: SendMessage): Promise<AppMessage | void> {
    // Phones name the operations on scheduled tasks in two ways.
    const type = request.messageType.replace(/^scheduled_task\./, "task.schedule.");
    const operation = this.#operations.get(type);
    if (!operation) return log.warn(`Unhandled application messageType: ${type}`);
    log.info(`LocalEngine handling messageType: ${type}`, request.messageId);
    return operation(request, send);
  }

  dispose(): void {
    this.#terminals.dispose();
  }
}
