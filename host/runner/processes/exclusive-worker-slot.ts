import type { ActivitySnapshot } from "#bridge/shared/performance-snapshot.ts";
import { withTimeLimit } from "#host/base/time-limit.ts";

export type WorkerKind = NonNullable<ActivitySnapshot["tsUtilityProcess"]>;

const stopTimeoutMs = 30_000;

/** A background process that may outlive the operation that started it. */
export interface ResidentProcess {
  kind: WorkerKind;
  /** The next operation of the same kind may use it again. */
  reusable: boolean;
  /** Identifies the process. */
  token: unknown;
  /** Ends the process and resolves after it has exited. */
  stop(): Promise<void>;
}

export interface ResidentHandle {
  /** To be called by the process's exit handler, before whatever waits for the exit continues. */
  clear(): void;
  stop(): Promise<void>;
}

interface Registration extends ResidentProcess {
  stopping?: Promise<void> | undefined;
}

/** Runs heavy background work one operation at a time, so that its memory never adds up. */
export class ExclusiveWorkerSlot {
  #lastOperation: Promise<unknown> = Promise.resolve();
  #activeKind: WorkerKind | null = null;
  #resident: Registration | null = null;

  activeOperationKind(): WorkerKind | null {
    return this.#activeKind;
  }

  runExclusive<T>(kind: WorkerKind, operation: () => Promise<T>): Promise<T> {
    const result = this.#lastOperation.then(async () => {
      this.#activeKind = kind;
      try {
        const resident = this.#resident;
        if (resident && (resident.kind !== kind || !resident.reusable || resident.stopping))
          await this.#stop(resident);
        return await operation();
      } finally {
        this.#activeKind = null;
      }
    });
    this.#lastOperation = result.catch(() => {});
    return result;
  }

  /** Called by the running operation right after it has started its process. */
  registerResidentProcess(resident: ResidentProcess): ResidentHandle {
    const { kind, token } = resident;
    if (this.#activeKind !== kind)
      throw new Error(`Cannot register a ${kind} process outside its scheduled operation`);
    if (this.#resident && this.#resident.token !== token)
      throw new Error(
        `Cannot register a ${kind} process while a ${this.#resident.kind} process is resident`,
      );
    const registration: Registration = { ...resident };
    this.#resident = registration;
    return {
      clear: () => {
        if (this.#resident === registration) this.#resident = null;
      },
      stop: () => this.#stop(registration),
    };
  }

  #stop(resident: Registration): Promise<void> {
    resident.stopping ??= this.#waitForExit(resident).catch((error: unknown) => {
      // The next operation tries again.
      resident.reusable = false;
      resident.stopping = undefined;
      throw error;
    });
    return resident.stopping;
  }

  async #waitForExit(resident: Registration): Promise<void> {
    const message = `Timed out after ${stopTimeoutMs}ms waiting for ${resident.kind} process to exit`;
    await withTimeLimit(resident.stop(), stopTimeoutMs, message);
    if (this.#resident === resident)
      throw new Error(`${resident.kind} process reported that it stopped before emitting exit`);
  }
}

export const exclusiveWorkerSlot = new ExclusiveWorkerSlot();
