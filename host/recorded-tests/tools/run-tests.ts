/*
 * Runs one spec for the agent and turns the outcome into text that it can act on. Requests that
 * can't give a result are refused first: an unknown spec, a pattern without a match, a used-up
 * limit, an app that isn't running. A pass is returned, while failures are thrown as a report with
 * errors, snapshots and the attempts left. The count of failed runs is kept per spec for as long
 * as the tool exists, and decides when the agent has to stop.
 */
import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { z } from "zod";
import type { TestCaseResult } from "#bridge/shared/test-results.ts";
import { type AgentTool, defineTool, ToolFailure } from "#host/agent/tool-set/tool.ts";
import { readPrintedMask } from "#host/apps/env-file.ts";
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import { appRuntimeService } from "#host/runner/servers/runtime-service.ts";
import { appNotRunning } from "../runs/playwright.ts";
import { runAppTests } from "../runs/run-app-tests.ts";
import { readTestScreenshot } from "../runs/screenshot.ts";
import { listSpecs } from "../specs/list-specs.ts";
import { normalizeSpecPath } from "../specs/paths.ts";
import { warnOfUnitTests } from "../toolchain/unit-tests.ts";
import { FixAttempts, maxFixAttempts } from "./fix-attempts.ts";

const timeoutMs = 10 * 60_000;
const maxErrorLength = 2000;

/**
 * Ends the report of the last failed run that is allowed, and also answers each call after it.
 */
const limitReached = `The limit of ${maxFixAttempts} attempts to fix this spec is reached. Stop editing and running it, and tell the user what it covers, what still fails, what you tried and what you recommend.`;

const listOf = (lines: string[]) => lines.map((line) => `- ${line}`).join("\n") || "(none)";

export function createRunTestsTool(turn: TurnToolContext): AgentTool {
  const { appId, inFolder, requestId } = turn;
  // Shared by all calls of this tool. With a limit of 4, `remaining` starts at 5, is 4 after the
  // failure that is to be fixed, and reaches 0 with the fifth failed run.
  const attempts = new FixAttempts();
  return defineTool({
    name: "run_tests",
    effect: "acts",
    description:
      "Run one Playwright spec against the running app, on isolated test data where the app's database allows it. Reports each failure with its error, its page snapshot and a screenshot.",
    input: z.object({
      testFile: z.string().describe("The exact path of a spec, such as e2e-tests/login.spec.ts."),
      grep: z.string().optional().describe("Runs only the tests whose title matches this pattern."),
      flakeCheck: z
        .boolean()
        .optional()
        .describe("True for an unchanged rerun that tells a flaky failure from a real one."),
    }),
    failure: ({ testFile = "tests" }) => `Error running ${testFile}`,
    async run({ testFile, grep, flakeCheck }, { abortSignal: signal }) {
      const specs = await inFolder(listSpecs);
      // Only the model's spelling of the path is normalized; the result has to equal a listed file
      // exactly.
      const spec = specs.find(({ file }) => file === normalizeSpecPath(testFile));
      if (!spec)
        throw new ToolFailure(
          `There is no spec at ${testFile}, so nothing was run. These exist:\n${listOf(specs.map(({ file }) => file))}`,
        );
      const { file } = spec;
      const titles = spec.tests.map(({ title }) => title);
      // Made ahead because it serves twice: before the run, when no title can match, and after it,
      // when Playwright has reported no tests.
      const noMatch = new ToolFailure(
        `No test of ${file} ${grep ? `matches "${grep}"` : "was found"}, so nothing was run. Its tests:\n${listOf(titles)}`,
      );
      // What a title such as `adds ${item}` says, only Playwright knows.
      const mayMatch = (title: string) =>
        title.includes("${") || new RegExp(grep ?? "", "i").test(title);
      // Saves a run that can't find anything. One title with a placeholder is enough to let the
      // run decide.
      if (grep && !titles.some(mayMatch)) throw noMatch;
      if (attempts.remaining(file) <= 0) throw new ToolFailure(`Nothing was run. ${limitReached}`);
      // Not whether it is ready: after an isolated run or an edit of its settings it is still restarting, and the run waits.
      if (!runningApps.has(appId) && !appRuntimeService.isStarting(appId))
        throw new ToolFailure(`${appNotRunning} Ask the user to start it.`);

      const run = { appId, requestId, testFile: file, grep, timeoutMs, signal };
      const { results, infraError } = await runAppTests({ ...run, source: "agent" });
      // Must precede the look at the tests: a run that broke down says nothing about the spec and
      // must not use up an attempt.
      if (infraError) throw new ToolFailure(`The run gave no verdict:\n${infraError.message}`);
      const tests = results.flatMap((result) => result.tests ?? []);
      // Without this, an empty run would read as "0 of 0 passed" and clear the count of failures.
      if (tests.length === 0) throw noMatch;

      // Skipped and interrupted tests count as failed too, so a spec can't pass by skipping.
      const failed = tests.filter(({ status }) => status !== "passed");
      const summary = `${file}: ${tests.length - failed.length} of ${tests.length} test(s) passed.`;
      if (failed.length === 0) {
        // With a pattern, only some of the tests have run. The others may still fail, so the count
        // stays.
        if (!grep) attempts.notePass(file);
        if (flakeCheck) return `${summary} It passed unchanged, so its failure is flaky.`;
        const warning = await inFolder(warnOfUnitTests);
        return warning ? `${summary}\n\n${warning}` : summary;
      }
      // A flake check changes nothing in the spec, so its failure is neither counted nor compared
      // with the one before.
      const isUnchanged = !flakeCheck && attempts.noteFailure(file, failed).isUnchanged;
      // Read after the failure is noted, so the number in the report already includes this run.
      const remaining = attempts.remaining(file);
      const report = [
        summary,
        ...(await inFolder((folder) => describeFailures(turn, folder, failed))),
        isUnchanged && "Your last change did not alter the failure. Try a different approach.",
        remaining > 0 ? `${remaining} fix attempt(s) remain for this spec.` : limitReached,
      ];
      throw new ToolFailure(report.filter(Boolean).join("\n\n"));
    },
  });
}

/** Also shows the model the first screenshot. */
async function describeFailures(turn: TurnToolContext, folder: string, failed: TestCaseResult[]) {
  // Links are resolved first, since `relative` compares only the text of paths.
  const appPath = await realpath(folder);
  // A test may compare what the app's server alone should know.
  const mask = await readPrintedMask(appPath);
  const paragraphs = failed.map(({ title, status, error = "It was skipped.", screenshotPath }) => {
    const context = screenshotPath && join(dirname(screenshotPath), "error-context.md");
    const snapshot =
      context && existsSync(context)
        ? `\nThe page at that moment: ${relative(appPath, context).replaceAll("\\", "/")}`
        : "";
    const outcome = status === "failed" ? "failed" : "could not finish";
    // Masked before it is cut: a value split at the 2000th character might no longer be recognized
    // and would show in part.
    return `"${title}" ${outcome}:\n${mask(error).slice(0, maxErrorLength)}${snapshot}`;
  });

  // Only the first failure with a screenshot is tried. If its image can't be read, the report goes
  // out without one.
  const pictured = failed.find(({ screenshotPath }) => screenshotPath);
  const data =
    pictured?.screenshotPath && (await readTestScreenshot(appPath, pictured.screenshotPath));
  if (!pictured || !data) return paragraphs;
  const caption = `The screenshot of the failure of "${pictured.title}".`;
  turn.showImage({ caption, data, mediaType: "image/png" });
  return [...paragraphs, "The screenshot of the failure is attached."];
}
