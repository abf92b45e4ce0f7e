import type { ProtocolSession } from "../browser/protocol-client.ts";
import type { BridgeContext } from "./bridge-world.ts";

/** The paths of the files that were just dropped; empty for what is no file on disk. */
export async function droppedPaths(
  session: ProtocolSession,
  context: BridgeContext,
  count: number,
): Promise<string[]> {
  return await Promise.all(
    Array.from({ length: count }, async (_, index) => {
      const { objectId } = await context.evaluate(`droppedFiles[${index}]`);
      if (!objectId) return "";
      const { path } = await session.send("DOM.getFileInfo", { objectId });
      return path;
    }),
  );
}
