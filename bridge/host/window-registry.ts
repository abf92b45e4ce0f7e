import { randomUUID } from "node:crypto";
import {
  type ChatTabOwnership,
  entityKey,
  type EntityRef,
} from "#bridge/shared/window-sessions.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";

/** What the host knows of one window for routing. */
interface WindowSessionRecord {
  endpoint: WindowEndpoint;
  sessionId: string;
  visibleEntityKeys: ReadonlySet<string>;
  /** Chat id to the instance id of the window's tab of that chat. */
  chatTabs: Map<number, string>;
  /** 0 until the window is first focused; higher means more recent. */
  focusSequence: number;
  subscriptions: (() => void)[];
}

type PresentationEffect =
  | "operation-toast"
  | "navigation"
  | "inline-shared-error"
  | "user-input"
  | "important-completion"
  | "ordinary";

/** Asks in which window something is to be shown. */
export interface PresentationRequest {
  effect: PresentationEffect;
  initiatorWindowSessionId?: string;
  entity?: EntityRef;
}

export interface WindowRegistryOptions {
  development: boolean;
  /** Is notified when one window received what several windows would have routed elsewhere. */
  onSingleWindowDivergence?(
    request: PresentationRequest,
    identityAnswer: string,
    fallbackAnswer: string | undefined,
  ): void;
}

/** Knows the open windows by the session that each page names in its exchanges with the host. */
export class WindowRegistry {
  readonly #records = new Map<number, WindowSessionRecord>();
  readonly #endpointIds = new Map<string, number>();
  readonly #unregisterListeners = new Set<(endpointId: number) => void>();
  readonly #documentListeners = new Set<(endpointId: number) => void>();
  readonly #options: WindowRegistryOptions;
  #focusCounter = 0;

  constructor(options: WindowRegistryOptions) {
    this.#options = options;
  }

