import { setTimeout as wait } from "node:timers/promises";
import { errorMessage } from "#bridge/shared/errors.ts";
import { untilAborted } from "#host/base/time-limit.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";

const retryMs = 20;
const longestSwapMs = 10_000;

/** The commands of a view's page, which fail as soon as `closed` aborts. */
export function createViewSession(page: ProtocolSession, closed: AbortSignal): ProtocolSession {
  return {
    on: page.on,
    async send(method, ...params) {
      const deadline = performance.now() + longestSwapMs;
      for (;;) {
        try {
          // A page that closes never replies to the commands that it still had.
          return await untilAborted(page.send(method, ...params), closed);
        } catch (error) {
          // While one document replaces another, the browser refuses some commands, among them
          // the start of the screencast. It still does so after it has announced the new one.
          const isSwapping = errorMessage(error).includes("Not attached to an active page");
          if (!isSwapping || performance.now() > deadline) throw error;
          await wait(retryMs);
        }
      }
    },
  };
}
