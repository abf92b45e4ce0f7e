import type { CommandBatch, CommandScheduler } from "#bridge/shared/state/dispatcher.ts";

/** One admitted event together with the commands that it started: what a fence waits for. */
export class Continuation {
  readonly #ended = Promise.withResolvers<void>();
  /** Ends when the event is settled and every command that it started has ended. */
  readonly settled = this.#ended.promise;
  #ticketSeen = false;
  #waiting = 0;
  #running = 0;

  observeBatch(commands: number): void {
    this.#waiting = commands;
  }

  observeCommandStart(): void {
    this.#waiting -= 1;
    this.#running += 1;
  }

  observeCommandSettlement(): void {
    this.#running -= 1;
    this.#endWhenDone();
  }

  /** Commands that have not started by now never will. */
  observeSchedulerFailure(): void {
    this.#waiting = 0;
    this.#endWhenDone();
  }

  /** An event that has no batch by now, whatever became of it, started no commands. */
  observeTicket(): void {
    this.#ticketSeen = true;
    this.#endWhenDone();
  }

  #endWhenDone(): void {
    if (this.#ticketSeen && this.#waiting === 0 && this.#running === 0) this.#ended.resolve();
  }
}

/** Lets a scheduler start the commands of an event and tells the continuation how they fare. */
export async function scheduleTracked<Command>(
  scheduler: CommandScheduler<Command>,
  batch: CommandBatch<Command>,
  run: (command: Command) => Promise<void>,
  continuation: Continuation,
): Promise<void> {
  continuation.observeBatch(batch.commands.length);
  let failed = false;
  try {
    await scheduler.schedule(batch, async (command) => {
      if (failed) return;
      continuation.observeCommandStart();
      await run(command);
      continuation.observeCommandSettlement();
    });
  } catch (error) {
    failed = true;
    continuation.observeSchedulerFailure();
    throw error;
  }
}
