import {
  type TransferredChatTab,
  windowInfrastructureEvents,
} from "#bridge/contracts/window-infrastructure.ts";
import { type WindowRegistry, windowRegistry } from "#bridge/host/window-registry.ts";
import {
  conflictError,
  ErrorKind,
  preconditionError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import type { ChatTabTransferPayload } from "#bridge/shared/window-sessions.ts";

const lifetimeMs = 60_000;
const beginWaitMs = 1_000;
const sourceReceiptWaitMs = 5_000;
const most = 100;

interface PendingChatTabTransfer {
  payload: ChatTabTransferPayload;
  sourceWindowSessionId: string;
  /** The window that adopted the tab; the others are refused. */
  destinationWindowSessionId?: string;
  expiryTimer?: NodeJS.Timeout;
  /** From the destination's acknowledgement on. */
  sourceRemoval?: PromiseWithResolvers<void> & { receiptTimer: NodeJS.Timeout };
}

/**
 * Moves chat tabs between windows. The source closes its tab only after the destination has
 * installed the copy, so that the tab is never lost.
 */
export class ChatTabTransferCoordinator {
  readonly #registry: WindowRegistry;
  readonly #pending = new Map<string, PendingChatTabTransfer>();
  readonly #beginWaiters = new Set<{ transferId: string; wake(): void }>();

  constructor(registry: WindowRegistry) {
    this.#registry = registry;
  }

  /** The source offers a tab; an offer of the same tab that nobody adopted is dropped. */
  begin(transferId: string, sourceWindowSessionId: string, payload: ChatTabTransferPayload): void {
    if (this.#pending.has(transferId))
      throw conflictError("This tab transfer identifier is already in use");
    for (const [earlierId, earlier] of this.#pending) {
      if (earlier.sourceWindowSessionId !== sourceWindowSessionId) continue;
      if (earlier.payload.tabInstanceId !== payload.tabInstanceId) continue;
      if (earlier.destinationWindowSessionId)
        throw conflictError("This tab is already being transferred");
      this.#delete(earlierId);
    }
    if (this.#pending.size >= most) throw preconditionError("Too many tab transfers are pending");
    this.#pending.set(transferId, { payload, sourceWindowSessionId });
    this.#expireLater(transferId);
    for (const waiter of this.#beginWaiters) if (waiter.transferId === transferId) waiter.wake();
  }

  /** The destination takes the tab; it may be notified of the transfer a little before the host does. */
  async adopt(
    destinationWindowSessionId: string,
    transferId: string,
  ): Promise<ChatTabTransferPayload> {
    if (!this.#pending.has(transferId)) await this.#waitForBegin(transferId);
    const transfer = this.#require(transferId);
    if (transfer.sourceWindowSessionId === destinationWindowSessionId)
      throw new VelkrinStudioError(
        "A tab transfer destination must be another window",
        ErrorKind.Validation,
      );
    transfer.destinationWindowSessionId ??= destinationWindowSessionId;
    if (transfer.destinationWindowSessionId !== destinationWindowSessionId)
      throw conflictError("This tab transfer is already being adopted");
    this.#expireLater(transferId);
    return transfer.payload;
  }

  /** The destination gives up, so that another window may adopt; false when it is too late. */
  reject(windowSessionId: string, transferId: string): boolean {
    const transfer = this.#pending.get(transferId);
    if (transfer?.destinationWindowSessionId !== windowSessionId || transfer.sourceRemoval)
      return false;
    transfer.destinationWindowSessionId = undefined;
    this.#expireLater(transferId);
    return true;
  }

  /** The destination shows the tab; done when the source has confirmed that it closed its own. */
  async acknowledge(windowSessionId: string, transferId: string): Promise<void> {
    const transfer = this.#require(transferId);
    if (transfer.destinationWindowSessionId !== windowSessionId)
      throw preconditionError("Only the adopting window can acknowledge this transfer");
    if (!transfer.sourceRemoval) this.#removeFromSource(transferId, transfer);
    return transfer.sourceRemoval?.promise;
  }

  /** The source has closed its tab; this may still arrive after the wait for it has ended. */
  confirmSourceRemoval(windowSessionId: string, tab: TransferredChatTab): void {
    const { payload, sourceWindowSessionId, sourceRemoval } = this.#require(tab.transferId);
    if (
      sourceWindowSessionId !== windowSessionId ||
      payload.tabInstanceId !== tab.tabInstanceId ||
      payload.chatId !== tab.chatId ||
      !sourceRemoval
    )
      throw conflictError("Tab removal confirmation does not match the pending transfer");
    this.#delete(tab.transferId);
    sourceRemoval.resolve();
  }

  #removeFromSource(transferId: string, transfer: PendingChatTabTransfer): void {
    const source = this.#registry.endpointForSession(transfer.sourceWindowSessionId);
    if (!source || source.isDestroyed())
      throw preconditionError("The source window is no longer available");
    clearTimeout(transfer.expiryTimer);
    const removal = Promise.withResolvers<void>();
    const receiptTimer = setTimeout(() => {
      removal.reject(preconditionError("The source window did not confirm tab removal"));
      this.#expireLater(transferId);
    }, sourceReceiptWaitMs).unref();
    transfer.sourceRemoval = { ...removal, receiptTimer };
    const { tabInstanceId, chatId } = transfer.payload;
    const tab: TransferredChatTab = { transferId, tabInstanceId, chatId };
    try {
      source.send(windowInfrastructureEvents.removeTransferredChatTab.channel, tab);
    } catch (cause) {
      clearTimeout(receiptTimer);
      transfer.sourceRemoval = undefined;
      this.#expireLater(transferId);
      throw preconditionError("The source window could not remove the transferred tab", cause);
    }
  }

  async #waitForBegin(transferId: string): Promise<void> {
    if (this.#beginWaiters.size >= most)
      throw preconditionError("Too many tab transfer adoptions are waiting");
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, beginWaitMs).unref();
    const waiter = { transferId, wake: resolve };
    this.#beginWaiters.add(waiter);
    await promise;
    clearTimeout(timer);
    this.#beginWaiters.delete(waiter);
  }

  #require(transferId: string): PendingChatTabTransfer {
    const transfer = this.#pending.get(transferId);
    if (transfer) return transfer;
    throw new VelkrinStudioError("Tab transfer is missing or expired", ErrorKind.NotFound);
  }

  /** Every step gives the transfer its full lifetime again. */
  #expireLater(transferId: string): void {
    const transfer = this.#require(transferId);
    clearTimeout(transfer.expiryTimer);
    transfer.expiryTimer = setTimeout(() => this.#delete(transferId), lifetimeMs).unref();
  }

  #delete(transferId: string): void {
    const transfer = this.#pending.get(transferId);
    clearTimeout(transfer?.expiryTimer);
    clearTimeout(transfer?.sourceRemoval?.receiptTimer);
    this.#pending.delete(transferId);
  }
}

export const chatTabTransferCoordinator = new ChatTabTransferCoordinator(windowRegistry);
