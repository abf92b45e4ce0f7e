import type { WindowEndpoint } from "#host/desktop/types.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("first_prompt_creation_service");
const rememberedDecisions = 1_000;

type Cleanup = () => Promise<void>;

interface Creation {
  isCancelled?: boolean;
  /** Undoes the result, as soon as there is one. */
  cleanup?: Cleanup;
  /** Stops waiting for the end of the window. */
  release?(): void;
}

/**
 * Apps and chats that a first prompt has created and its window has not decided on yet. The window
 * keeps or cancels them; when it closes or crashes, all that it left open is undone.
 */
export class FirstPromptOperationTracker {
  readonly #undecided = new Map<string, Creation>();
  /** In the order of the decisions, so that the oldest can be forgotten. */
  readonly #decided = new Set<string>();

  /** Binds a creation to the window whose request carries its id. */
  track(operationId: string, owner: WindowEndpoint | undefined): void {
    const creation = this.#find(operationId);
    if (!owner || !creation || creation.isCancelled) return;
    creation.release?.();
    const onGone = () => this.cancelAndLog(operationId);
    const subscriptions = [owner.on("destroyed", onGone), owner.on("process-gone", onGone)];
    creation.release = () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }

  /** For the last step before there is a result. An application that quits has no time to undo one. */
  assertWanted(operationId: string): void {
    if (this.#undecided.get(operationId)?.isCancelled)
      throw new VelkrinStudioError("The window has given this up.", ErrorKind.UserCancelled);
  }

  /** The result exists now; `cleanup` undoes it, at once when the window has cancelled already. */
  async complete(operationId: string, cleanup: Cleanup): Promise<void> {
    const creation = this.#find(operationId);
    if (creation) creation.cleanup = cleanup;
    if (creation?.isCancelled) await this.cancel(operationId);
  }

  /** The result stays. */
  commit(operationId: string): void {
    this.#undecided.get(operationId)?.release?.();
    this.#undecided.delete(operationId);
    this.#decided.add(operationId);
    const [oldest] = this.#decided;
    if (this.#decided.size > rememberedDecisions && oldest) this.#decided.delete(oldest);
  }

  /** Undoes the result, or as soon as there is one. After a failure, another call tries it again. */
  async cancel(operationId: string): Promise<void> {
    const creation = this.#find(operationId);
    if (!creation) return;
    creation.isCancelled = true;
    creation.release?.();
    if (!creation.cleanup) return;
    await creation.cleanup();
    this.commit(operationId);
  }

  cancelAndLog(operationId: string): void {
    this.cancel(operationId).catch((error: unknown) =>
      logger.error(`Failed to clean up first-prompt operation ${operationId}`, error),
    );
  }

  /** Undefined once it is decided. */
  #find(operationId: string): Creation | undefined {
    if (this.#decided.has(operationId)) return undefined;
    const creation = this.#undecided.get(operationId) ?? {};
    this.#undecided.set(operationId, creation);
    return creation;
  }
}

export const firstPromptCreations = new FirstPromptOperationTracker();
