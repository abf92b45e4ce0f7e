/*
 * Connects page code to a host window in the same process by setting the global bridge. Requests,
 * sends and subscriptions pass straight to the given window; zoom, file paths and the remove
 * methods are inert. Callers clear `globalThis.hostBridge` themselves when done.
 */
import type { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { isIpcEnvelope, unwrapIpcEnvelope } from "#bridge/shared/envelope.ts";

/** Gives this process the `hostBridge` of a page, whose other end is the host in this process. */
export function connectPage(window: TestWindow): TestWindow {
  globalThis.hostBridge = {
    ipc: {
      invokeEnvelope: (channel, ...args) => window.invoke(channel, ...args),
      // Unwraps the envelope as `HostBridgeIpc.invoke` promises, whereas `invokeEnvelope` passes
      // the reply on as it came.
      async invoke(channel, ...args) {
        const reply = await window.invoke(channel, ...args);
        return isIpcEnvelope(reply) ? unwrapIpcEnvelope(reply) : reply;
      },
      send: (channel, ...args) => window.post(channel, ...args),
      on: (channel, listener) => window.listen(channel, listener),
      removeListener: () => {},
      removeAllListeners: () => {},
    },
    zoom: { setZoomFactor: () => {}, getZoomFactor: () => 1 },
    filePaths: { getPathForFile: () => "" },
  };
  return window;
}
