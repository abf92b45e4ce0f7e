import type { LocaleFacts } from "../shared/office/locale-facts.ts";

/** All that a window page can reach of the host; every operation refuses unknown channels. */
export interface HostBridge {
  ipc: HostBridgeIpc;
  zoom: {
    /** 1 is 100 %. */
    setZoomFactor(factor: number): void;
    getZoomFactor(): number;
  };
  filePaths: {
    /** The path of a file that the user dropped onto the page; empty when it has none. */
    getPathForFile(file: File): string;
  };
  /** Absent where only the browser knows how this system writes numbers and dates. */
  localeFacts?: LocaleFacts | undefined;
}

export interface HostBridgeIpc {
  /** The host's answer; a failure rejects with the host's error. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** The host's answer as it came, usually an envelope. */
  invokeEnvelope?(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  /** The returned function ends this one subscription. */
  on(channel: string, listener: HostBridgeListener): () => void;
  removeListener(channel: string, listener: HostBridgeListener): void;
  removeAllListeners(channel: string): void;
}

export type HostBridgeListener = (...args: unknown[]) => void;

declare global {
  /** Absent in pages that were not opened by the host. */
  var hostBridge: HostBridge | undefined;
}
