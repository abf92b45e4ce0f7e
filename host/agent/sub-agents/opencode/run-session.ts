/*
 * Carries out one subtask as a session of the shared runtime and turns its events into a result.
 * The runner lends the runtime the subtask's model behind a masking layer, creates a session and
 * reads events until the execution ends. A `SessionLog` filled on the way settles whether a result
 * or an error comes out, and whether that error lets the built-in loop take over. The event loop
 * also answers permission questions, and keeps an approved edit or command inside the caller's
 * guard until its tool reports an end.
 */
import { wrapLanguageModel } from "ai";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { Subtask, SubtaskResult } from "../subtask.ts";
import { findSecretsToMask } from "./mask-results.ts";
import type { OpenCodeEvent, OpenCodePermissionQuestion, OpenCodeRuntime } from "./module.ts";
import { buildOpenCodePermissions, type OpenCodeScope } from "./permissions.ts";
import { SessionLog } from "./session-log.ts";
import { getOpenCodeRuntime } from "./shared-runtime.ts";

/**
 * The loop ends normally only at one of the three `session.execution.` types, and a
 * `permission.asked` needs an answer, so leaving one of these out could keep a session waiting.
 */
const eventTypes: OpenCodeEvent["type"][] = [
  "session.text.delta",
  "session.text.ended",
  "session.tool.input.started",
  "session.tool.called",
  "session.tool.success",
  "session.tool.failed",
  "session.step.ended",
  "session.execution.succeeded",
  "session.execution.failed",
  "session.execution.interrupted",
  "permission.asked",
];

export class OpenCodeRuntimeError extends Error {
  override readonly name = "OpenCodeRuntimeError";
  /** Nothing has happened yet, so the built-in loop may run the subtask instead. */
  readonly safeToFallback: boolean;

  constructor(message: string, safeToFallback: boolean) {
    super(message);
    this.safeToFallback = safeToFallback;
  }
}

export interface OpenCodeSubtask extends Subtask, OpenCodeScope {
  /**
   * A `false` is passed on as a rejection and also rules out the built-in loop.
   */
  requestConsent(question: OpenCodePermissionQuestion): Promise<boolean>;
  /** Runs an edit of these files while nobody else changes any. */
  changeFiles(files: string[], edit: () => Promise<void>): Promise<void>;
  /** For a command, which may change any file. */
  runCommand(command: () => Promise<void>): Promise<void>;
}

/**
 * For interrupts and cleanup, whose own failure must not hide the real outcome.
 */
const ignore = () => {};

/** Runs a subtask as one session. Fails only with an `OpenCodeRuntimeError`. */
export async function runOpenCodeSubtask(subtask: OpenCodeSubtask): Promise<SubtaskResult> {
  const { abortSignal, maxSteps } = subtask;
  const { runtime, models } = await getOpenCodeRuntime().catch((error: unknown) => {
    throw new OpenCodeRuntimeError(`OpenCode host failed to start: ${errorMessage(error)}`, true);
  });
  // Declared outside the `try` because the `catch` reads what has happened so far.
  const log = new SessionLog();
  try {
    const readMask = await findSecretsToMask(subtask.workspacePath);
    const model = wrapLanguageModel({
      model: subtask.model,
      middleware: {
        // Applies to each model call of the session. `callSettings` follow `params` to override
        // the limits the runtime chose, and `prompt` comes last so that the masked tool messages
        // win.
        transformParams: async ({ params }) => {
          const mask = await readMask();
          const prompt = params.prompt.map((one) => (one.role === "tool" ? mask(one) : one));
          return { ...params, ...subtask.callSettings, prompt };
        },
      },
    });
    await models.withSlot(model, abortSignal, async (slot) => {
      const { id: sessionID } = await runtime.createSession({
        agent: "build",
        model: slot,
        location: { directory: subtask.workspacePath },
        permissions: buildOpenCodePermissions(subtask),
        metadata: { owner: "morvint", runtime: "opencode" },
      });
      try {
        await execute(runtime, sessionID, subtask, log, readMask);
      } finally {
        await runtime.removeSession({ sessionID }).catch(ignore);
      }
    });
    if (log.failure !== undefined) throw new Error(`OpenCode execution failed: ${log.failure}`);
    // The order matters. A session stopped at its limit still has a partial result to give, even
    // if a cancel came meanwhile. The abort check then catches an interrupted session that left no
    // failure and would otherwise pass for a finished one.
    if (log.steps >= maxSteps) return log.toResult(maxSteps);
    abortSignal.throwIfAborted();
    return log.toResult(undefined);
  } catch (error) {
    // Whatever error an abort leads to, a cancelled subtask must not be started over by the
    // built-in loop.
    if (abortSignal.aborted)
      throw new OpenCodeRuntimeError("OpenCode execution was aborted", false);
    throw new OpenCodeRuntimeError(errorMessage(error), !log.hasConsequences);
  }
}

