/*
 * Connects the test contracts to the code that lists, runs, stops and changes specs and decides on
 * proposed assertions. Listing, legacy detection and screenshots work on the app's folder, found
 * by `appPathOf`; runs, deletion and migration take the app's id.
 */
import { testsContracts } from "#bridge/contracts/tests.ts";
import { registerContractHandler as register } from "#bridge/host/registrar.ts";
import { applyAssertions, discardAssertions } from "../assertions/decide.ts";
import { runAppTests, stopTestRuns } from "../runs/run-app-tests.ts";
import { readTestScreenshot } from "../runs/screenshot.ts";
import { deleteSpec } from "../specs/delete-spec.ts";
import { listSpecs } from "../specs/list-specs.ts";
import { detectLegacyTests, migrateLegacyTests } from "../specs/migrate-legacy.ts";
import { appPathOf } from "../specs/test-files.ts";

const ok = { ok: true } as const;

export function registerTestsHandlers(): void {
  register(testsContracts.listAppTests, async (_event, { appId }) => ({
    specs: await listSpecs(appPathOf(appId)),
  }));

  // `source` follows the spread, so the input can't replace it. With this source, the finished
  // event carries only the isolation, and the results travel in this reply.
  register(testsContracts.runAppTests, (_event, input) =>
    runAppTests({ ...input, source: "panel" }),
  );

  register(testsContracts.stopAppTests, (_event, { appId }) => {
    // Not awaited: the abort is sent before this call returns, but the reply doesn't wait for the
    // teardown.
    void stopTestRuns(appId);
    return ok;
  });

  register(testsContracts.getTestScreenshot, async (_event, { appId, path }) => {
    const png = await readTestScreenshot(appPathOf(appId), path);
    // Without an image, the falsy value itself becomes `dataUrl`, not a data URL with an empty
    // body.
    return { dataUrl: png && `data:image/png;base64,${png.toString("base64")}` };
  });

  register(testsContracts.deleteAppTest, (_event, { appId, testFile }) =>
    deleteSpec(appId, testFile),
  );

  register(testsContracts.detectLegacyTests, async (_event, { appId }) => ({
    files: await detectLegacyTests(appPathOf(appId)),
  }));

  register(testsContracts.migrateLegacyTests, (_event, { appId, files }) =>
    migrateLegacyTests(appId, files),
  );

  register(testsContracts.applyTestAssertions, (_event, { items, ...proposal }) =>
    applyAssertions(proposal, items),
  );

  register(testsContracts.discardTestAssertions, async (_event, proposal) => {
    await discardAssertions(proposal);
    return ok;
  });
}
