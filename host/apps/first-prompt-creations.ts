import type { WindowEndpoint } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("first_prompt_creation_service");
const rememberedDecisions = 1_000;

type Cleanup = () => Promise<void>;

interface Binding {
  operationIds: Set<string>;
  unsubscribe(): void;
}

/**
 * Apps and chats that a first prompt has created and its window has not decided on yet. The window
 * keeps or cancels them; when it closes or crashes, all that it left open is undone.
 */
export class FirstPromptOperationTracker {
  readonly #entries = new Map<string, { cancelled: boolean; cleanup?: Cleanup }>();
  /** In the order of the decisions, so that the oldest can be forgotten. */
  readonly #decided = new Set<string>();
  readonly #bindings = new Map<WindowEndpoint, Binding>();
  readonly #owners = new Map<string, WindowEndpoint>();

  /** Binds a creation to the window whose request carries its id. */
  track(operationId: string, owner: WindowEndpoint | undefined): void {
    if (!owner || this.#decided.has(operationId) || this.#entries.get(operationId)?.cancelled)
      return;
    this.#release(operationId);
    const binding = this.#bindings.get(owner) ?? this.#bind(owner);
    binding.operationIds.add(operationId);
    this.#owners.set(operationId, owner);
  }

  /** The result exists now; `cleanup` undoes it, at once when the window has cancelled already. */
  async complete(operationId: string, cleanup: Cleanup): Promise<void> {
    if (this.#decided.has(operationId)) return;
    const cancelled = this.#entries.get(operationId)?.cancelled ?? false;
    this.#entries.set(operationId, { cancelled, cleanup });
    if (cancelled) await this.#undo(operationId, cleanup);
  }

  /** The result stays. */
  commit(operationId: string): void {
    this.#entries.delete(operationId);
    this.#release(operationId);
    this.#decided.add(operationId);
    const [oldest] = this.#decided;
    if (this.#decided.size > rememberedDecisions && oldest) this.#decided.delete(oldest);
  }

  /** Undoes the result, or as soon as there is one. */
  async cancel(operationId: string): Promise<void> {
    if (this.#decided.has(operationId)) return;
    this.#release(operationId);
    const cleanup = this.#entries.get(operationId)?.cleanup;
    this.#entries.set(operationId, { cancelled: true, ...(cleanup && { cleanup }) });
    if (cleanup) await this.#undo(operationId, cleanup);
  }

  /** A failed clean-up stays undecided: a later cancellation tries it again. */
  async #undo(operationId: string, cleanup: Cleanup): Promise<void> {
    await cleanup();
    this.commit(operationId);
  }

  #bind(owner: WindowEndpoint): Binding {
    const onGone = () => {
      const operationIds = [...(this.#bindings.get(owner)?.operationIds ?? [])];
      for (const operationId of operationIds) this.cancelAndLog(operationId);
    };
    const subscriptions = [owner.on("destroyed", onGone), owner.on("process-gone", onGone)];
    const binding: Binding = {
      operationIds: new Set(),
      unsubscribe: () => {
        for (const unsubscribe of subscriptions) unsubscribe();
      },
    };
    this.#bindings.set(owner, binding);
    return binding;
  }

  cancelAndLog(operationId: string): void {
    this.cancel(operationId).catch((error: unknown) =>
      logger.error(`Failed to clean up first-prompt operation ${operationId}`, error),
    );
  }

  #release(operationId: string): void {
    const owner = this.#owners.get(operationId);
    const binding = owner && this.#bindings.get(owner);
    this.#owners.delete(operationId);
    if (!binding) return;
    binding.operationIds.delete(operationId);
    if (binding.operationIds.size > 0) return;
    binding.unsubscribe();
    this.#bindings.delete(owner);
  }
}

export const firstPromptCreations = new FirstPromptOperationTracker();
