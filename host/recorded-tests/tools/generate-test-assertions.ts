/*
 * Turns the model's name, step descriptions and checks for a recorded flow into a card, then waits
 * for the user's decision. The input is first matched against the parked recording, and a mismatch
 * throws before anything is shown. After that the renamed draft is parked again, the windows learn
 * the name, and the card is written with the id of the request on which the tool waits. The model
 * gets back either the path of the written spec or the reason why there is none.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import { recordingEvents } from "#bridge/contracts/recording.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import {
  type AssertionProposalItem,
  type AssertionProposalPayload,
  normalizeTestName,
} from "#bridge/shared/recorder/records.ts";
import { recordedBodyStatements } from "#bridge/shared/recorder/statements.ts";
import { type AgentTool, defineTool, skipped } from "#host/agent/tool-set/tool.ts";
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { userInputService } from "#host/chat/user-input/index.ts";
import { buildAssertionTag } from "../assertions/proposal-tag.ts";
import { isRecordedAssertionStatement } from "../assertions/statement-check.ts";
import { findParkedTestDraft, parkTestDraft } from "../recording/parked-drafts.ts";

/**
 * The schema limits sizes only. Whether the steps and positions fit the recording is checked in
 * `buildPayload`, which knows the number of statements.
 */
const inputSchema = z.object({
  recordingId: z.string().describe("The recording id from the user's message."),
  testName: z.string().trim().min(1).describe("Says what the steps do."),
  steps: z
    .array(z.string().max(20_000))
    .describe("One plain-English description for each numbered statement, in the same order."),
  assertions: z
    .array(
      z.object({
        afterStep: z.int().describe("The number of the statement after which this is checked."),
        description: z.string().trim().min(1).max(2000).describe("The check in plain English."),
        code: z
          .string()
          .max(10_000)
          .optional()
          .describe(
            'One statement on one line, of locators and literals only, such as: await expect(page.getByText("Saved")).toBeVisible();',
          ),
      }),
    )
    .max(1000),
});
type Input = z.infer<typeof inputSchema>;

export function createGenerateTestAssertionsTool(turn: TurnToolContext): AgentTool {
  const { appId, chatId } = turn;
  return defineTool({
    name: "generate_test_assertions",
    effect: "acts",
    description:
      "Propose a name, step descriptions and assertions for a flow that the user has just recorded. Shows them on a card and waits until the user approves it, which writes the spec file, or closes it.",
    input: inputSchema,
    failure: () => "Error proposing assertions",
    async run(input, { abortSignal }) {
      // Throws on a wrong id, step count or position, so the model can correct its input and call
      // again without leaving a card behind.
      const payload = await buildPayload(appId, input);
      const { draft, testTitle } = payload;
      // This is the parked draft with only its name changed, so the name stays with the recording
      // while the user decides.
      parkTestDraft(appId, draft);
      const named = { appId, draftId: draft.draftId, testName: testTitle };
      broadcastToWindows(recordingEvents.draftNamed.channel, named);

      const proposalId = randomUUID();
      const question = { chatId, appId, proposalId, testTitle, classifier: "none" } as const;
      // The request must exist before the card, which carries its id, and the card must be written
      // before the wait, or the user would have nothing to answer.
      const requestId = userInputService.request({ kind: "test-assertions", ...question });
      turn.writeTag(buildAssertionTag({ proposalId, requestId, status: "proposed", payload }));
      const answer = await userInputService.park(requestId, abortSignal);

      // No answer is not a refusal: the card stays open for approval, and the model is told to
      // leave it alone.
      if (answer?.kind !== "test-assertions")
        throw skipped(
          "The user has not decided on the card, so no file was written. They can still approve it later. Run nothing and do not propose again.",
        );
      // An answer without a path means that the card was closed.
      if (!answer.specPath)
        throw skipped(
          "The user closed the card without approving it. No file was written. Run nothing and do not propose again.",
        );
      return `The user approved the test. It was written to ${answer.specPath} with ${answer.appliedCount} assertion(s). Verify it with run_tests.`;
    },
  });
}

async function buildPayload(appId: number, input: Input): Promise<AssertionProposalPayload> {
  // The results keep the order of the input, on which the order of checks after the same step
  // depends.
  const assertions = await Promise.all(input.assertions.map(toAssertionItem));
  const parked = findParkedTestDraft(appId, input.recordingId);
  if (!parked) {
    throw new Error(
      `There is no recording with the id "${input.recordingId}". Check the id; if it is right, the recording was discarded or saved, and the user has to record again.`,
    );
  }
  // The descriptions are matched to the statements by position alone, so one too few or too many
  // would shift the meaning of those that follow.
  const count = recordedBodyStatements(parked).length;
  if (input.steps.length !== count)
    throw new Error(`steps must hold ${count} descriptions, one for each statement.`);
  // Numbers start at 0: three statements allow 0 to 2. A check outside the range would match no
  // step below and vanish from the card without a word.
  if (assertions.some(({ afterStep }) => afterStep < 0 || afterStep >= count))
    throw new Error(`afterStep must be the number of a statement, from 0 to ${count - 1}.`);

  // Puts each check behind its step. Two steps with checks after 1 and 0 give step 0, its check,
  // step 1, its check.
  const items = input.steps.flatMap((text, stepIndex): AssertionProposalItem[] => [
    { kind: "step", stepIndex, text },
    ...assertions.filter(({ afterStep }) => afterStep === stepIndex).map(({ item }) => item),
  ]);
  const testName = normalizeTestName(input.testName);
  const draft = { ...parked, testName };
  return { version: 2, appId, draft, testTitle: testName, specPath: null, items };
}

/** Code that would be refused at the approval is not shown either. */
async function toAssertionItem({ afterStep, description, code = "" }: Input["assertions"][number]) {
  // A check without usable code isn't dropped. Its description goes on the card with `code` null
  // and `needsCode` set.
  const isUsable = await isRecordedAssertionStatement(code);
  const item: AssertionProposalItem = {
    kind: "assertion",
    id: randomUUID(),
    text: description,
    code: isUsable ? code.trim() : null,
    needsCode: !isUsable,
    origin: "model",
  };
  // The position is returned beside the item, since it serves only to place the item among the
  // steps.
  return { afterStep, item };
}
