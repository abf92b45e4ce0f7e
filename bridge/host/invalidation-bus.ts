import { windowInfrastructureEvents } from "#bridge/contracts/window-infrastructure.ts";
import {
  compactRecoveryScope,
  dedupeScopes,
  invalidationScopeKey,
  type QueryInvalidationBatch,
  type QueryInvalidationMessage,
  type QueryInvalidationScope,
} from "#bridge/shared/invalidation-scopes.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import { isWindowEndpoint, safeSend } from "./broadcast.ts";
import { type WindowRegistry, windowRegistry } from "./window-registry.ts";

/** What a window that starts has to catch up on. */
export interface QueryInvalidationSync {
  currentEpoch: number;
  invalidations: QueryInvalidationBatch[];
  recoveryScopes: QueryInvalidationScope[];
}

/** Tells windows which cached data to fetch again, and lets a late window catch up. */
export class QueryInvalidationBus {
  readonly #registry: WindowRegistry;
  readonly #flushDelayMs: number;
  readonly #journalLimit: number;
  readonly #journal: QueryInvalidationBatch[] = [];
  readonly #recoveryScopes = new Map<string, QueryInvalidationScope>();
  #pending: QueryInvalidationBatch[] = [];
  #flushTimer: NodeJS.Timeout | undefined;
  #epoch = 0;
  /** Is told at once of each change. */
  onChange: (() => void) | undefined;

  constructor(
    registry: WindowRegistry,
    { flushDelayMs = 0, journalLimit = 256 }: { flushDelayMs?: number; journalLimit?: number } = {},
  ) {
    this.#registry = registry;
    this.#flushDelayMs = flushDelayMs;
    this.#journalLimit = journalLimit;
  }

  get currentEpoch(): number {
    return this.#epoch;
  }

  /** Announces the scopes to all windows, together with all others of this turn. */
  publish(
    scopes: readonly QueryInvalidationScope[],
    options: {
      /** The window whose request caused the change. */
      originEndpoint?: WindowEndpoint;
      /** What that window brings up to date by itself. */
      originHandledScopes?: readonly QueryInvalidationScope[];
    } = {},
  ): number {
    if (scopes.length === 0) return this.#epoch;
    this.onChange?.();
    const { originEndpoint, originHandledScopes = [] } = options;
    const batch: QueryInvalidationBatch = {
      epoch: ++this.#epoch,
      scopes: dedupeScopes(scopes),
      ...(isWindowEndpoint(originEndpoint) && {
        originWindowSessionId: this.#registry.ensureRegistered(originEndpoint),
        originHandledScopes: dedupeScopes(originHandledScopes),
      }),
    };
    this.#journal.push(batch);
    if (this.#journal.length > this.#journalLimit) this.#journal.shift();
    for (const scope of batch.scopes.map(compactRecoveryScope))
      this.#recoveryScopes.set(invalidationScopeKey(scope), scope);
    this.#pending.push(batch);
    this.#flushTimer ??= setTimeout(() => this.flush(), this.#flushDelayMs);
    return batch.epoch;
  }

  /** Sends what is pending now. */
  flush(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    if (this.#pending.length === 0) return;
    const message: QueryInvalidationMessage = {
      invalidations: this.#pending,
      recoveryScopes: [...this.#recoveryScopes.values()],
    };
    this.#pending = [];
    for (const endpoint of this.#registry.liveEndpoints())
      safeSend(endpoint, windowInfrastructureEvents.queryInvalidations.channel, message);
  }

  /** The batches after the given epoch, or recovery scopes where the journal no longer has them. */
  synchronize(lastSeenEpoch = this.#epoch): QueryInvalidationSync {
    const answer = { currentEpoch: this.#epoch, invalidations: [], recoveryScopes: [] };
    if (lastSeenEpoch === this.#epoch) return answer;
    const oldest = this.#journal[0]?.epoch ?? this.#epoch + 1;
    if (lastSeenEpoch < oldest - 1 || lastSeenEpoch > this.#epoch)
      return { ...answer, recoveryScopes: [...this.#recoveryScopes.values()] };
    return { ...answer, invalidations: this.#journal.filter(({ epoch }) => epoch > lastSeenEpoch) };
  }
}

export const queryInvalidationBus = new QueryInvalidationBus(windowRegistry);

/** Announces a change that happened outside a request, or on behalf of one window. */
export function publishInvalidations(
  scopes: readonly QueryInvalidationScope[],
  originEndpoint?: WindowEndpoint,
): void {
  queryInvalidationBus.publish(scopes, { originEndpoint });
}
