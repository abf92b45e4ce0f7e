import { join } from "node:path";
import { rolldown } from "rolldown";

/** The scripts that run in each window page before the page's own. */
export interface BridgeScripts {
  /** In a world of its own, in the page and in its frames. */
  isolated: string;
  /** In the page's own world. */
  page: string;
  /** In the own world of previewed apps. */
  frame: string;
}

/** Bundles the bridge script; takes some 50 ms. */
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
