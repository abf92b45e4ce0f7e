import { readFile } from "node:fs/promises";
import type { MobileHostStatus } from "#bridge/contracts/morvint.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { applicationIcon } from "#host/core/project-files.ts";
import { backgroundArgument } from "#host/core/shutdown.ts";
import type { Shell, Tray } from "#host/desktop/types.ts";

const log = createLogger("morvint-background-host");

type Status = Pick<MobileHostStatus, "enrolled" | "isRelayConnected">;
type Desktop = Pick<Shell, "createTray" | "setLoginItem" | "quit">;

/** While the machine is enrolled, it stays reachable without a window: in the tray, from login on. */
export class BackgroundHost {
  readonly #desktop: Desktop;
  readonly #openStudio: () => void;
  #status: Status = { enrolled: false, isRelayConnected: false };
  #tray: Tray | null = null;
  #launchAtLoginEnabled: boolean | undefined;
  /** Creating a tray takes a while; updates wait for each other, so that there is only one. */
  #lastUpdate = Promise.resolve();

  constructor(desktop: Desktop, openStudio: () => void) {
    this.#desktop = desktop;
    this.#openStudio = openStudio;
  }

  /** False on a desktop without a tray: nothing would show there that the application runs. */
  isActive(): boolean {
    return this.#tray !== null;
  }

  sync(status: Status): Promise<void> {
    this.#status = status;
    this.#setLaunchAtLogin(status.enrolled);
    if (!status.enrolled) this.stop();
    return (this.#lastUpdate = this.#lastUpdate
      .then(() => this.#updateTray())
      .catch((error: unknown) => log.warn("Could not show the tray icon:", error)));
  }

  stop(): void {
    this.#status = { enrolled: false, isRelayConnected: false };
    this.#tray?.destroy();
    this.#tray = null;
  }

  async #updateTray(): Promise<void> {
    if (this.#status.enrolled && !this.#tray) {
      this.#tray = await this.#desktop.createTray({
        icon: await readFile(applicationIcon),
        tooltip: "Morvint Studio mobile host",
        onClick: this.#openStudio,
      });
      if (this.#tray) log.info("Mobile host is running in the background");
    }
    const { enrolled, isRelayConnected } = this.#status;
    // A logout may have come while the tray was being created.
    if (!enrolled) this.stop();
    const label = isRelayConnected ? "Mobile relay connected" : "Mobile relay reconnecting…";
    this.#tray?.setMenu([
      { label, enabled: false },
      { type: "separator" },
      { label: "Open Morvint Studio", click: this.#openStudio },
      { label: "Quit Morvint Studio", click: () => this.#desktop.quit() },
    ]);
  }

  #setLaunchAtLogin(openAtLogin: boolean): void {
    if (buildMode() !== "production" || openAtLogin === this.#launchAtLoginEnabled) return;
    try {
      this.#desktop.setLoginItem({ openAtLogin, args: openAtLogin ? [backgroundArgument] : [] });
      this.#launchAtLoginEnabled = openAtLogin;
    } catch (error) {
      log.warn("Could not update launch-at-login setting", error);
    }
  }
}
