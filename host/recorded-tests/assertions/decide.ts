/*
 * Carries out the user's decision on a proposal of assertions: it is either discarded or becomes a
 * written test. Both ways go through `withStoredProposal`, and the stored status decides what a
 * repeated call does. Approving first looks for a spec that the recording already has, then gets
 * the code, and then looks again before it writes. The proposal is marked as approved only after
 * the spec exists, so a failure before that leaves it open for another try.
 */
import { recordingEvents } from "#bridge/contracts/recording.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { ErrorKind, validationError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import {
  type AssertionProposalItem,
  countAssertionItems,
} from "#bridge/shared/recorder/records.ts";
import { recordChange } from "#host/apps/changes/record.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { findRecordedSpec, writeRecordedSpec } from "../recording/recorded-spec.ts";
import { specFolder } from "../specs/paths.ts";
import { appPathOf, changeTestFiles } from "../specs/test-files.ts";
import { buildConfigs, keepTestsFromBuild } from "../toolchain/own-build.ts";
import { warnOfUnitTests } from "../toolchain/unit-tests.ts";
import { resolveAssertionCode } from "./resolve-code.ts";
import { type ProposalRef, type StoredProposal, withStoredProposal } from "./stored-proposal.ts";

const log = createLogger("test_assertion_handlers");

const refuseWhenRecording = "generate this test";

/**
 * A warning doesn't mean failure: the approval stands, and the text only tells the user what was
 * different.
 */
interface Approval {
  specPath: string;
  appliedCount: number;
  warning?: string | undefined;
}

export function discardAssertions(ref: ProposalRef): Promise<void> {
  return withStoredProposal(ref, "discarded", (proposal) => {
    // A plan that is already approved or discarded stays as it is, so a late click can't undo an
    // approval.
    if (proposal.status !== "proposed") return;
    proposal.store({ status: "discarded", requestId: undefined });
    log.info(`Discarded assertion proposal ${ref.proposalId} (chat ${ref.chatId})`);
  });
}

/** Writes the spec of a proposal, as the user has edited it. May be repeated after any failure. */
export function applyAssertions(
  ref: ProposalRef,
  plan: AssertionProposalItem[],
): Promise<Approval> {
  return withStoredProposal(ref, "applied", async (proposal) => {
    const approval = await approve(proposal, plan);
    const { appId, draft } = proposal.payload;
    const consumed = { appId, draftId: draft.draftId, specPath: approval.specPath };
    // An approval stored without a path yields an empty one, and then there is no spec to
    // announce.
    if (consumed.specPath) {
      // The recording itself stays parked: whoever has the answer written anew needs it again.
      broadcastToWindows(recordingEvents.draftConsumed.channel, consumed);
    }
    return approval;
  });
}

async function approve(proposal: StoredProposal, plan: AssertionProposalItem[]): Promise<Approval> {
  const { payload, status } = proposal;
  const { appId, draft } = payload;
  // A repeated approval answers from what is stored. It neither asks the model nor writes anything
  // again, and the plan passed in is ignored.
  if (status === "approved") {
    const appliedCount = countAssertionItems(payload.items);
    const warning = "This test was already generated.";
    return { specPath: payload.specPath ?? "", appliedCount, warning };
  }
  if (status === "discarded") {
    throw new VelkrinStudioError(
      "This assertion plan was closed, so it can't be applied. Ask for assertions again to get a fresh one.",
      ErrorKind.Precondition,
    );
  }
  // Only the recorded steps must match; assertions may be edited, moved or removed. Steps 0, 1 and
  // 2 give "0,1,2" wherever assertions stand between them, but a plan without step 1 gives "0,2"
  // and is refused.
  if (stepOrder(plan) !== stepOrder(payload.items))
    throw validationError("The approved plan doesn't match the recorded steps.");

  const resources = [readResourceClaim("app-path"), readResourceClaim("test-files")];
  // This early look spares a call of the model when the spec exists already.
  const adopted = await appOperationCoordinator.run(
    { appId, operation: "find-recorded-test", resources, refuseWhenRecording },
    () => adoptWrittenSpec(proposal, appPathOf(appId)),
  );
  if (adopted) return adopted;

  // Outside the app's operations: a slow model must not hold the app.
  const { items, statements, warning } = await resolveAssertionCode(proposal, plan);
  const request = { appId, operation: "write-recorded-test", refuseWhenRecording };
  return changeTestFiles(request, async (appPath) => {
    // The app was free while the model worked, so a spec may have appeared since the first look.
    const writtenMeanwhile = await adoptWrittenSpec(proposal, appPath);
    if (writtenMeanwhile) return writtenMeanwhile;

    const warnings = [warning, await warnOfUnitTests(appPath)].filter(Boolean);
    // Stored before the write. If the spec is written but the approval is not, the next try finds
    // the spec and approves it with these items instead of the ones first proposed.
    proposal.store({ payload: { ...payload, pendingWriteItems: items } });
    const recording = { appPath, draft, proposalId: proposal.proposalId };
    const write = async () => {
      await keepTestsFromBuild(appPath);
      return writeRecordedSpec(recording, statements);
    };
    const { turnId: record } = proposal;
    // So that an undo of the answer takes the test back, too.
    const places = [specFolder, ...buildConfigs];
    // With a turn, the write runs inside its record of changes, which wraps the result; without
    // one, it runs directly.
    const { specPath, rollBack } = record
      ? (await recordChange({ folder: appPath, record }, places, write)).result
      : await write();
    try {
      const approval = markApproved(proposal, specPath, items);
      log.info(`Generated ${specPath} with ${approval.appliedCount} assertion(s)`);
      return { ...approval, warning: warnings.join("\n") || undefined };
    } catch (error) {
      // The spec is there but the proposal couldn't be marked, so the write is rolled back before
      // the error goes on to the caller.
      await rollBack();
      throw error;
    }
  });
}

/** Approves the proposal with the spec that its recording has already, if it has one. */
async function adoptWrittenSpec(
  proposal: StoredProposal,
  appPath: string,
): Promise<Approval | undefined> {
  const { draft, items, pendingWriteItems } = proposal.payload;
  const found = await findRecordedSpec({ appPath, draft, proposalId: proposal.proposalId });
  if (!found) return undefined;
  const { specPath, isOfProposal } = found;
  // A spec of this very proposal counts with its assertions, preferably those stored just before
  // the write. A spec that the recording got in another way has none of them, so only the steps
  // are kept.
  if (isOfProposal) return markApproved(proposal, specPath, pendingWriteItems ?? items);
  return {
    ...markApproved(proposal, specPath, stepsOf(items)),
    warning: `This recording was already saved as ${specPath}, so no assertions were added.`,
  };
}

function markApproved(proposal: StoredProposal, specPath: string, items: AssertionProposalItem[]) {
  // Clearing the pending items matters, as they describe a write that is now finished; from here
  // on `items` holds what the spec was approved with.
  const payload = { ...proposal.payload, specPath, items, pendingWriteItems: undefined };
  proposal.store({ status: "approved", requestId: undefined, payload });
  return { specPath, appliedCount: countAssertionItems(items) };
}

const stepsOf = (items: AssertionProposalItem[]) => items.filter((item) => item.kind === "step");

const stepOrder = (items: AssertionProposalItem[]) =>
  stepsOf(items)
    .map(({ stepIndex }) => stepIndex)
    .join();
