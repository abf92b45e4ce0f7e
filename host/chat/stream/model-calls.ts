/*
 * Makes the model calls of a turn and streams their parts into the shared answer. A call gathers
 * the messages, starts the stream, and passes each part to the usage count, the record of texts
 * read, and the writer. Its outcome is held in one value that the stop condition, error parts and
 * the finish part may replace. After the stream the writer is closed and usage stored before an
 * abort is rethrown, so a stopped turn keeps both. Picture notices and the full-context flag
 * outlast a single call.
 */
import type { ModelMessage, StepResult, ToolSet } from "ai";
import { keyIsRefused, modelIsGone, needsBuildMode } from "#bridge/shared/models/turn-errors.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { selectSettings } from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { redactApiKeys } from "#host/models/clients/common-options.ts";
import {
  describeModelError,
  isAboutFullContext,
  isAboutMissingModel,
  isAboutRefusedKey,
  isAboutTools,
} from "#host/models/clients/describe-error.ts";
import { createImageFallback } from "#host/models/clients/image-fallback.ts";
import { buildProviderOptions, CACHE_MARK } from "#host/models/clients/provider-options.ts";
import {
  getLargestContextWindow,
  getModelTemperature,
  resolveMaxOutputTokens,
} from "#host/models/limits.ts";
import {
  cancelOrphanedStreamBranch,
  describeEarlyEnd,
  explainBrokenToolCall,
  lengthOnlyTextOutput,
  toolOutputOf,
} from "#host/models/text-stream.ts";
import { checkCompactionThreshold } from "../compaction/threshold.ts";
import { buildVersionedFiles } from "../history/versioned-files.ts";
import { isToolCallingMode } from "../records/chat-mode.ts";
import type { ToolImage } from "./agent-tools.ts";
import type { TurnContext } from "./context.ts";
import { createStepFitter } from "./fit-steps.ts";
import { noteRefusedPictures } from "./refused-pictures.ts";
import type { ModelStreamPart, ResponseWriter } from "./response-writer.ts";
import type { Turn } from "./turn.ts";

const logger = createLogger("chat_stream_handlers");

const maxStepsWithoutTools = 20;
const maxRepeatedSteps = 8;
const endlessRepetition =
  "The model repeated the same calls without getting any further. Say it in another way, or choose another model.";
/** A proxy may answer with a whole web page, and the error travels in every snapshot of the chat. */
const maxErrorLength = 4000;

const modelRefusalOutput = formatResponseTag(
  "output",
  { type: "warning", message: "Model refused to respond for safety reasons" },
  "The model’s safety system rejected this request. Try switching to a different model.",
);

const imagesOmittedOutput = formatResponseTag(
  "output",
  { type: "warning", message: "The model did not accept the images" },
  "The request was sent again without them. Switch to a model with vision to have it see them.",
);

/**
 * Only the last variant has an error field, and callers tell failures apart by testing for it.
 */
export type CallEnd =
  | { kind: "finished" | "refused" }
  | { kind: "step-limit"; steps: number }
  /** "cut-off": at the model's output limit, so that another call can go on from there. */
  | { kind: "failed" | "cut-off"; error: string };

interface CallOptions {
  /**
   * False keeps the reasoning out of the answer, but its parts are still counted as usage.
   */
  includeReasoning?: boolean;
  /** Whether the model has nothing to say about the results of the tools that it has called. */
  isDone?(calledTools: string[]): boolean;
}

