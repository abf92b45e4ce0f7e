/*
 * Runs the recording controller against a fake host and a fake preview page, and checks which
 * draft, warnings and commands come out of it. Each test gets a fresh host whose recording calls
 * succeed, then drives the controller through `connect`, whose page answers commands on a timer.
 * Results are read from the store or, as generated statements, from the draft under review. Events
 * that the host sends on its own are imitated with `end`.
 */
import { createStore } from "jotai";
import { beforeEach, expect, test } from "vitest";
import {
  type RecordingEndedEvent,
  recordingContracts,
  recordingEvents,
  type RecordingStartResult,
} from "#bridge/contracts/recording.ts";
import type { RecorderCommand } from "#bridge/shared/preview-page/messages.ts";
import { recordedBodyStatements } from "#bridge/shared/recorder/statements.ts";
import { begunAtom } from "#ui/base/state/begun.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { RecordingController } from "./controller.ts";
import { idleRecorder, keptRecordingAtom, recorderStatesAtom } from "./state.ts";

const { startRecording, stopRecording, saveRecordedTestDraft, discardRecordedTestDraft } =
  recordingContracts;
const ok = { ok: true } as const;
const user = { mode: "neon-better-auth", email: "a@b.test", password: "pw" } as const;
/**
 * The session id has to equal the default in `end`, and the token has to be present, since the
 * controller refuses to record without one.
 */
const started: RecordingStartResult = {
  appId: 1,
  sessionId: "session",
  isolation: { mode: "none" },
  auth: { mode: "none" },
  authBootstrapToken: crypto.randomUUID(),
};

let host: TestHost;

beforeEach(() => {
  host = new TestHost();
  host.answer(startRecording, () => started);
  host.answer(stopRecording, () => ok);
  host.answer(saveRecordedTestDraft, () => ok);
  host.answer(discardRecordedTestDraft, () => ok);
});

/** A controller with a page that replies as the scripts in it do. */
function connect(
  signIn: { ok: boolean; path?: string; error?: string } = { ok: true },
  store = createStore(),
) {
  const commands: RecorderCommand["type"][] = [];
  // The delay matters: PageLink posts a command or reloads first and adds its waiter afterwards,
  // so an immediate answer would be missed and the wait would run into its timeout.
  const later = (...messages: Parameters<RecordingController["receive"]>[0][]) =>
    setTimeout(() => messages.forEach((message) => controller.receive(message)));
  const reload = () =>
    later(
      { type: "velkrin-studio-recorder-initialized" },
      { type: "velkrin-studio-auth-bootstrap-ready" },
    );
  const controller = new RecordingController(1, store, {
    reload,
    size: () => ({ width: 700, height: 600 }),
    post(command) {
      commands.push(command.type);
      // Without this echo of the request id, each stop would wait out the flush timeout of one
      // second.
      if (command.type === "flush-velkrin-studio-recorder")
        later({ type: "velkrin-studio-recorder-flushed", requestId: command.requestId });
      if (command.type !== "velkrin-studio-auth-login") return;
      const type = "velkrin-studio-auth-ready";
      // The first answer carries a foreign nonce and must be skipped; if it were accepted, the
      // test would open at "/stale".
      later(
        { type, ok: true, path: "/stale", nonce: "old" },
        { type, ...signIn, nonce: command.nonce },
      );
    },
  });
  const disconnect = controller.connect();
  const state = () => store.get(recorderStatesAtom).get(1) ?? idleRecorder;
  return {
    controller,
    commands,
    disconnect,
    state,
    statements: () => recordedBodyStatements(state().draft ?? expect.unreachable()),
    // Takes unknown data, so that a test can also send steps that the recorder's schema refuses.
    report: (action: unknown) =>
      controller.receive({ type: "velkrin-studio-recorder-action", action }),
  };
}

/**
 * The event is spread last, so a test can replace the session id, as the one with "older" does.
 */
const end = (event: Omit<RecordingEndedEvent, "appId">) =>
  host.send(recordingEvents.ended, { appId: 1, sessionId: "session", ...event });

// The rows are: no sign-in, so the chosen path opens the test; a sign-in that lands on "/inbox";
// one whose path leaves the app, so no opening step is stored and the statements fall back to "/";
// and a failed one, which continues signed out at the chosen path with one warning.
test.each([
  [undefined, ['await page.goto("/chosen");']],
  [{ ok: true, path: "/inbox" }, ["await signIn(page);", 'await page.goto("/inbox");']],
  [{ ok: true, path: "//evil.test" }, ["await signIn(page);", 'await page.goto("/");']],
  [{ ok: false, error: "sign-in failed (401)" }, ['await page.goto("/chosen");']],
])("after the sign-in %j the test opens with %j", async (signIn, opening) => {
  if (signIn) host.answer(startRecording, () => ({ ...started, auth: user }));
  const { controller, state, statements } = connect(signIn);
  await controller.start("/chosen");
  await controller.stopAndReview();
  expect(statements()).toEqual(opening);
  expect(state().warnings).toHaveLength(signIn?.ok === false ? 1 : 0);
});

