/*
 * Streams a model's answers to help questions back to the sender as events. The start handler
 * resolves as soon as the stream is set up; chunks, errors and the end then arrive as events that
 * carry the session's id. The session map holds the history and the abort controller of the latest
 * question. A new question first aborts the running answers of all sessions, then replaces its own
 * session's entry, which also silences the answer before it.
 */
import type { Tool } from "ai";
import { helpContracts, helpStreamContract } from "#bridge/contracts/help.ts";
import { type EventTarget, safeSend } from "#bridge/host/broadcast.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { fieldOf } from "./clients/error-fields.ts";
import { connectHelpService } from "./help-service.ts";
import { cancelOrphanedStreamBranch, lengthOnlyTextOutput } from "./text-stream.ts";

const logger = createLogger("help-bot");

const events = helpStreamContract.events;

type HelpMessage = { role: "user" | "assistant"; content: string };

interface HelpSession {
  history: HelpMessage[];
  /** Ends the answer to the session's latest question. */
  controller?: AbortController;
}

/** Answers questions about the product. One answer streams at a time in the whole host. */
export class HelpChat {
  readonly #sessions = new Map<string, HelpSession>();

  registerHandlers(): void {
    registerContractHandler(helpContracts.start, async ({ sender }, { sessionId, message }) => {
      try {
        await this.#start(sender, sessionId, message);
      } catch (error) {
        logger.error("help:chat:start error", error);
        throw error;
      }
      return { ok: true as const };
    });
    // Cancelling an unknown session, or one whose answer has already ended, does nothing and still
    // reports success.
    registerContractHandler(helpContracts.cancel, (_event, sessionId) => {
      this.#sessions.get(sessionId)?.controller?.abort();
      return { ok: true as const };
    });
  }

  /**
   * With the map empty, the identity check in send fails, so a stream that is still winding down
   * sends nothing more.
   */
  dispose(): void {
    this.#abortAll();
    this.#sessions.clear();
  }

  #abortAll(): void {
    for (const { controller } of this.#sessions.values()) controller?.abort();
  }

  async #start(sender: EventTarget, sessionId: string, message: string): Promise<void> {
    if (!sessionId || !message.trim()) {
      throw new VelkrinStudioError("Missing sessionId or message", ErrorKind.External);
    }
    this.#abortAll();
    const controller = new AbortController();
    // A new object for each question, even in the same session: send compares objects, not ids, to
    // tell a replaced answer from the current one.
    const session = { history: this.#sessions.get(sessionId)?.history ?? [], controller };
    // Stored before the first await, so that a cancel arriving while the service is still being
    // connected finds this controller.
    this.#sessions.set(sessionId, session);

    const messages: HelpMessage[] = [...session.history, { role: "user", content: message }];
    // A rejection here goes back through the start handler. The question is then not in the
    // history, as that grows only after the stream.
    const parts = await askHelpService(messages, controller.signal);

    // Events name only the session, so those of a replaced answer would land in the new one.
    const send = (channel: string, payload: object = {}) => {
      if (this.#sessions.get(sessionId) === session) {
        safeSend(sender, channel, { sessionId, ...payload });
      }
    };
    const sendError = (error: unknown) =>
      send(events.error.channel, { error: errorMessage(fieldOf(error, "message") ?? error) });

    const forward = async () => {
      let answer = "";
      let failure: unknown;
      for await (const part of parts) {
        // Leaves the loop without an error, so a cancelled answer goes on below: its partial text
        // enters the history and the end event is sent.
        if (controller.signal.aborted) break;
        if (part.type === "text-delta") {
          answer += part.text;
          send(events.chunk.channel, { delta: part.text, type: "text" });
        } else if (part.type === "error") {
          // Remembered rather than thrown, so the rest of the stream is still read. The failure is
          // reported after the loop, and neither history nor end event follows.
          failure = part.error;
        }
      }
      if (failure !== undefined) {
        sendError(failure);
        return;
      }
      session.history = [...messages, { role: "assistant", content: answer }];
      send(events.end.channel);
    };
    // Not awaited, so the handler can return while the answer streams. Errors thrown by the loop
    // have no other place to surface than this catch.
    forward().catch((error: unknown) => {
      if (controller.signal.aborted) {
        logger.info("help bot stream aborted", sessionId);
        return;
      }
      logger.error("help bot stream loop error", errorMessage(error));
      sendError(error);
    });
  }
}

async function askHelpService(messages: HelpMessage[], abortSignal: AbortSignal) {
  const [{ streamText }, { service, model }] = await Promise.all([
    import("ai"),
    connectHelpService(),
  ]);
  // The two packages each bring their own copy of this type.
  const webSearch = service.tools.webSearchPreview({ searchContextSize: "high" }) as Tool;
  const result = streamText({
    model,
    messages,
    output: lengthOnlyTextOutput(),
    providerOptions: { openai: { reasoningSummary: "auto" } },
    tools: { web_search_preview: webSearch },
    maxRetries: 1,
    abortSignal,
    onError: ({ error }) => logger.error("help bot stream error", errorMessage(error)),
  });
  const { stream } = result;
  cancelOrphanedStreamBranch(result);
  return stream;
}