  /** Starts a fresh record; whoever held the session or the endpoint before is unregistered. */
  register(endpoint: WindowEndpoint, sessionId: string): void {
    const holder = this.#endpointIds.get(sessionId);
    if (holder !== undefined) this.unregister(holder);
    this.unregister(endpoint.id);
    const subscriptions = [
      endpoint.on("destroyed", () => this.unregister(endpoint.id)),
      endpoint.on("document-ended", () => {
        for (const listener of this.#documentListeners) listener(endpoint.id);
      }),
    ];
    this.#records.set(endpoint.id, {
      endpoint,
      sessionId,
      visibleEntityKeys: new Set(),
      chatTabs: new Map(),
      focusSequence: 0,
      subscriptions,
    });
    this.#endpointIds.set(sessionId, endpoint.id);
  }

  /** The endpoint's session id; an unknown endpoint gets a new one. */
  ensureRegistered(endpoint: WindowEndpoint): string {
    const known = this.sessionForWebContents(endpoint.id);
    if (known !== undefined) return known;
    const sessionId = randomUUID();
    this.register(endpoint, sessionId);
    return sessionId;
  }

  unregister(endpointId: number): void {
    const record = this.#records.get(endpointId);
    if (!record) return;
    for (const unsubscribe of record.subscriptions) unsubscribe();
    this.#records.delete(endpointId);
    this.#endpointIds.delete(record.sessionId);
    for (const listener of this.#unregisterListeners) listener(endpointId);
  }

  /** Is notified of every window that goes, once each; the returned function ends the subscription. */
  onUnregister(listener: (endpointId: number) => void): () => void {
    this.#unregisterListeners.add(listener);
    return () => void this.#unregisterListeners.delete(listener);
  }

  /** Is notified whenever the page of a window reloads, crashes or closes. */
  onDocumentEnded(listener: (endpointId: number) => void): void {
    this.#documentListeners.add(listener);
  }

  sessionForWebContents(endpointId: number): string | undefined {
    return this.#records.get(endpointId)?.sessionId;
  }

  endpointForSession(sessionId: string): WindowEndpoint | undefined {
    return this.#recordOf(sessionId)?.endpoint;
  }

  /** In the order of registration. */
  liveEndpoints(): WindowEndpoint[] {
    return this.#liveRecords().map(({ endpoint }) => endpoint);
  }

  setFocused(sessionId: string): void {
    const record = this.#recordOf(sessionId);
    if (record) record.focusSequence = ++this.#focusCounter;
  }

  setVisibleEntities(sessionId: string, entities: readonly EntityRef[]): void {
    const record = this.#recordOf(sessionId);
    if (record) record.visibleEntityKeys = new Set(entities.map(entityKey));
  }

  /** Session ids of the windows that show the entity, the most recently focused first. */
  findWindowsShowing(entity: EntityRef): string[] {
    const key = entityKey(entity);
    return this.#findWindows(({ visibleEntityKeys }) => visibleEntityKeys.has(key));
  }

  setChatTabOwnership(sessionId: string, tabs: readonly ChatTabOwnership[]): void {
    const record = this.#recordOf(sessionId);
    if (record) record.chatTabs = new Map(tabs.map((tab) => [tab.chatId, tab.tabInstanceId]));
  }

  ownsChatTab(sessionId: string, chatId: number, tabInstanceId: string): boolean {
    return this.#recordOf(sessionId)?.chatTabs.get(chatId) === tabInstanceId;
  }

  /** Takes the window's own list of its tabs, provided that it owns the tab it wants to move. */
  refreshChatTabOwnershipForTransfer(
    sessionId: string,
    tabs: readonly ChatTabOwnership[],
    chatId: number,
    tabInstanceId: string,
  ): boolean {
    if (!this.ownsChatTab(sessionId, chatId, tabInstanceId)) return false;
    this.setChatTabOwnership(sessionId, tabs);
    return true;
  }

  removeOwnedChatTab(sessionId: string, chatId: number, tabInstanceId: string): void {
    if (this.ownsChatTab(sessionId, chatId, tabInstanceId))
      this.#recordOf(sessionId)?.chatTabs.delete(chatId);
  }

  /** Session ids of the windows with a tab of the chat, the most recently focused first. */
  findWindowsOwningChat(chatId: number): string[] {
    return this.#findWindows(({ chatTabs }) => chatTabs.has(chatId));
  }

  /** The session id of the window that shows it, if any should. */
  routePresentation(request: PresentationRequest): string | undefined {
    const live = this.#liveRecords();
    const [only] = live;
    if (!only || live.length > 1) return this.#routeAmong(live, request);
    if (this.#options.development) {
      const fallback = this.#routeAmong(live, request);
      if (fallback !== only.sessionId)
        this.#options.onSingleWindowDivergence?.(request, only.sessionId, fallback);
    }
    return only.sessionId;
  }

  #routeAmong(live: WindowSessionRecord[], request: PresentationRequest): string | undefined {
    const { effect, entity, initiatorWindowSessionId: initiator } = request;
    if (effect === "important-completion") return undefined;
    if (live.some(({ sessionId }) => sessionId === initiator)) return initiator;
    if (effect === "operation-toast" || effect === "navigation") return undefined;
    const [showing] = entity ? this.findWindowsShowing(entity) : [];
    return showing ?? this.#findWindows(({ focusSequence }) => focusSequence > 0)[0];
  }

  #findWindows(matches: (record: WindowSessionRecord) => boolean): string[] {
    return this.#liveRecords()
      .filter(matches)
      .toSorted((a, b) => b.focusSequence - a.focusSequence)
      .map(({ sessionId }) => sessionId);
  }

  /** A page may be gone before its notice arrives. */
  #liveRecords(): WindowSessionRecord[] {
    for (const { endpoint } of this.#records.values())
      if (endpoint.isDestroyed()) this.unregister(endpoint.id);
    return [...this.#records.values()];
  }

  #recordOf(sessionId: string): WindowSessionRecord | undefined {
    const endpointId = this.#endpointIds.get(sessionId);
    return endpointId === undefined ? undefined : this.#records.get(endpointId);
  }
}

const log = createLogger("window_registry");

export const windowRegistry = new WindowRegistry({
  development: buildMode() === "development",
  onSingleWindowDivergence: (request, identityAnswer, fallbackAnswer) =>
    log.warn("WindowRegistry N=1 shadow routing divergence", {
      request,
      identityAnswer,
      fallbackAnswer,
    }),
});
