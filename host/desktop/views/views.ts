/*
 * Creates embedded views and keeps one `Partition` for each name, so that views of the same name
 * run in the same one. A view begins as a page that its partition opens; `#adopt` wraps it in a
 * `View` and gives it a socket path on the page server, and only then is it started. Windows that
 * a page opens take the same path through `#adopt`, but are shown in a window of their own instead
 * of being returned.
 */
import { join } from "node:path";
import type { ViewScripts } from "#bridge/bridge-script/settings.ts";
import { viewSocketPath } from "#bridge/shared/embedded-view.ts";
import { createLogger } from "#host/base/logging.ts";
import { WebSocketServer } from "ws";
import type { PageServer } from "../server/page-server.ts";
import type { Dialogs, EmbeddedView, MayRequest, ShellWindow } from "../types.ts";
import type { Target } from "../windows/target.ts";
import { Partition, type ViewTarget } from "./partition.ts";
import { showInOwnWindow } from "./popup-window.ts";
import { type FormRules, View } from "./view.ts";

const logger = createLogger("desktop");

export interface ViewServices {
  /** The browser. */
  program: string;
  /** Holds a folder for each partition. */
  folder: string;
  scripts: ViewScripts;
  dialogs: Dialogs;
  server: Pick<PageServer, "serveSocket" | "serveLayerPage">;
  /** Opens one of our windows on a page of the server. */
  openWindow(path: string): Promise<Target>;
}

/** All embedded views, and the browsers in which they run. */
export class EmbeddedViews {
  readonly #services: ViewServices;
  readonly #partitions = new Map<string | null, Partition>();
  /**
   * Has no port of its own: `serveSocket` hands over the upgrade requests, and this only completes
   * the handshake.
   */
  readonly #sockets = new WebSocketServer({ noServer: true });

  constructor(services: ViewServices) {
    this.#services = services;
  }

  /** The pages of a partition share the `mayRequest` of the first. */
  async create(
    partition: string | null,
    window: ShellWindow | null,
    mayRequest?: MayRequest,
  ): Promise<EmbeddedView> {
    const view = this.#adopt(await this.#partition(partition, mayRequest).openPage(), window);
    // A view that fails to start is closed here, as the caller gets only the error and so could
    // not close it.
    try {
      await view.start();
      return view;
    } catch (error) {
      view.close();
      throw error;
    }
  }

  /** Returns when the browsers have written their cookies and ended. */
  async stop(): Promise<void> {
    await Promise.all(Array.from(this.#partitions.values(), (partition) => partition.stop()));
  }

  #partition(name: string | null, mayRequest?: MayRequest): Partition {
    const { program, folder } = this.#services;
    // With the name "shop" the profile is the folder "shop" and is kept; with null it is
    // "in-memory" and `isKept` is false.
    const profile = join(folder, name ?? "in-memory");
    const partition =
      this.#partitions.get(name) ??
      new Partition({ program, profile, isKept: name !== null, mayRequest });
    this.#partitions.set(name, partition);
    return partition;
  }

  #adopt(target: ViewTarget, window: ShellWindow | null, formRules?: FormRules): View {
    const { server, scripts, dialogs } = this.#services;
    const view = new View(target, { scripts, dialogs, window }, formRules);
    // The path ends in the view's id, so each socket reaches its own view. It is served until the
    // view is destroyed.
    const stopServing = server.serveSocket(viewSocketPath + view.id, (request, socket, head) =>
      this.#sockets.handleUpgrade(request, socket, head, (opened) => view.connect(opened)),
    );
    view.on("destroyed", stopServing);
    // A popup inherits the window and the form rules of its opener. As it is adopted too, popups
    // that it opens itself are handled alike.
    target.events.on("popup", (popupTarget) => {
      const popup = this.#adopt(popupTarget, window, view.formRules);
      // The opener takes its popup along when it is destroyed. What the inner `on` returns drops
      // that listener again if the popup goes first.
      popup.on(
        "destroyed",
        view.on("destroyed", () => popup.close()),
      );
      view.announce(popup);
      // Nobody awaits this chain, so a failure ends in the log. The popup is closed either way,
      // once `showInOwnWindow` has settled or the start has failed.
      popup
        .start()
        .then(() => showInOwnWindow(popup, this.#services))
        .catch((error: unknown) => logger.warn("A page's new window was not shown:", error))
        .finally(() => popup.close());
    });
    return view;
  }
}
