import { join } from "node:path";
import { afterAll, beforeAll } from "vitest";
import { buildBridgeScripts } from "#bridge/bridge-script/build.ts";
import { findBrowser } from "#host/desktop/browser-path.ts";
import { EmbeddedViews } from "#host/desktop/views/views.ts";
import type { TestHost } from "#testing/host.ts";

/** Gives a test host real embedded views, which no window shows. */
export function provideViews(host: TestHost): void {
  let views: EmbeddedViews;
  beforeAll(async () => {
    views = new EmbeddedViews({
      program: findBrowser()?.path ?? "chromium",
      folder: join(host.userData, "partitions"),
      scripts: await buildBridgeScripts(),
      dialogs: host.desktop.shell.dialogs,
      server: { serveSocket: () => () => {}, serveLayerPage: () => () => {} },
      openWindow: () => new Promise(() => {}),
    });
    host.desktop.provide({
      createView: ({ partition, mayRequest }) => views.create(partition, null, mayRequest),
    });
  });
  afterAll(() => views.stop());
}
