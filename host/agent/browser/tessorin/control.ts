import type { TessorinBridgeStatus } from "#bridge/contracts/settings.ts";
import { createLogger } from "#host/base/logging.ts";
import type { TessorinBridge } from "./bridge.ts";
import type { Extension } from "./extension-link.ts";
import { syncTessorinBridgeServerRecord } from "./server-record.ts";

const logger = createLogger("tessorin");

/** Keeps the bridge and its MCP server record in step with the setting. Most users never load it. */
export class TessorinBridgeControl implements Extension {
  #bridge: TessorinBridge | null = null;
  #queue = Promise.resolve();

  status(): TessorinBridgeStatus {
    return this.#bridge?.status() ?? { running: false, extensionConnected: false, lastError: null };
  }

  /** Never fails. */
  sync(isWanted: boolean): Promise<void> {
    return this.#inTurn(async () => {
      if (isWanted) {
        const bridge = await this.#load();
        await bridge.start().catch(async (error: unknown) => {
          // Whoever has its port now would pass for it.
          await syncTessorinBridgeServerRecord({ enabled: false });
          throw error;
        });
        await syncTessorinBridgeServerRecord({
          enabled: true,
          url: bridge.mcpUrl,
          headers: bridge.mcpHeaders,
        });
      } else {
        await this.#bridge?.stop();
        await syncTessorinBridgeServerRecord({ enabled: false });
      }
    });
  }

  /** Leaves the record as it is. Never fails. */
  stop(): Promise<void> {
    return this.#inTurn(async () => this.#bridge?.stop());
  }

  async callTessorinTool(...call: Parameters<Extension["callTessorinTool"]>) {
    return (await this.#load()).extension.callTessorinTool(...call);
  }

  async #load(): Promise<TessorinBridge> {
    const { TessorinBridge } = await import("./bridge.ts");
    return (this.#bridge ??= new TessorinBridge());
  }

  /** The switch may be flipped again before the ports are open, or free. */
  #inTurn(work: () => Promise<void>): Promise<void> {
    this.#queue = this.#queue
      .then(work)
      .catch((error: unknown) => logger.error("Failed to sync Tessorin bridge:", error));
    return this.#queue;
  }
}
