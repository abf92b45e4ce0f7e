import { join } from "node:path";
import { rolldown } from "rolldown";
import type { BridgeScripts } from "./settings.ts";

/** Bundles the bridge script. A build keeps the result as JSON, for the host to read at its start. */
export async function buildBridgeScripts(): Promise<BridgeScripts> {
  const [isolated, page, frame] = await Promise.all([
    bundle("isolated-world.ts"),
    bundle("page-world.ts"),
    bundle("frame-world.ts"),
  ]);
  return { isolated, page, frame };
}

async function bundle(entry: string): Promise<string> {
  const build = await rolldown({ input: join(import.meta.dirname, entry), platform: "browser" });
  const { output } = await build.generate({ format: "iife", minify: true });
  await build.close();
  return output[0].code;
}
