/*
 * Drives planning, proposals and runs through the same contracts that a window uses, against a
 * test host whose model gives scripted replies. Each scenario queues a reply or failure first,
 * then starts a run, waits for its end and looks at the stored proposals or the consensus file.
 * The host and the model are shared by the whole file, so every scenario adds an app of its own.
 * The last table checks the reading of reports without a host.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { missionContracts } from "#bridge/contracts/mission.ts";
import { workerPlanningContracts as planning } from "#bridge/contracts/worker-planning.ts";
import { workerProposalContracts as proposals } from "#bridge/contracts/worker-proposal.ts";
import { workerContracts as runs } from "#bridge/contracts/worker.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { parseProposalFromReport } from "./plan.ts";
import { createPlanningScheduler } from "./planning.ts";

const model = scriptModel();
const host = startTestHost();

/**
 * Polls until the run has left "running" and gives back that run. A run that is not found is falsy
 * too, so the polling goes on until Vitest's timeout.
 */
const endOf = (runId: number) =>
  vi.waitUntil(
    async () => {
      const run = await host.window.request(runs.getRun, runId);
      return run?.status !== "running" && run;
    },
    { interval: 20 },
  );

test("planning proposes once when it is due, and an approval carries the proposal out once", async () => {
  const projectId = host.addApp().id;
  // The first call stores a cadence while planning is off; the second leaves it out, to show that
  // enabling keeps what was stored.
  await host.window.request(planning.set, { projectId, enabled: false, cadence: "daily" });
  expect(await host.window.request(planning.set, { projectId, enabled: true })).toMatchObject({
    cadence: "daily",
  });
  // The plan sits between a think block and loose prose, so it has to be extracted. The word
  // "token" in its name matches the credential pattern, which brings up the guardrail expected
  // below.
  model.reply('<think>Hm</think>I plan: {"name": "Rotate the token", "steps": ["Do it"]} Fine?');
  const scheduler = createPlanningScheduler();
  await scheduler.run();
  // The first pass has set lastPlannedAt, so this one must find nothing due; hence a single run
  // below.
  await scheduler.run();
  const started = await host.window.request(runs.listRuns, undefined);
  expect(started).toHaveLength(1);
  await endOf(started[0]!.id);

  const list = () => host.window.request(proposals.list, { projectId });
  const [proposal] = await list();
  expect(proposal).toMatchObject({
    summary: "Rotate the token",
    steps: ["Do it"],
    guardrailFlags: ["Never commit credentials, API keys, or secrets"],
    consensusDiff: "- (none)\n+ Rotate the token",
  });

  model.reply("Rotated");
  const approve = () => host.window.request(proposals.approve, { proposalId: proposal!.id });
  // Both approvals start together. The lock lets the first one finish, and the second then meets a
  // proposal that is already approved. Its error becomes a string so that Promise.all does not
  // reject.
  const [{ runId }, refusal] = await Promise.all([approve(), approve().catch(String)]);
  expect(refusal).toContain("Proposal is not pending");
  expect(await endOf(runId)).toMatchObject({
    status: "completed",
    steps: [{ summary: "Rotated" }],
  });
  // The outcome can be checked without more waiting, because a run is marked completed only after
  // its finalize step.
  expect(await list()).toMatchObject([
    { status: "approved", executionOutcome: { evidence: "Rotated" } },
  ]);

  // A second planning run gives a second proposal. The list has the newest first, so index 0 below
  // is the new one and the approved one stays.
  await endOf((await host.window.request(planning.planNow, { projectId })).runId);
  await host.window.request(proposals.reject, {
    proposalId: (await list())[0]!.id,
    feedback: "Too\nsoon",
  });
  expect(await list()).toHaveLength(1);
  // The line break in the feedback has become a space, which keeps the entry on one line. The
  // history runs from newest to oldest.
  expect(await host.window.request(planning.getConsensus, { projectId })).toMatchObject({
    phase: "Exploring",
    nextAction: "Rejected: Too soon",
    history: ["rejected", "proposed", "executed", "proposed"].map((word) =>
      expect.stringContaining(word),
    ),
  });
});

test("while an app's folder is missing, neither its workers nor a new mission make it anew", async () => {
  const { id: projectId, folder } = host.addApp();
  // Only the folder goes; the app's row stays. Reading the consensus must still give the defaults,
  // and neither request may create the folder.
  rmSync(folder, { recursive: true });
  const consensus = await host.window.request(planning.getConsensus, { projectId });
  expect(consensus).toMatchObject({ phase: "Exploring" });
  const brief = { projectId, title: "Shop", objective: "Sell" };
  const mission = host.window.request(missionContracts.createMission, brief);
  await expect(mission).rejects.toThrow("folder is missing");
  expect(existsSync(folder)).toBe(false);
});

test("a run keeps what people wrote into the consensus file", async () => {
  const app = host.addApp();
  const path = ".workers/consensus.md";
  // Ends right at the "Next Action" heading, so that the same text can be expected unchanged in
  // front of both the old entry and the new one.
  const own = "# Our team\n\nAsk Ada first.\n\n## Roles\n- Ada\n  - designs\n\n## Next Action\n";
  app.write({ [path]: `${own}Rest\n\n## Method\nSmall steps\n` });
  // A name that looks like a heading: its marks are dropped where it becomes the next action, but
  // stay within the history line.
  model.reply('{"name": "## Draw"}');
  await endOf((await host.window.request(planning.planNow, { projectId: app.id })).runId);
  const text = readFileSync(join(app.folder, path), "utf8");
  expect(text).toContain(`${own}Draw\n\n## Method\nSmall steps\n\n## Last Updated\n`);
  expect(text).toMatch(/\n\n## History\n- .* — proposed: ## Draw\n$/);
});

test("a run that fails or is cancelled proposes nothing", async () => {
  const projectId = host.addApp().id;
  const plan = async () => (await host.window.request(planning.planNow, { projectId })).runId;
  model.fail(401, "The key is wrong");
  expect(await endOf(await plan())).toMatchObject({
    status: "failed",
    errorMessage: expect.stringContaining("The key is wrong"),
  });

  const stream = model.stream("Thinking");
  const runId = await plan();
  // Waits until the model has been asked, so that the cancellation meets a turn under way.
  await stream.requested;
  await host.window.request(runs.cancelRun, runId);
  // The step says "failed" even here: recordFailure closes the step the same way in both cases and
  // only then tells a cancelled run from a failed one.
  expect(await endOf(runId)).toMatchObject({ status: "cancelled", steps: [{ status: "failed" }] });
  expect(await host.window.request(proposals.list, { projectId })).toEqual([]);
});

// In the first report the outer braces hold no valid JSON, so the inner object must be found, past
// an escaped quote and a brace inside its string. In the third, the unknown type makes the whole
// plan invalid, so the report itself becomes the summary.
test.each([
  ['{"open": 1, then {"name": "a \\" }"} and }', 'a " }'],
  ['{"proposedAction": "Act"}', "Act"],
  ['{"name": "Ad", "type": "marketing"}', '{"name": "Ad", "type": "marketing"}'],
  ["No plan", "No plan"],
])("the report %s proposes %s", (report, summary) => {
  expect(parseProposalFromReport(report).summary).toBe(summary);
});