async function execute(
  runtime: OpenCodeRuntime,
  sessionID: string,
  subtask: OpenCodeSubtask,
  log: SessionLog,
  readMask: Awaited<ReturnType<typeof findSecretsToMask>>,
): Promise<void> {
  const { abortSignal } = subtask;
  abortSignal.throwIfAborted();
  // Iterated by hand, since `for await` would ask for the first event only after the prompt had
  // been sent.
  const events = runtime.subscribe(eventTypes)[Symbol.asyncIterator]();
  // Asking opens the subscription; without it the prompt's first events would be lost.
  let next = events.next();
  const interrupt = () => runtime.interrupt({ sessionID }).catch(ignore);
  const onAbort = () => void interrupt();
  // Settled when the event loop ends in whatever way. It releases an edit or command whose tool
  // event never arrives and which would otherwise keep its guard.
  const over = Promise.withResolvers<void>();
  /** Ends the edit or the command that runs. */
  const ends: Partial<Record<string, () => void>> = {};
  try {
    const text = `${subtask.systemPrompt}\n\n--- ASSIGNED SUBTASK ---\n${subtask.prompt}`;
    await runtime.prompt({ sessionID, text });
    // Only now is there an execution to interrupt.
    if (abortSignal.aborted) onAbort();
    // No `await` lies between the check above and this listener, so an abort can't fall between
    // them unnoticed.
    abortSignal.addEventListener("abort", onAbort);

    for (; ; next = events.next()) {
      const { done, value: event } = await next;
      if (done) throw new Error("OpenCode ended its events before the execution");
      // The runtime is shared by the whole process, so events of other sessions may arrive here
      // too.
      if (event.data.sessionID !== sessionID) continue;
      // Masked in place before `record`, so the previews in the log are made from masked content.
      if ("content" in event.data && event.data.content)
        event.data.content = (await readMask())(event.data.content);
      log.record(event);
      if (event.type.startsWith("session.execution.")) return;
      if (event.type === "session.step.ended") {
        const { input: inputTokens, output: outputTokens } = event.data.tokens;
        subtask.onTokensUsed({ inputTokens, outputTokens });
        // The loop keeps reading after the interrupt, until an execution event ends it.
        if (log.steps >= subtask.maxSteps) await interrupt();
      }
      if (event.type === "permission.asked") {
        const isAllowed = await subtask.requestConsent(event.data);
        if (!isAllowed) log.hasConsequences = true;
        const reply = (decision: "once" | "reject") =>
          runtime.replyToPermission({ sessionID, requestID: event.data.id, decision });
        const { action, resources } = event.data;
        if (isAllowed && (action === "edit" || action === "shell")) {
          const work = async () => {
            // The resolver is stored before the reply goes out, because the tool may finish as
            // soon as it is allowed to run.
            const ended = new Promise<void>((resolve) => (ends[action] = resolve));
            await reply("once");
            await Promise.race([ended, over.promise]);
          };
          // Not awaited: its end is one of the next events.
          const change =
            action === "edit" ? subtask.changeFiles(resources, work) : subtask.runCommand(work);
          // If the guard fails, the question may still be open, and the session would wait for an
          // answer; a rejection lets it go on.
          change.catch(() => reply("reject").catch(ignore));
        } else await reply(isAllowed ? "once" : "reject");
      }
      // "none" has no entry, so nothing is called. Resolving the same promise again has no effect.
      ends[actionEndedBy(event, log)]?.();
    }
  } finally {
    abortSignal.removeEventListener("abort", onAbort);
    over.resolve();
    // Not awaited: closing waits behind a request for an event that may never come.
    next.catch(ignore);
    events.return?.().catch(ignore);
  }
}

/**
 * Names the kind of guarded work that a tool's end finishes, whether it succeeded or failed. What
 * is neither a known reading tool nor a shell counts as an edit: `bash` gives "shell", `grep`
 * gives "none", and `write` or `unknown` gives "edit".
 */
function actionEndedBy({ type, data }: OpenCodeEvent, log: SessionLog): string {
  if (type !== "session.tool.success" && type !== "session.tool.failed") return "none";
  const tool = log.toolOf(data.id);
  if (/^(read|glob|grep|list)$/.test(tool)) return "none";
  return /^(shell|bash)$/.test(tool) ? "shell" : "edit";
}
