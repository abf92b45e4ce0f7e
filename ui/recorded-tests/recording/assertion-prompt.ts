/*
 * Builds the message that asks the chat's agent to propose assertions for a recorded draft,
 * handing over the recording id and the statements themselves because no test file exists yet.
 */
import { quoteOutsideText } from "#bridge/shared/outside-text.ts";
import type { RecordedTestDraft } from "#bridge/shared/recorder/records.ts";
import { recordedBodyStatements } from "#bridge/shared/recorder/statements.ts";

export function buildAssertionRequestPrompt(draft: RecordedTestDraft): string {
  const { testName, draftId } = draft;
  // Counts from 0, while the review list on screen counts from 1: what the user calls step 3 is
  // line "2:" here, which the note further down tells the agent.
  const statements = recordedBodyStatements(draft).map((code, index) => `${index}: ${code}`);
  return [
    `Add assertions to the test I just recorded${testName ? `: "${testName}"` : ""}`,
    `Recording id: ${draftId}`,
    testName
      ? `Use "${testName}" as the test name — I chose it.`
      : "I didn't name it, so name it yourself from what the steps actually do.",
    `It isn't a file yet — here are its statements, numbered the way your generate_test_assertions tool counts them:${quoteOutsideText(statements.join("\n"))}`,
    `Note: I see these numbered from 1, not 0 — if I ask for a check after "step N", that's the statement you see as N-1.`,
    "Call generate_test_assertions with that recording id, a test name, one plain-English step description per statement, plus the assertions you'd propose. There's nothing to read and nothing to run — I'll review the proposal, and Morvint Studio generates the test file when I approve it.",
  ].join("\n\n");
}
