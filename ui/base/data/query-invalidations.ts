import { hashKey, type QueryClient, type QueryFilters, type QueryKey } from "@tanstack/react-query";
import type { WindowBootstrap } from "#bridge/contracts/window-infrastructure.ts";
import {
  dedupeScopes,
  invalidationScopeKey,
  type QueryInvalidationBatch,
  type QueryInvalidationMessage,
  type QueryInvalidationScope,
} from "#bridge/shared/invalidation-scopes.ts";
import type { IpcClient } from "#bridge/window/ipc-client.ts";
import { queryKeysForScope } from "./scope-keys.ts";

/** Marks cached data stale in the order in which the host announced its changes. */
export class QueryInvalidationConsumer {
  readonly #queryClient: QueryClient;
  readonly #windowSessionId: string;
  #lastEpoch = 0;

  constructor(queryClient: QueryClient, windowSessionId: string) {
    this.#queryClient = queryClient;
    this.#windowSessionId = windowSessionId;
  }

  epoch(): number {
    return this.#lastEpoch;
  }

  /** A window that opens late gets many batches at once, and must not ask for its data as often. */
  consume({ invalidations, recoveryScopes }: QueryInvalidationMessage): void {
    const changed: QueryInvalidationScope[] = [];
    for (const batch of invalidations) {
      if (batch.epoch <= this.#lastEpoch) continue;
      const isAfterGap = this.#lastEpoch !== 0 && batch.epoch !== this.#lastEpoch + 1;
      if (isAfterGap) changed.push(...recoveryScopes);
      changed.push(...this.#scopesFor(batch));
      this.#lastEpoch = batch.epoch;
    }
    this.invalidateScopes(changed);
  }

  /** Catches up with what the host announced while this window was not listening. */
  recover({
    currentQueryInvalidationEpoch: epoch,
    missedInvalidations,
    recoveryScopes,
  }: Pick<
    WindowBootstrap,
    "currentQueryInvalidationEpoch" | "missedInvalidations" | "recoveryScopes"
  >): void {
    if (recoveryScopes.length > 0) {
      this.invalidateScopes(recoveryScopes);
      this.#lastEpoch = epoch;
    } else {
      this.consume({ invalidations: missedInvalidations, recoveryScopes: [] });
      this.#lastEpoch = Math.max(this.#lastEpoch, epoch);
    }
  }

  /** What this window changed and updated by itself is not fetched again. */
  #scopesFor(batch: QueryInvalidationBatch): QueryInvalidationScope[] {
    const isOwn = batch.originWindowSessionId === this.#windowSessionId;
    const handled = new Set(isOwn ? batch.originHandledScopes?.map(invalidationScopeKey) : []);
    return batch.scopes.filter((scope) => !handled.has(invalidationScopeKey(scope)));
  }

  invalidateScopes(scopes: readonly QueryInvalidationScope[]): void {
    const stale = new Map<string, QueryKey>();
    for (const scope of dedupeScopes(scopes))
      for (const queryKey of queryKeysForScope(scope))
        // Nothing repeats a type check by itself, and its old report would pass for one of the new files.
        if (scope.family === "problems")
          void this.#queryClient.resetQueries({ queryKey, fetchStatus: "idle" });
        else stale.set(hashKey(queryKey), queryKey);
    for (const queryKey of stale.values()) this.#invalidate({ queryKey });
  }

  #invalidate(changed: QueryFilters): void {
    const underWay = this.#queryClient
      .getQueryCache()
      .findAll({ ...changed, fetchStatus: "fetching" })
      .filter((query) => !query.isActive() || query.state.data === undefined);
    void this.#queryClient.invalidateQueries(changed);
    // A query under way goes on, and its answer, maybe older than the change, would count as new.
    for (const { promise, queryKey } of underWay) {
      const askAgain = () => this.#queryClient.invalidateQueries({ queryKey, exact: true });
      promise?.then(askAgain, () => {});
    }
  }
}

/** How far each cache has come, so that a new subscription asks only for what is missing. */
const consumedEpochs = new WeakMap<QueryClient, number>();

interface RetryOptions {
  initialDelayMs?: number;
  maxDelayMs?: number;
}

/** Keeps a cache in step with the host until the returned function is called. */
export function subscribeQueryInvalidations(
  ipcClient: IpcClient,
  queryClient: QueryClient,
  { initialDelayMs = 250, maxDelayMs = 5000 }: RetryOptions = {},
): () => void {
  let consumer: QueryInvalidationConsumer | undefined;
  let buffer: QueryInvalidationMessage[] = [];
  let delayMs = initialDelayMs;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let isDisposed = false;

  const storeEpoch = () => {
    if (consumer) consumedEpochs.set(queryClient, consumer.epoch());
  };
  // Listening begins before the question, so that nothing falls between question and answer.
  const unsubscribe = ipcClient.events.windowInfrastructure.onQueryInvalidations((message) => {
    if (consumer) consumer.consume(message);
    else buffer.push(message);
    storeEpoch();
  });

  const attempt = async () => {
    try {
      const answer = await ipcClient.windowInfrastructure.bootstrap({
        lastSeenQueryInvalidationEpoch: consumedEpochs.get(queryClient) ?? 0,
      });
      if (isDisposed) return;
      consumer = new QueryInvalidationConsumer(queryClient, answer.windowSessionId);
      consumer.recover(answer);
      for (const message of buffer) consumer.consume(message);
      storeEpoch();
    } catch (error) {
      if (isDisposed) return;
      console.error("Failed to bootstrap window infrastructure", error);
      retry = setTimeout(() => void attempt(), delayMs);
      delayMs = Math.min(delayMs * 2, maxDelayMs);
    }
    // After a failure too: the next answer holds what came meanwhile.
    buffer = [];
  };
  void attempt();

  return () => {
    isDisposed = true;
    clearTimeout(retry);
    storeEpoch();
    unsubscribe();
  };
}
