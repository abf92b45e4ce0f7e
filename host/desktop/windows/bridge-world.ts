import type { BridgeCalls, PageNotice } from "#bridge/bridge-script/settings.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";

// The world of the bridge script, and the function that exists nowhere else.
const worldName = "bridge";
const bindingName = "notifyHost";

/** One document in which the bridge script runs. */
export interface BridgeContext {
  /** Calls the bridge script; fails when the document has gone. */
  call<C extends keyof BridgeCalls>(name: C, ...args: Parameters<BridgeCalls[C]>): Promise<void>;
  /** A value of the bridge script's world, as a handle for other commands. */
  evaluate(expression: string): Promise<{ objectId?: string }>;
}

export type NoticeListener = (notice: PageNotice, from: BridgeContext) => void;

/** Runs the bridge script in every document that the session loads from now on. */
export function runBridgeScript(
  session: ProtocolSession,
  source: string,
  onNotice: NoticeListener,
): Promise<void> {
  return runInOwnWorld(session, source, (payload, evaluate) =>
    onNotice(JSON.parse(payload) as PageNotice, {
      evaluate,
      call: async (method, ...args) => {
        await evaluate(`bridgeCalls.${method}(${args.map((arg) => JSON.stringify(arg)).join()})`);
      },
    }),
  );
}

/** Runs a script in every document from now on, out of the page's reach. It can call `notifyHost`. */
export async function runInOwnWorld(
  session: ProtocolSession,
  source: string,
  onNotice: (payload: string, evaluate: BridgeContext["evaluate"]) => void,
): Promise<void> {
  session.on("Runtime.bindingCalled", ({ executionContextId: contextId, payload }) =>
    onNotice(payload, async (expression) => {
      const { result } = await session.send("Runtime.evaluate", { expression, contextId });
      return result;
    }),
  );
  forgetLoggedValues(session);
  await Promise.all([
    session.send("Runtime.enable"),
    // Nobody reads the stack of what a page logs or throws, and for it a script is parsed again.
    session.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
    session.send("Runtime.addBinding", { name: bindingName, executionContextName: worldName }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName }),
  ]);
}

/** The same world in the document that a frame shows now, for `Runtime.evaluate`. */
export async function findOwnWorld(session: ProtocolSession, frameId: string): Promise<number> {
  const world = await session.send("Page.createIsolatedWorld", { frameId, worldName });
  return world.executionContextId;
}

/** Whatever a page logs is kept for us, though nobody here reads it. */
function forgetLoggedValues(session: ProtocolSession): void {
  let count = 0;
  session.on("Runtime.consoleAPICalled", () => {
    if (++count % 100 !== 0) return;
    session.send("Runtime.releaseObjectGroup", { objectGroup: "console" }).catch(() => {});
  });
}
