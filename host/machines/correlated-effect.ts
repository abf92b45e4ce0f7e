type EffectFailure<Failure> =
  | { kind: "cancelled" }
  | { kind: "expected" | "unexpected"; failure: Failure };

/** Does the work of one type of command, and names the event for each way in which it can end. */
export interface CorrelatedEffectHandler<Command, Event, Result = unknown, Failure = unknown> {
  run(command: Command, context: { sink: EffectSink<Event>; signal: AbortSignal }): Promise<Result>;
  succeeded(command: Command, result: Result): Event;
  failed(command: Command, failure: Failure): Event;
  cancelled(command: Command): Event;
  classifyFailure(error: unknown): EffectFailure<Failure>;
}

interface EffectSink<Event> {
  send(event: Event): unknown;
}

/** Runs a command and sends exactly one event that says how it ended. */
export async function runCorrelatedEffect<Command extends { type: string }, Event>({
  command,
  handlers,
  sink,
  signal = new AbortController().signal,
  reportUnexpected,
}: {
  command: Command;
  handlers: Partial<Record<string, CorrelatedEffectHandler<Command, Event>>>;
  sink: EffectSink<Event>;
  signal?: AbortSignal;
  reportUnexpected?: (error: unknown) => void;
}): Promise<void> {
  const handler = handlers[command.type];
  if (!handler) throw new Error(`Missing correlated effect handler: ${command.type}`);

  const eventOfFailure = (error: unknown): Event => {
    const classified = handler.classifyFailure(error);
    if (classified.kind === "cancelled") return handler.cancelled(command);
    try {
      if (classified.kind === "unexpected") reportUnexpected?.(error);
    } catch {
      // The machine still has to learn that the command has ended.
    }
    return handler.failed(command, classified.failure);
  };
  const run = async (): Promise<Event> => {
    if (signal.aborted) return handler.cancelled(command);
    const result = await handler.run(command, { sink, signal });
    return signal.aborted ? handler.cancelled(command) : handler.succeeded(command, result);
  };
  sink.send(await run().catch(eventOfFailure));
}
