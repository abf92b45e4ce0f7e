import type { BridgeCalls, PageNotice } from "#bridge/bridge-script/settings.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";

// The world of the bridge script, and the function that exists nowhere else.
const worldName = "bridge";
const bindingName = "notifyHost";

/** One document in which the bridge script runs. */
export interface BridgeContext {
  frameId: string;
  /** Calls the bridge script; fails when the document has gone. */
  call<C extends keyof BridgeCalls>(name: C, ...args: Parameters<BridgeCalls[C]>): Promise<void>;
  /** A value of the bridge script's world, as a handle for other commands. */
  evaluate(expression: string): Promise<{ objectId?: string }>;
}

/** Runs the bridge script in every document that the session loads from now on. */
export async function runBridgeScript(
  session: ProtocolSession,
  source: string,
  onNotice: (notice: PageNotice, from: BridgeContext) => void,
): Promise<void> {
  const contexts = new Map<number, BridgeContext>();
  session.on("Runtime.executionContextsCleared", () => contexts.clear());
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
    contexts.delete(executionContextId),
  );
  session.on("Runtime.executionContextCreated", ({ context: { id, name, auxData } }) => {
    if (name !== worldName) return;
    const evaluate = async (expression: string) => {
      const { result } = await session.send("Runtime.evaluate", { expression, contextId: id });
      return result;
    };
    contexts.set(id, {
      frameId: (auxData as { frameId: string }).frameId,
      evaluate,
      call: async (method, ...args) => {
        await evaluate(`bridgeCalls.${method}(${args.map((arg) => JSON.stringify(arg)).join()})`);
      },
    });
  });
  session.on("Runtime.bindingCalled", ({ executionContextId, payload }) => {
    const context = contexts.get(executionContextId);
    if (context) onNotice(JSON.parse(payload) as PageNotice, context);
  });
  await Promise.all([
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: bindingName, executionContextName: worldName }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName }),
  ]);
}
