/*
 * Asks a small language model which chat mode suits a prompt and maps its one-word reply to a
 * mode. A missing service, a timeout, a failed request and an unreadable reply all end in a null
 * mode, so the caller never has to handle an error.
 */
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { connectHelpService } from "#host/models/help-service.ts";

const logger = createLogger("chat-mode-classifier");

const MODE_CLASSIFIER_PROMPT_LIMIT = 1000;
/**
 * Limits the request together with its one retry. Connecting to the service is not covered, since
 * the signal is created only afterwards.
 */
const MODE_CLASSIFIER_TIMEOUT_MS = 2500;
const MODE_CLASSIFIER_INSTRUCTIONS = `Classify the developer's request as ASK, BUILD or AGENT.

ASK: a question or a request for an explanation, with no change to the code.
BUILD: a single known edit whose file or scope is clear.
AGENT: open-ended work, work across several files, or a problem whose root cause is unclear.

Reply with exactly one of the three words and nothing else.`;

/**
 * Without the g flag, exec keeps no position between calls, so sharing this expression is
 * harmless.
 */
const modeWord = /\b(ASK|BUILD|AGENT)\b/;
const modesByWord = { ASK: "ask", BUILD: "build", AGENT: "local-agent" } as const;

/** Suggests a mode for a prompt. It is only advice, so every failure gives no mode. */
export function registerClassifyMode(): void {
  registerContractHandler(chatContracts.classifyMode, async (_event, { prompt }) => {
    // Without an address no request is made, and nothing is logged.
    if (!serviceAddress("helpChat")) return { mode: null };
    try {
      const reply = await askClassifier(prompt);
      // A sentence may also hold "ask" as an ordinary word.
      const word = (modeWord.exec(reply) ?? modeWord.exec(reply.toUpperCase()))?.[0];
      // The exact capitals are tried first: "You ask for AGENT" gives AGENT, whereas the
      // upper-cased text would give ASK. A reply of "build." matches only in the second try and
      // gives "build".
      const mode = word ? modesByWord[word as keyof typeof modesByWord] : null;
      if (!mode) logger.warn("mode classifier returned unparseable output", reply);
      return { mode };
    } catch (error) {
      logger.error("mode classification failed", errorMessage(error));
      return { mode: null };
    }
  });
}

async function askClassifier(prompt: string): Promise<string> {
  // The library is loaded on the first use, while the connection is being made. Cutting the prompt
  // at 1000 code units may split a surrogate pair, and toWellFormed replaces the half that is
  // left.
  const [{ generateText }, { model }] = await Promise.all([import("ai"), connectHelpService()]);
  const { text } = await generateText({
    model,
    instructions: MODE_CLASSIFIER_INSTRUCTIONS,
    prompt: prompt.slice(0, MODE_CLASSIFIER_PROMPT_LIMIT).toWellFormed(),
    temperature: 0,
    maxRetries: 1,
    abortSignal: AbortSignal.timeout(MODE_CLASSIFIER_TIMEOUT_MS),
  });
  return text;
}
