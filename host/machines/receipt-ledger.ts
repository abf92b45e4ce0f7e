import type { Clock } from "#bridge/shared/state/clock.ts";

export interface PendingReceiptLedgerOptions<Result> {
  clock: Pick<Clock, "now">;
  /** Entries whose work has not ended. */
  maxPendingEntries: number;
  maxSettledEntries: number;
  settledRetentionMs: number;
  /** How receipts end that still wait when the ledger is disposed. */
  disposal:
    | { kind: "resolve"; value(entry: ReceiptIdentity): Result }
    | { kind: "reject"; error(entry: ReceiptIdentity): unknown };
}

interface ReceiptIdentity {
  scope: string;
  messageId: string;
  /** Stands for the content of the request. */
  fingerprint: string;
}

export interface ReceiptClaim<Result> extends ReceiptIdentity {
  /** Begins the work; called for the first claim only. */
  start(): Result | Promise<Result>;
  /** Default: a result is kept, so that a repeated request finds it. */
  retention?(settlement: PromiseSettledResult<Result>): "remove" | "retain";
}

export type ReceiptClaimResult<Result> =
  | { kind: "fresh"; receipt: Promise<Result> }
  | { kind: "duplicate"; receipt: Promise<Result>; state: "pending" | "settled" }
  | { kind: "conflict" | "capacity-rejected" | "disposed" };

interface Entry<Result> extends ReceiptIdentity {
  readonly end: PromiseWithResolvers<Result>;
  /** When the work ended. */
  settledAt: number | null;
}

/** Does the work of a request once, however often the request comes, and gives all one receipt. */
export class PendingReceiptLedger<Result> {
  readonly #options: PendingReceiptLedgerOptions<Result>;
  readonly #pending = new Map<string, Entry<Result>>();
  /** The oldest settlement first. */
  readonly #settled = new Map<string, Entry<Result>>();
  #disposed = false;

  constructor(options: PendingReceiptLedgerOptions<Result>) {
    const { maxPendingEntries, maxSettledEntries, settledRetentionMs } = options;
    const valid =
      Number.isInteger(maxPendingEntries) &&
      Number.isInteger(maxSettledEntries) &&
      Number.isFinite(settledRetentionMs) &&
      Math.min(maxPendingEntries, maxSettledEntries, settledRetentionMs) >= 0;
    if (!valid) throw new Error("Pending receipt ledger limits must be non-negative");
    this.#options = options;
  }

  claim({ start, retention, ...identity }: ReceiptClaim<Result>): ReceiptClaimResult<Result> {
    if (this.#disposed) return { kind: "disposed" };
    this.#forgetExpired();
    const address = addressOf(identity);
    const known = this.#pending.get(address) ?? this.#settled.get(address);
    if (known) {
      if (known.fingerprint !== identity.fingerprint) return { kind: "conflict" };
      const state = known.settledAt === null ? "pending" : "settled";
      return { kind: "duplicate", receipt: known.end.promise, state };
    }
    if (this.#pending.size >= this.#options.maxPendingEntries) return { kind: "capacity-rejected" };

    const entry: Entry<Result> = { ...identity, end: Promise.withResolvers(), settledAt: null };
    // Stored first, so that a claim from inside `start` finds it.
    this.#pending.set(address, entry);
    void this.#run(address, entry, start, retention);
    return { kind: "fresh", receipt: entry.end.promise };
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    const { disposal } = this.#options;
    const pending = [...this.#pending.values()];
    this.#pending.clear();
    this.#settled.clear();
    for (const entry of pending) {
      try {
        if (disposal.kind === "resolve") entry.end.resolve(disposal.value(entry));
        else entry.end.reject(disposal.error(entry));
      } catch (error) {
        entry.end.reject(error);
      }
    }
  }

  async #run(
    address: string,
    entry: Entry<Result>,
    start: ReceiptClaim<Result>["start"],
    retention: ReceiptClaim<Result>["retention"],
  ): Promise<void> {
    const [settlement] = await Promise.allSettled([(async () => start())()]);
    // Gone when the ledger was disposed meanwhile.
    if (!this.#pending.delete(address)) return;
    if (settlement.status === "fulfilled") entry.end.resolve(settlement.value);
    else entry.end.reject(settlement.reason);
    if (!isKept(retention, settlement)) return;
    entry.settledAt = this.#options.clock.now();
    this.#settled.set(address, entry);
    for (const oldest of this.#settled.keys()) {
      if (this.#settled.size <= this.#options.maxSettledEntries) break;
      this.#settled.delete(oldest);
    }
  }

  #forgetExpired(): void {
    const expired = this.#options.clock.now() - this.#options.settledRetentionMs;
    for (const [address, { settledAt }] of this.#settled)
      if (settledAt !== null && settledAt <= expired) this.#settled.delete(address);
  }
}

/** A rule that fails keeps nothing. */
function isKept<Result>(
  retention: ReceiptClaim<Result>["retention"],
  settlement: PromiseSettledResult<Result>,
): boolean {
  try {
    return retention?.(settlement) !== "remove";
  } catch {
    return false;
  }
}

function addressOf({ scope, messageId }: Pick<ReceiptIdentity, "scope" | "messageId">): string {
  return JSON.stringify([scope, messageId]);
}