test("each new document is armed, and only well-formed steps of a page are kept", async () => {
  const { controller, commands, report, statements } = connect();
  await controller.start();
  controller.receive({ type: "velkrin-studio-recorder-initialized" });
  // One activation comes from the start itself, the other from the document announced just above.
  // The document loaded during the start announced itself before the recorder was armed, so it
  // adds none.
  expect(commands).toEqual(Array(2).fill("activate-velkrin-studio-recorder"));

  // Of the page's three reports only "/own" survives: the second path resolves outside the app and
  // the click has text where `nth` needs a number. Being marked as initial does not let "/own"
  // replace the opening at "/".
  report({ kind: "navigate", path: "/own", initial: true });
  report({ kind: "navigate", path: "//evil.test" });
  report({ kind: "click", locator: { kind: "css", value: "a", nth: "0); exit(" } });
  controller.recordHistoryMove("back");
  controller.recordHistoryMove("reload");
  await controller.stopAndReview();
  // Arrives when the phase is no longer "recording", so it must not show up in the statements.
  report({ kind: "forward" });
  expect(statements().join(" ")).toBe(
    'await page.goto("/"); await page.goto("/own"); await page.goBack(); await page.reload();',
  );
});

test("what was recorded before a quit is under review after it, until it is discarded", async () => {
  const store = createStore();
  const { controller, report } = connect(undefined, store);
  await controller.start();
  report({ kind: "back" });
  const next = createStore();
  // Carries over just this atom, which stands for what outlives a quit; the rest of the new store
  // is empty.
  next.set(begunAtom, store.get(begunAtom));

  const { controller: later, state, statements } = connect(undefined, next);
  const steps = ['await page.goto("/");', "await page.goBack();"];
  // No polling is needed, because `connect` puts the kept draft under review before its first
  // await.
  expect([state().phase, statements()]).toEqual(["reviewing", steps]);
  expect(state().draft?.viewport).toEqual({ width: 700, height: 600 });
  // Exactly one save is expected: the first controller never stopped, so the call is the second
  // one handing the kept draft to the host again.
  expect(host.take(saveRecordedTestDraft)).toMatchObject([{ draft: state().draft }]);
  later.discardDraft();
  expect(next.get(keptRecordingAtom(1))).toBeUndefined();
});

test("what was recorded before a look at another app is under review after it", async () => {
  const { controller, report, disconnect, state } = connect();
  await controller.start();
  report({ kind: "back" });
  disconnect();
  await expect.poll(() => state().phase).toBe("reviewing");
  // A start at "/" stores no opening step, so the list holds just the reported one.
  expect(state().draft?.actions).toEqual([{ kind: "back" }]);
  expect([host.take(saveRecordedTestDraft), host.take(stopRecording)]).toMatchObject([[{}], [{}]]);
});

test("a draft is given up when its session ends with an error while it is saved", async () => {
  // The event arrives while the controller waits for this very answer, when its session already
  // counts as over. It can then only mark the session as failed, and the review discards the draft
  // it has just saved.
  host.answer(stopRecording, () => {
    end({ reason: "error", message: "Not restored" });
    return ok;
  });
  const { controller, state } = connect();
  await controller.start();
  await controller.stopAndReview();
  expect(state()).toBe(idleRecorder);
  expect(host.take(discardRecordedTestDraft)).toHaveLength(1);
});

test("the time limit keeps what was recorded, and the end of an older session is ignored", async () => {
  const { controller, report, state } = connect();
  await controller.start();
  report({ kind: "back" });
  // Were this error taken for the current session, the state would fall back to idle and the time
  // limit below would find nothing to keep.
  end({ reason: "error", sessionId: "older" });
  end({ reason: "timed-out", message: "Too long" });
  await expect.poll(() => state().phase).toBe("reviewing");
  expect(state().warnings?.map(String)).toEqual(["Too long"]);
});

test("what was recorded before a restart of the app is under review after it", async () => {
  const { controller, report, state } = connect();
  await controller.start();
  report({ kind: "back" });
  end({ reason: "app-stopped" });
  await expect.poll(() => state().phase).toBe("reviewing");
  // A stopped app is no failure, so the review opens without a warning.
  expect(state()).toMatchObject({ draft: { actions: [{ kind: "back" }] }, warnings: [] });
});

test("leaving the app while its recording starts ends the session and arms nothing", async () => {
  // Holds the host's answer back, so that the app is left while the controller still waits for it.
  const start = Promise.withResolvers<RecordingStartResult>();
  host.answer(startRecording, () => start.promise);
  const { controller, commands, disconnect, state } = connect();
  const starting = controller.start();
  disconnect();
  start.resolve(started);
  await starting;
  await expect.poll(state).toBe(idleRecorder);
  // No page link exists yet at that point, so not even a deactivation is posted.
  expect([host.take(stopRecording), commands]).toEqual([[{ appId: 1 }], []]);
});