/** The calls of one turn. All of them stream into the same answer. */
export class ModelCalls {
  readonly #turn: Turn;
  readonly #context: TurnContext;
  readonly #writer: ResponseWriter;
  /**
   * Once true it stays true, so later calls of the turn also report a full context.
   */
  #hasFullContext = false;
  /** Written at the start of a step, where it can't land inside the model's own text. */
  readonly #notices: string[] = [];
  /**
   * Created once for the instance, so all calls of the turn share it. The callback runs outside
   * the reading loop and therefore only queues its notice.
   */
  readonly #imageFallback = createImageFallback(() => {
    noteRefusedPictures(this.#turn);
    this.#notices.push(imagesOmittedOutput);
  });

  constructor(turn: Turn, context: TurnContext, writer: ResponseWriter) {
    this.#turn = turn;
    this.#context = context;
    this.#writer = writer;
    context.modelClient.onWait = (until) => this.#showWait(until);
  }

  /** `followUp` comes after the turn's own messages. Throws only when the turn is aborted. */
  async call(
    followUp: ModelMessage[] = [],
    { includeReasoning = true, isDone = () => false }: CallOptions = {},
  ): Promise<CallEnd> {
    const { answer, signal } = this.#turn;
    // Marks where this call's text begins. A refusal cuts back to here, which keeps what earlier
    // calls of the turn have written.
    const lengthBefore = answer.text.length;
    let end: CallEnd = { kind: "finished" };
    try {
      // Set from the stop condition while the stream is still being read. The finish part that
      // follows keeps this value, because an early end is looked for only while the kind is still
      // "finished".
      const onStepLimit = (steps: number) => void (end = { kind: "step-limit", steps });
      const onRepetition = () => void (end = this.#fail(endlessRepetition));
      const parts = await this.#start(followUp, { isDone, onStepLimit, onRepetition });
      for await (const part of parts) {
        this.#turn.usage.count(part);
        const toolOutput = toolOutputOf(part);
        // Recorded as it arrives, so that text the model writes afterwards can be compared with
        // what it has read.
        if (toolOutput !== undefined) this.#turn.readTexts.addToolResult(toolOutput);
        if (part.type === "start-step") answer.append(this.#notices.splice(0).join(""));
        if (part.type === "error") end = this.#fail(part.error);
        else if (part.type === "finish") end = this.#finish(part, end);
        else if (includeReasoning || part.type !== "reasoning-delta") this.#writer.write(part);
      }
    } catch (error) {
      // After an abort the error is dropped here, and the signal throws further down, once the
      // writer has ended and the usage is stored.
      if (!signal.aborted) end = this.#fail(error);
    }

    this.#writer.end();
    this.#turn.usage.store(this.#turn.assistantMessageId);
    signal.throwIfAborted();
    // Comes after the writer has ended, so that nothing it still held can follow the truncated
    // text.
    if (end.kind === "refused") {
      answer.truncate(lengthBefore);
      answer.append(modelRefusalOutput);
    }
    const { maxTokensUsed } = this.#turn.usage;
    // Infinity stands for a usage above every threshold: a request refused for its length may have
    // no token count to compare.
    await checkCompactionThreshold(this.#turn, this.#hasFullContext ? Infinity : maxTokensUsed);
    return end;
  }

  async #start(
    followUp: ModelMessage[],
    {
      isDone,
      onStepLimit,
      onRepetition,
    }: Required<Pick<CallOptions, "isDone">> & {
      onStepLimit(steps: number): void;
      onRepetition(): void;
    },
  ) {
    const { app, inFolder, mode, model, requestId, settings, signal, toolReports } = this.#turn;
    const { modelClient, isEngineEnabled, isDeepContext, files, systemPrompt, tools } =
      this.#context;
    const hasContent = ({ content }: ModelMessage) => content.length > 0;
    // Empty strings and empty part lists are dropped, since some providers reject a message
    // without content.
    const earlier = this.#context.messages.filter(hasContent);
    const messages = [...earlier, ...followUp.filter(hasContent)];
    // The fitter gets the earlier messages apart from the follow-up, so it can tell what was there
    // before this call.
    const fitSteps = createStepFitter({
      system: systemPrompt,
      tools,
      before: earlier,
      contextWindow: await getLargestContextWindow(model),
      todos: () => toolReports.todos,
    });
    const { readTexts } = this.#turn;
    // Prompts and tool results are recorded by different rules: in a prompt only quoted tags and
    // marked outside text count, in a tool result everything does. Assistant messages go to
    // neither, so the model's own earlier words do not count as read.
    readTexts.addPrompt([systemPrompt, messages.filter(({ role }) => role === "user")]);
    readTexts.addToolResult(messages.filter(({ role }) => role === "tool"));
    // Only an absent setting falls back to the standard. A stored 0 is kept and would stop after
    // the first step, as the count is compared once a step is complete.
    const maxSteps = isToolCallingMode(mode)
      ? (settings.maxToolCallSteps ?? selectSettings.maxToolCallSteps.standard)
      : maxStepsWithoutTools;
    if (isEngineEnabled) logger.info("sending AI request to engine with request id:", requestId);
    else logger.info("sending AI request");

    // Loaded with the first call rather than with this module, whose import at the top is of types
    // only.
    const { streamText, wrapLanguageModel } = await import("ai");
    const result = streamText({
      model: wrapLanguageModel({ model: modelClient.model, middleware: this.#imageFallback }),
      instructions: { role: "system", content: systemPrompt, providerOptions: CACHE_MARK },
      messages,
      tools,
      maxOutputTokens: await resolveMaxOutputTokens(model, settings.economyMode === true),
      temperature: await getModelTemperature(model),
      maxRetries: 2,
      // Asked only when the model would be called again with the results of its tools.
      stopWhen: ({ steps }) => {
        // Collects the tools of every step in this call, not just of the latest.
        const calledTools = steps.flatMap(({ toolCalls }) =>
          toolCalls.map((call) => call.toolName),
        );
        // Tested before repetition and the step limit, so a turn that has ended as intended
        // reports neither.
        if (toolReports.endedTurn || isDone(calledTools)) return true;
        if (repeatsItself(steps)) {
          onRepetition();
          return true;
        }
        // With a limit of 20, the twentieth step sets the end to a step limit of 20 and stops the
        // loop.
        if (steps.length >= maxSteps) onStepLimit(steps.length);
        return steps.length >= maxSteps;
      },
      prepareStep: (step) => {
        // Takes the images out of the shared list, so the next step does not add them again. They
        // follow the step's messages, after the tool results they belong to.
        const images = toolReports.images.splice(0).map(imageMessage);
        return { messages: fitSteps([...step.messages, ...images]) };
      },
      output: lengthOnlyTextOutput(),
      repairToolCall: explainBrokenToolCall,
      providerOptions: buildProviderOptions({
        ...modelClient,
        velkrinStudioAppId: app.id,
        velkrinStudioRequestId: requestId,
        smartContextMode: isDeepContext ? "deep" : "balanced",
        files,
        versionedFiles: isDeepContext
          ? await inFolder((appPath) =>
              buildVersionedFiles({ files, chatMessages: messages, appPath }),
            )
          : undefined,
        mentionedAppsCodebases: this.#context.mentionedApps,
      }),
      abortSignal: signal,
      // Errors are read from the stream. The default would print the whole request.
      onError: () => {},
    });
    const { stream } = result;
    cancelOrphanedStreamBranch(result);
    return stream;
  }

  #showWait(until: Date | undefined): void {
    // Without a date this title would read "until undefined", but then it is not used: the empty
    // content clears the notice.
    const title = `Waiting for the provider until ${until?.toLocaleTimeString()}`;
    const reason = "It is busy, or its rate limit is reached.";
    const content = until ? formatResponseTag("status", { title, state: "pending" }, reason) : "";
    this.#turn.events.showNotice(content);
  }

  #finish(part: Extract<ModelStreamPart, { type: "finish" }>, end: CallEnd): CallEnd {
    // Both reasons must match. Other content-filter stops are treated as early ends below, which
    // keeps the text written so far.
    if (part.finishReason === "content-filter" && part.rawFinishReason === "refusal")
      return { kind: "refused" };
    // An end that is already a failure or a step limit is kept, since it says more than the finish
    // reason.
    const reason = end.kind === "finished" && describeEarlyEnd(part);
    return reason ? this.#fail(reason, part.finishReason === "length" ? "cut-off" : "failed") : end;
  }

  /**
   * Accepts a thrown error, an error part or a plain sentence, and returns the end instead of
   * throwing, so callers decide whether to try again.
   */
  #fail(error: unknown, kind: "failed" | "cut-off" = "failed"): CallEnd {
    // No later request of the chat would be shorter.
    this.#hasFullContext ||= isAboutFullContext(error);
    const { requestId } = this.#turn;
    const prefix = this.#context.isEngineEnabled ? `[Request ID: ${requestId}] ` : "";
    const { name } = this.#turn.model;
    const causes = [
      isAboutTools(error) ? needsBuildMode(name) : isAboutMissingModel(error) && modelIsGone(name),
      isAboutRefusedKey(error) && keyIsRefused,
    ];
    // Keys are redacted before the text is shortened: a cut through the middle of a key could
    // leave a piece that is no longer recognised. The limit covers this reason alone, not the
    // prefix or the causes.
    const reason = redactApiKeys(describeModelError(error)).slice(0, maxErrorLength);
    const text = prefix + [...causes, reason].filter(Boolean).join("\n\n");
    logger.error("The model call failed:", text);
    return { kind, error: `Sorry, there was an error from the AI: ${text}` };
  }
}

/** Weak models go on like this until something ends them, and each step costs more than the last. */
function repeatsItself(steps: readonly StepResult<ToolSet>[]): boolean {
  // Outputs are compared too, so the same call with a new result counts as progress. Eight steps
  // that alternate between A and B give two distinct entries and count as repetition; a third
  // distinct step among them, or only seven steps so far, does not.
  const last = steps
    .slice(-maxRepeatedSteps)
    .map(({ toolCalls, toolResults }) =>
      JSON.stringify([
        toolCalls.map(({ toolName, input }) => [toolName, input]),
        toolResults.map(({ output }) => output),
      ]),
    );
  // Who reads a long page scrolls and looks in turn. What he sees is not in these results.
  if (last.some((step) => step.includes('["browser_automation"'))) return false;
  // Two calls in turn bring no news either.
  return last.length === maxRepeatedSteps && new Set(last).size <= 2;
}

/** Not part of the tool's result, where many providers would send the image as base64 text. */
function imageMessage({ caption, ...image }: ToolImage): ModelMessage {
  return {
    role: "user",
    content: [
      { type: "text", text: caption },
      { type: "file", ...image },
    ],
  };
}
