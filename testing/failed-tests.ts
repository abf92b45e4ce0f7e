import { writeFileSync } from "node:fs";
import { relative } from "node:path";
import type { Reporter, SerializedError, TestModule } from "vitest/node";

/** For each file that did not pass, the names of its tests that failed. */
export type FailedTests = Record<string, string[]>;

/**
 * Writes them to the file that FAILED_TESTS names, from which `scripts/run-checks.ts` tries them again.
 * It writes none after an error that belongs to no file, since no second try could clear that.
 */
export default class FailedTestsReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly SerializedError[]): void {
    const failed: FailedTests = {};
    // A file whose process died has neither passed nor failed.
    for (const module of modules.filter((one) => !["passed", "skipped"].includes(one.state())))
      failed[module.moduleId] = Array.from(
        module.children.allTests("failed"),
        (test) => test.fullName,
      );
    for (const { VITEST_TEST_PATH: file } of errors) {
      if (typeof file !== "string") return;
      failed[file] ??= [];
    }
    const byPath = Object.entries(failed).map(([file, names]) => [relative("", file), names]);
    writeFileSync(process.env.FAILED_TESTS!, JSON.stringify(Object.fromEntries(byPath)));
  }
}
