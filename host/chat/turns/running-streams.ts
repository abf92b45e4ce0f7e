import type { AgentTodo } from "#bridge/contracts/agent.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("chat_stream_handlers");

/** A turn from its first step to the end of its clean-up. */
export interface RunningStream {
  readonly chatId: number;
  readonly signal: AbortSignal;
  /** Set once the turn is past the holds that keep turns from starting. */
  startedInAppId?: number;
  /** Stores the part of the answer that windows have received and the database has not. */
  saveAnswer?(): void;
  /** What windows show beside the answer, such as that a provider lets it wait. */
  notice?(): string;
  todos?(): AgentTodo[];
  /** Returns false unless the turn is still writing that message. */
  editAnswer?(messageId: number, edit: (text: string) => string): boolean;
  /** The turn will write nothing more. */
  finish(): void;
}

const running = new Map<RunningStream, { controller: AbortController; finished: Promise<void> }>();

export function beginStream(chatId: number): RunningStream {
  const controller = new AbortController();
  const { promise: finished, resolve } = Promise.withResolvers<void>();
  const stream: RunningStream = {
    chatId,
    signal: controller.signal,
    finish() {
      running.delete(stream);
      resolve();
    },
  };
  running.set(stream, { controller, finished });
  return stream;
}

export function streamsOfChat(chatId: number): RunningStream[] {
  return [...running.keys()].filter((stream) => stream.chatId === chatId);
}

/**
 * Refuses what puts other files in place of those on which an answer works: it would go on with these, and its
 * changes would belong to another branch or to none. `action` completes the sentence "Cannot ...".
 */
export function assertNoAnswerBegun(appId: number, action: string): void {
  if ([...running.keys()].some((stream) => stream.startedInAppId === appId))
    throw preconditionError(
      `Cannot ${action} while an answer is being written. Stop it or wait for its end.`,
    );
}

export function activeChatStreamCount(): number {
  return new Set([...running.keys()].map(({ chatId }) => chatId)).size;
}

// Each of these resolves once the aborted turns have stored their partial answers, and returns
// whether there were any.

export const abortChatStreams = (chatId: number) => abort((stream) => stream.chatId === chatId);

/** Leaves the turns that still wait behind a hold. */
export const abortStartedAppChatStreams = (appId: number) =>
  abort((stream) => stream.startedInAppId === appId);

const hostEnds = new DOMException("The application ends.", "AbortError");

/** As the application ends: the user wants that, and not the end of the answers. */
export const interruptAllChatStreams = () => abort(() => true, hostEnds);

/** Whether a turn was aborted only because the application ends. */
export const isInterrupted = ({ reason }: AbortSignal) => reason === hostEnds;

async function abort(
  matches: (stream: RunningStream) => boolean,
  reason?: DOMException,
): Promise<boolean> {
  const aborted = [...running].filter(([stream]) => matches(stream));
  for (const [{ chatId }, { controller }] of aborted) {
    controller.abort(reason);
    logger.info(`Aborted a stream for chat ${chatId}`);
  }
  await Promise.all(aborted.map(([, { finished }]) => finished));
  return aborted.length > 0;
}
