import { join } from "node:path";
import { rolldown } from "rolldown";
import type { BridgeScripts } from "./settings.ts";

/** Bundles the bridge script; takes some 50 ms. */
export async function buildBridgeScripts(): Promise<BridgeScripts> {
  const [isolated, main] = await Promise.all([
    bundle("isolated-world.ts"),
    bundle("main-world.ts"),
  ]);
  return { isolated, main };
}

async function bundle(entry: string): Promise<string> {
  const build = await rolldown({ input: join(import.meta.dirname, entry), platform: "browser" });
  const { output } = await build.generate({ format: "iife", minify: true });
  await build.close();
  return output[0].code;
}
