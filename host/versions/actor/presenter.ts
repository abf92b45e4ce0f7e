import { type VersionPreviewResult, versionPreviewEvents } from "#bridge/contracts/version.ts";
import { broadcastToWindows, safeSend } from "#bridge/host/broadcast.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { authError } from "#bridge/shared/errors.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import type { VersionPreviewInvocationRef } from "#bridge/shared/machines/version-preview.ts";
import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import type { VersionOperationResult } from "../operations/records.ts";

const maxOperations = 256;

/** Tells the window that started an operation how it ended, and all windows what it changed. */
export class VersionPreviewPresenter {
  readonly #initiators = new Map<string, { windowSessionId: string; expiry: NodeJS.Timeout }>();

  /** Forgotten again unless a transition confirms it at once: the intent may still be rejected. */
  recordInitiator(operationId: string, windowSessionId: string): void {
    if (this.#initiators.has(operationId)) return;
    if (this.#initiators.size >= maxOperations)
      throw authError("Too many version preview operations are still settling. Please try again.");
    const expiry = setTimeout(() => this.forget(operationId));
    this.#initiators.set(operationId, { windowSessionId, expiry });
  }

  confirm(operationId: string): void {
    clearTimeout(this.#initiators.get(operationId)?.expiry);
  }

  forget(operationId: string): void {
    this.confirm(operationId);
    this.#initiators.delete(operationId);
  }

  publishResult(ref: VersionPreviewInvocationRef, result: VersionOperationResult): void {
    const { notification, affectedChatId, createdChatId, codeReturn } = result;
    const scopes = repositoryScopes(ref.entityKey);
    if (affectedChatId !== null) scopes.push({ family: "chat", chatId: affectedChatId });
    if (createdChatId !== null) scopes.push({ family: "chats" });
    // Without an origin, the window that asked refreshes by the same rules as all others.
    queryInvalidationBus.publish(scopes);
    announceCodeReturn(ref.entityKey, codeReturn);
    this.#send(ref, { notification, affectedChatId, createdChatId });
  }

  publishError(ref: VersionPreviewInvocationRef, message: string): void {
    const notification = { kind: "error", message } as const;
    this.#send(ref, { notification, affectedChatId: null, createdChatId: null });
  }

  #send(
    { entityKey: appId, operationId }: VersionPreviewInvocationRef,
    result: Omit<VersionPreviewResult, "appId" | "operationId">,
  ): void {
    const initiator = this.#initiators.get(operationId);
    const endpoint = initiator && windowRegistry.endpointForSession(initiator.windowSessionId);
    safeSend(endpoint, versionPreviewEvents.previewResult.channel, {
      operationId,
      appId,
      ...result,
    });
  }
}

/**
 * To all windows: a page that hears of it only later, as in another one, would take back what the user has entered
 * there since.
 */
export function announceCodeReturn(appId: number, codeReturn: CodeReturn | null): void {
  if (codeReturn)
    broadcastToWindows(versionPreviewEvents.codeReturned.channel, { appId, codeReturn });
}

/** What is out of date when the app's folder holds another version. */
export function repositoryScopes(appId: number): QueryInvalidationScope[] {
  const families = ["branches", "versions", "uncommitted-files", "app", "problems"] as const;
  return families.map((family) => ({ family, appId }));
}
