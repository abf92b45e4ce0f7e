/** The era of a key: work of an earlier one can't touch a later one. Compared by identity. */
export interface GateGeneration {
  readonly ordinal: number;
}

export type FencePhase = "draining" | "sealed" | "committed";

/** Decides which events may still come in while a fence waits for the admitted work. */
export type DrainPolicy = (event: unknown) => boolean;

/** Closes one key for a destructive step. A fence that is over ignores every call. */
export interface KeyFence {
  readonly generation: GateGeneration;
  /** Ends when all admitted work has ended; from then on nothing comes in. */
  seal(): Promise<void>;
  /** After this, the fence can only be released. */
  commit(): boolean;
  /** Reopens the key without the destructive step. */
  abort(): boolean;
  /** Reopens the key after it. */
  release(): boolean;
}

type GateErrorCode =
  | "fence-active"
  | "create-blocked"
  | "dispatch-blocked"
  | "stale-generation"
  | "gate-disposed"
  | "invalid-fence-transition";

export class KeyedAdmissionGateError extends Error {
  override readonly name = "KeyedAdmissionGateError";
  readonly code: GateErrorCode;

  constructor(code: GateErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

interface Fence {
  phase: FencePhase;
  readonly previousGeneration: GateGeneration;
  readonly allowDuringDrain: DrainPolicy;
  sealing: PromiseWithResolvers<void> | null;
}

interface Entry {
  generation: GateGeneration;
  /** Work that was admitted and has not ended. */
  readonly active: Set<object>;
  fence: Fence | null;
}

const stale = (message: string) => new KeyedAdmissionGateError("stale-generation", message);
const blocked = (message: string, options?: ErrorOptions) =>
  new KeyedAdmissionGateError("dispatch-blocked", message, options);
const invalid = (message: string) =>
  new KeyedAdmissionGateError("invalid-fence-transition", message);

/** Decides, key by key, what may still come in, and knows the work that is under way. */
export class KeyedAdmissionGate {
  readonly #entries = new Map<unknown, Entry>();
  #lastOrdinal = 1;
  readonly #defaultGeneration: GateGeneration = { ordinal: 1 };
  #disposed = false;

  captureGeneration(key: unknown): GateGeneration {
    this.#assertOpen();
    return this.#generationOf(key);
  }

  isGenerationCurrent(key: unknown, generation: GateGeneration): boolean {
    return !this.#disposed && this.#generationOf(key) === generation;
  }

  /** Throws unless an actor may be made for the key. */
  assertCreateAllowed(key: unknown, generation = this.captureGeneration(key)): void {
    this.#assertCurrent(key, generation);
    const fence = this.#entries.get(key)?.fence;
    if (fence)
      throw new KeyedAdmissionGateError(
        "create-blocked",
        `Creation is blocked while the key is ${fence.phase}`,
      );
  }

  /** Throws unless somebody who comes from outside may send the event. */
  assertDispatchAllowed(
    key: unknown,
    event: unknown,
    generation = this.captureGeneration(key),
  ): void {
    this.#assertCurrent(key, generation);
    const fence = this.#entries.get(key)?.fence;
    if (!fence || (fence.phase === "draining" && allows(fence, event))) return;
    throw blocked(`Dispatch is blocked while the key is ${fence.phase}`);
  }

  /** Throws unless work that began under `captured` may report back. */
  assertCapturedDispatchAllowed(key: unknown, event: unknown, captured: GateGeneration): void {
    this.#assertOpen();
    const fence = this.#entries.get(key)?.fence;
    if (fence?.phase !== "draining" || fence.previousGeneration !== captured) {
      this.assertDispatchAllowed(key, event, captured);
    } else if (!allows(fence, event)) {
      throw blocked("The captured producer event is not allowed while draining");
    }
  }

  /** Runs work that a fence of the key has to wait for. Refuses at once, not by the promise. */
  trackCaptured<T>(key: unknown, generation: GateGeneration, work: () => Promise<T>): Promise<T> {
    this.#assertTrackingAllowed(key, generation);
    return this.#follow(key, work);
  }

  async #follow<T>(key: unknown, work: () => Promise<T>): Promise<T> {
    const entry = this.#ensureEntry(key);
    const continuation = {};
    entry.active.add(continuation);
    try {
      return await work();
    } finally {
      entry.active.delete(continuation);
      sealWhenIdle(entry);
      this.#dropIfPlain(key, entry);
    }
  }

  beginFence(key: unknown, allowDuringDrain: DrainPolicy): KeyFence {
    this.#assertOpen();
    const entry = this.#ensureEntry(key);
    if (entry.fence)
      throw new KeyedAdmissionGateError("fence-active", "A fence is already active for this key");
    const fence: Fence = {
      phase: "draining",
      previousGeneration: entry.generation,
      allowDuringDrain,
      sealing: null,
    };
    entry.fence = fence;
    entry.generation = this.#nextGeneration();

    const isOver = () => entry.fence !== fence;
    const reopen = () => {
      entry.fence = null;
      entry.generation = this.#nextGeneration();
      return true;
    };
    return {
      generation: entry.generation,
      seal: async () => {
        if (isOver()) return;
        if (fence.phase === "committed") throw invalid("A committed fence cannot be sealed again");
        fence.sealing ??= Promise.withResolvers();
        sealWhenIdle(entry);
        await fence.sealing.promise;
      },
      commit: () => {
        if (isOver()) return false;
        if (fence.phase === "draining")
          throw invalid("A fence must finish sealing before it can commit");
        fence.phase = "committed";
        return true;
      },
      abort: () => {
        if (isOver()) return false;
        if (fence.phase === "committed") throw invalid("A committed fence cannot abort");
        if (fence.phase === "draining" && fence.sealing)
          throw invalid("A fence cannot abort while sealing is in progress");
        return reopen();
      },
      release: () => {
        if (isOver()) return false;
        if (fence.phase !== "committed") throw invalid("Only a committed fence can be released");
        return reopen();
      },
    };
  }

  inspect(key: unknown): {
    phase: FencePhase | "open";
    generation: GateGeneration;
    trackedContinuations: number;
  } {
    const entry = this.#entries.get(key);
    return {
      phase: entry?.fence?.phase ?? "open",
      generation: this.#generationOf(key),
      trackedContinuations: entry?.active.size ?? 0,
    };
  }

  dispose(): void {
    this.#disposed = true;
    for (const { fence } of this.#entries.values())
      if (fence?.phase === "draining")
        fence.sealing?.reject(
          new KeyedAdmissionGateError(
            "gate-disposed",
            "The admission gate was disposed while the fence was sealing",
          ),
        );
    for (const entry of this.#entries.values()) entry.fence = null;
    this.#entries.clear();
  }

  #assertOpen(): void {
    if (this.#disposed)
      throw new KeyedAdmissionGateError("gate-disposed", "The keyed admission gate is disposed");
  }

  #assertTrackingAllowed(key: unknown, generation: GateGeneration): void {
    this.#assertOpen();
    const fence = this.#entries.get(key)?.fence;
    const current = this.#generationOf(key) === generation;
    const admitted = current || fence?.previousGeneration === generation;
    if (admitted && (!fence || fence.phase === "draining")) return;
    const message = "The continuation generation is no longer admitted";
    throw current ? blocked(message) : stale(message);
  }

  #assertCurrent(key: unknown, generation: GateGeneration): void {
    this.#assertOpen();
    if (this.#generationOf(key) !== generation)
      throw stale("The keyed admission generation changed");
  }

  #generationOf(key: unknown): GateGeneration {
    return this.#entries.get(key)?.generation ?? this.#defaultGeneration;
  }

  #nextGeneration(): GateGeneration {
    return { ordinal: ++this.#lastOrdinal };
  }

  #ensureEntry(key: unknown): Entry {
    const known = this.#entries.get(key);
    if (known) return known;
    const entry: Entry = { generation: this.#defaultGeneration, active: new Set(), fence: null };
    this.#entries.set(key, entry);
    return entry;
  }

  /** Most keys are never fenced: nothing is kept of them while nothing is under way. */
  #dropIfPlain(key: unknown, entry: Entry): void {
    const plain = !entry.fence && entry.generation === this.#defaultGeneration;
    if (plain && entry.active.size === 0 && this.#entries.get(key) === entry)
      this.#entries.delete(key);
  }
}

function allows(fence: Fence, event: unknown): boolean {
  let allowed: boolean;
  try {
    allowed = fence.allowDuringDrain(event);
  } catch (error) {
    throw blocked("The drain admission policy failed", { cause: error });
  }
  if (fence.phase !== "draining")
    throw stale("The keyed admission fence changed during drain admission");
  return allowed;
}

function sealWhenIdle({ fence, active }: Entry): void {
  if (fence?.phase !== "draining" || !fence.sealing || active.size > 0) return;
  fence.phase = "sealed";
  fence.sealing.resolve();
}
