import type { CodeReturn, PanelMessage } from "#bridge/shared/preview-page/messages.ts";
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { createTransitionTraceObserver } from "#bridge/shared/state/transition-trace.ts";
import { KeyedControllerHost } from "#ui/machines/keyed-controller-host.ts";
import { selectedComponentsAtom } from "#ui/base/state/panels.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { closeVisualEditorAtom } from "../state.ts";
import { PreviewErrorFacade } from "./error-facade.ts";
import {
  initialPreviewIframeState,
  type PreviewIframeCommand,
  type PreviewIframeEvent,
  type PreviewIframeState,
} from "./state.ts";
import { transitionPreviewIframe } from "./transition.ts";

/** A page is replaced within this time after its code. */
const replaceMs = 5000;

/** Returns the page of the app's frame, or null while the pane shows none. */
type PageGetter = () => Pick<Window, "postMessage"> | null;

/** The preview frame of every app that this window has shown. */
export class PreviewIframeManager {
  readonly errors = new PreviewErrorFacade(this);
  readonly #store: Pick<WindowStateStore, "get" | "set">;
  readonly #pages = new Map<number, PageGetter>();
  readonly #controllers = new KeyedControllerHost(
    (appId: number) =>
      new PreviewIframeController(appId, (command) => this.#execute(appId, command)),
  );
  readonly #updatedAt = new Map<number, number>();
  readonly #codeReturns = new Map<number, PanelMessage>();
  #disposed = false;

  constructor(store: Pick<WindowStateStore, "get" | "set">) {
    this.#store = store;
  }

  send(appId: number, event: PreviewIframeEvent): void {
    if (event.type === "APP_UPDATED" || event.type === "APP_CHANGED") {
      this.#updatedAt.set(appId, performance.now());
    }
    // The next reload has a reason of its own. The page may take one change in place, and be loaded anew
    // for another that came with it, such as a file that was deleted.
    if (event.type === "IFRAME_LOADED" || event.type === "RELOAD_REQUESTED")
      this.#updatedAt.delete(appId);
    if (!this.#disposed) this.#controllers.ensure(appId).send(event);
    if (event.type === "IFRAME_LOADED") this.#postCodeReturn(appId);
  }

  /** Endless once a page has loaded since. */
  msSinceUpdate(appId: number): number {
    return performance.now() - (this.#updatedAt.get(appId) ?? -Infinity);
  }

  getSnapshot(appId: number): PreviewIframeState {
    return this.#controllers.get(appId)?.getSnapshot() ?? initialPreviewIframeState;
  }

  subscribeKey(appId: number, listener: () => void): () => void {
    return this.#controllers.subscribeKey(appId, listener);
  }

  /** The pane shows this app until the returned function is called. */
  attach(appId: number, getPage: PageGetter): () => void {
    this.#pages.set(appId, getPage);
    return () => {
      if (this.#pages.get(appId) === getPage) this.#pages.delete(appId);
    };
  }

  hasTarget(appId: number): boolean {
    return Boolean(this.#pages.get(appId)?.());
  }

  /** The message is dropped when the app's page is not shown. */
  post(appId: number, message: PanelMessage): void {
    this.#pages.get(appId)?.()?.postMessage(message, "*");
  }

  /** The app has former code again. A page that is just being replaced for that may miss it: so the next one is told, too. */
  tellCodeReturn(appId: number, codeReturn: CodeReturn): void {
    this.#codeReturns.set(appId, { type: "morvint-code-went-back", ...codeReturn });
    if (this.getSnapshot(appId).isListening) this.#postCodeReturn(appId);
  }

  #postCodeReturn(appId: number): void {
    const message = this.#codeReturns.get(appId);
    // While the pane shows another app, it waits for the next page.
    if (!message || !this.hasTarget(appId)) return;
    this.post(appId, message);
    setTimeout(() => {
      if (this.#codeReturns.get(appId) === message) this.#codeReturns.delete(appId);
    }, replaceMs);
  }

  /** The app was deleted. */
  readonly disposeKey = (appId: number): void => {
    this.errors.disposeKey(appId);
    this.#controllers.disposeKey(appId);
  };

  dispose(): void {
    this.#disposed = true;
    this.#controllers.dispose();
  }

  #execute(appId: number, command: PreviewIframeCommand): void {
    if (command.type !== "restore-overlays") {
      this.post(appId, command);
      return;
    }
    // Without a page the restore stays queued for the next one.
    if (!this.hasTarget(appId)) return;
    // The visual editor would show a component of the former selection.
    this.#store.set(closeVisualEditorAtom);
    const componentIds = this.#store.get(selectedComponentsAtom).map(({ id }) => id);
    this.post(
      appId,
      componentIds.length > 0
        ? { type: "restore-velkrin-studio-component-overlays", componentIds }
        : { type: "clear-velkrin-studio-component-overlays" },
    );
    this.send(appId, { type: "SELECTION_RESTORED" });
  }
}

class PreviewIframeController extends SnapshotStore<PreviewIframeState> {
  readonly #execute: (command: PreviewIframeCommand) => void;
  readonly #trace;

  constructor(appId: number, execute: (command: PreviewIframeCommand) => void) {
    super(initialPreviewIframeState);
    this.#trace = createTransitionTraceObserver("preview_iframe", String(appId));
    this.#execute = (command) => {
      try {
        execute(command);
      } catch (error) {
        console.error(`Preview iframe command execution failed for app ${appId}:`, error);
      }
    };
  }

  /** Commands run after the state is stored and before any listener is called. */
  send(event: PreviewIframeEvent): void {
    const previous = this.getSnapshot();
    const result = transitionPreviewIframe(previous, event);
    if (result.kind === "ignored") {
      this.#trace.onEventIgnored?.({ ...result, event });
      return;
    }
    this.#trace.onTransitionApplied?.({ ...result, previous, event });
    this.setState(result.state, () => result.commands.forEach(this.#execute));
  }
}
