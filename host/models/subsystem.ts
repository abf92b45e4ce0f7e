/*
 * Joins the parts that deal with models into one subsystem: it registers their request handlers,
 * redirects the library's warnings on start, and disposes of the help chat at the end.
 */
import type { LogWarningsFunction } from "ai";
import { createLogger } from "#host/base/logging.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { registerTranscriptionHandler } from "./gateway/transcription.ts";
import { HelpChat } from "./help-chat.ts";
import { registerCustomModelHandlers } from "./requests/custom-models.ts";
import { registerCustomProviderHandlers } from "./requests/custom-providers.ts";
import { registerModelListHandlers } from "./requests/lists.ts";

const logger = createLogger("getModelClient");

/** The library warns of every option that a model ignores, by default on the console. */
const logWarnings: LogWarningsFunction = (warnings) => logger.debug("Model warnings", warnings);

/** Model providers, their models and their clients. */
export function createModelsSubsystem(): Subsystem {
  // The handlers and `dispose` must share this one instance, or disposal would not reach the chat
  // that answers.
  const helpChat = new HelpChat();
  return {
    registerHandlers() {
      registerModelListHandlers();
      registerCustomProviderHandlers();
      registerCustomModelHandlers();
      registerTranscriptionHandler();
      helpChat.registerHandlers();
    },
    start() {
      // The AI SDK looks up this global when it has a warning, so it covers the calls of the whole
      // process.
      globalThis.AI_SDK_LOG_WARNINGS = logWarnings;
    },
    dispose: () => helpChat.dispose(),
  };
}
