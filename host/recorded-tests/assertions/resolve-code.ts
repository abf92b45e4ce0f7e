/*
 * Turns the plan that a user has approved into the statements of a spec. Steps get their code from
 * the recorded draft, unchanged assertions from the stored proposal, and the others from one
 * request to the chat's model. Proposed and newly written assertions alike must pass
 * `isRecordedAssertionStatement`. Whatever ends up without code is left out.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import {
  type AssertionItem,
  type AssertionProposalItem,
  type AssertionProposalPayload,
  isAssertionItem,
} from "#bridge/shared/recorder/records.ts";
import { recordedBodyStatements } from "#bridge/shared/recorder/statements.ts";
import { createLogger } from "#host/base/logging.ts";
import { callAssertionModel } from "./code-model.ts";
import { isRecordedAssertionStatement } from "./statement-check.ts";
import type { StoredProposal } from "./stored-proposal.ts";

const log = createLogger("test_assertion_handlers");

interface ResolvedPlan {
  /** Without the assertions for which there is no code. */
  items: AssertionProposalItem[];
  /**
   * Parallel to `items`: the statement at an index is the code of the item at that index.
   */
  statements: string[];
  /**
   * Undefined when no assertion needed the model, or when it wrote usable code for each that did.
   */
  warning: string | undefined;
}

/**
 * Gives each assertion of the user's plan its code: the proposed one while its description is
 * unchanged, else a new one from the model. Code that the window sends is never used.
 */
export async function resolveAssertionCode(
  { chatId, payload }: Pick<StoredProposal, "chatId" | "payload">,
  plan: readonly AssertionProposalItem[],
): Promise<ResolvedPlan> {
  // An assertion with a blank description counts as removed by the user, so it goes without a
  // warning.
  const kept = plan.filter((item) => item.kind === "step" || item.text.trim() !== "");
  const assertions = kept.filter(isAssertionItem);
  const proposed = await stillValidCode(payload, assertions);
  // An assertion that the proposal doesn't know has no entry in `proposed`, so added ones end up
  // here as well.
  const pending = assertions.filter(({ id, needsCode }) => needsCode || !proposed.has(id));
  const { written, warning } = await synthesizeAssertionCode({ ...payload, chatId }, kept, pending);

  const steps = recordedBodyStatements(payload.draft);
  const resolved: ResolvedPlan = { items: [], statements: [], warning };
  for (const item of kept) {
    const isStep = item.kind === "step";
    // `stepIndex` points into the statements of the draft and not into the plan, where assertions
    // stand between the steps.
    const code = isStep ? steps[item.stepIndex] : (written.get(item.id) ?? proposed.get(item.id));
    if (!code) continue;
    // Replaces the code that came with the plan, so the returned items hold exactly what the spec
    // will contain.
    resolved.items.push(isStep ? item : { ...item, code, needsCode: false });
    resolved.statements.push(code);
  }
  return resolved;
}

/**
 * Compares descriptions without the spaces around them, so "In the cart " still matches "In the
 * cart". The loop runs over the stored items, which keeps the plan's own `code` out of the result.
 */
async function stillValidCode({ items }: AssertionProposalPayload, assertions: AssertionItem[]) {
  const texts = new Map(assertions.map(({ id, text }) => [id, text.trim()]));
  const codeById = new Map<string, string>();
  for (const { id, text, code } of items.filter(isAssertionItem)) {
    if (code && texts.get(id) === text.trim() && (await isRecordedAssertionStatement(code)))
      codeById.set(id, code.trim());
  }
  return codeById;
}

/** Never fails the approval: what the model cannot write is left out, with a warning. */
async function synthesizeAssertionCode(
  proposal: AssertionProposalPayload & { chatId: number },
  plan: AssertionProposalItem[],
  pending: AssertionItem[],
): Promise<{ written: Map<string, string>; warning?: string }> {
  const written = new Map<string, string>();
  if (pending.length === 0) return { written };
  try {
    const request = buildAssertionRequest(proposal, plan, pending);
    for (const { id, code } of await callAssertionModel(proposal.chatId, request)) {
      // An answer for an assertion that wasn't asked about must not get in: the caller prefers
      // `written` to `proposed`, so it would replace code that the user has approved.
      if (!pending.some((item) => item.id === id)) continue;
      if (await isRecordedAssertionStatement(code)) written.set(id, code.trim());
      else log.warn(`Rejected unusable assertion code for ${id}: ${code}`);
    }
  } catch (error) {
    log.warn(`No assertion code for "${proposal.testTitle}": ${errorMessage(error)}`);
    const warning =
      pending.length === 1
        ? "Couldn't generate code for 1 edited assertion; it was skipped."
        : `Couldn't generate code for ${pending.length} edited assertions; they were skipped.`;
    return { written, warning };
  }
  // Counts both the assertions that the model passed over and those whose code was refused. With
  // two asked for and one refused, the warning speaks of one.
  const skipped = pending.filter(({ id }) => !written.has(id)).length;
  if (skipped === 0) return { written };
  const warning =
    skipped === 1
      ? "1 edited assertion couldn't be turned into working code and was skipped."
      : `${skipped} edited assertions couldn't be turned into working code and were skipped.`;
  return { written, warning };
}

/**
 * The numbers before the statements are the same as the step indexes in the lines below them, so
 * `a | after step 1 | In the cart` points to statement 1.
 */
function buildAssertionRequest(
  { testTitle, draft }: AssertionProposalPayload,
  plan: AssertionProposalItem[],
  pending: AssertionItem[],
): string {
  // `indexOf` compares by identity, so `pending` must hold the very objects of `plan` and no
  // copies. An assertion that stands before the first step gets -1.
  const stepBefore = (assertion: AssertionItem) =>
    plan.slice(0, plan.indexOf(assertion)).findLast((item) => item.kind === "step")?.stepIndex ??
    -1;
  return [
    `Playwright test: ${testTitle}`,
    "Statements:",
    ...recordedBodyStatements(draft).map((statement, index) => `${index}: ${statement}`),
    "",
    "Assertions to write:",
    ...pending.map((item) => `${item.id} | after step ${stepBefore(item)} | ${item.text}`),
  ].join("\n");
}
