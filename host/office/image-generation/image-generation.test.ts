/*
 * Tests image generation from the outside: windows subscribe to the machine and dispatch events as
 * the user interface would, while a local server plays the engine. The helper `openWindow` wraps
 * this protocol, and its `submit` returns the outcome as a pending promise, so a test can act
 * while the job runs. The cases cover saving, failures, cancellation and the deletion of apps.
 * They share one host, and the last test resets it, so new tests belong before that one.
 */
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { distributedMachineContracts } from "#bridge/contracts/distributed-machine.ts";
import {
  imageGenerationContracts,
  imageGenerationEvents,
} from "#bridge/contracts/image-generation.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import {
  imageGenerationActorKey,
  type ImageGenerationJobSpec,
  imageGenerationSnapshotSchema,
} from "#bridge/shared/machines/image-generation.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { appTurns } from "#host/chat/turns/coordination.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { hang } from "#testing/services/server.ts";

const server = serveForTests({
  path: "/engine",
  env: (url) => ({ VELKRIN_STUDIO_ENGINE_URL: url }),
  // The answer unless a test scripts another one.
  respond: () => picture(),
});
const host = startTestHost();

/**
 * The envelope that the response schema demands: a number in `created` and a list in `data`.
 */
const engineSends = (data: object) => Response.json({ created: 1, data: [data] });
const picture = () => engineSends({ b64_json: btoa("a picture") });
const mediaOf = ({ folder }: TestApp) => join(folder, ".morvint", "media");
const address = {
  protocolVersion: 1,
  machineId: "image_generation",
  encodedKey: imageGenerationActorKey,
};

// Restores the gateway key, which one test removes, and forgets the requests and scripts of the
// test before.
beforeEach(() => {
  server.reset();
  writeSettings({ providerSettings: { auto: { apiKey: { value: "gateway-key" } } } });
});
afterEach(() => void vi.restoreAllMocks());

async function openWindow() {
  const window = host.openWindow();
  const subscribe = () => window.request(distributedMachineContracts.subscribe, address);
  // Subscribes before anything is dispatched.
  await subscribe();
  const dispatch = (encodedEvent: object) =>
    window.request(distributedMachineContracts.dispatch, {
      ...address,
      messageId: randomUUID(),
      encodedEvent,
    });
  const waitFor = (requestId: string) =>
    window.request(imageGenerationContracts.waitForOperation, { requestId });

  // The job, the request and the operation share one id, so a test can wait, cancel and check
  // headers with it. `spec` comes last and can override any field of the job.
  async function submit(app: TestApp, spec: Partial<ImageGenerationJobSpec> = {}) {
    const id = randomUUID();
    const target = { targetAppId: app.id, targetAppName: "Shop" };
    const job = { id, startedAt: 1, prompt: "a fox", themeMode: "plain", ...target, ...spec };
    const intent = { type: "SUBMIT", job, requestId: id, operationId: id };
    expect(await dispatch(intent)).toMatchObject({ kind: "applied" });
    // Must equal the reference that the machine holds for the job, or the cancellation is refused
    // as not meant for the active generation.
    const activeInvocationRef = { kind: "image-generation", entityKey: id, operationId: id };
    const cancel = { type: "CANCEL_REQUESTED", jobId: id, activeInvocationRef };
    return { id, cancel, outcome: waitFor(id) };
  }

  return {
    dispatch,
    waitFor,
    submit,
    /** Resolves when the engine has the request, which it answers only after `finish`. */
    async submitHeld(app: TestApp) {
      // One promise tells the test that the request has arrived, the other holds back the answer.
      // Waiting for the first makes sure that the job is truly running when the test goes on.
      const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<Response>()];
      server.script(/images/, () => {
        asked.resolve();
        return answer.promise;
      });
      const job = await submit(app);
      await asked.promise;
      return { ...job, finish: () => answer.resolve(picture()) };
    },
    toasts: () => window.received(imageGenerationEvents.presentation.channel),
    // Subscribes again for a fresh snapshot, and keeps only the jobs of the given app since the
    // actor holds those of all apps.
    jobsOf: async ({ id }: TestApp) =>
      imageGenerationSnapshotSchema
        .parse((await subscribe()).encodedState)
        .jobs.filter(({ targetAppId }) => targetAppId === id),
  };
}

const deleteApp = ({ id: appId }: TestApp) =>
  host.window.request(appContracts.deleteApp, { appId });

test("an image is saved outside the app's commits, and only its window is told", async () => {
  const [window, other, app] = [await openWindow(), await openWindow(), host.addApp()];
  const job = await window.submit(app, { prompt: "A red fox, at dawn!", themeMode: "3d-clay" });
  await job.outcome;

  const [fileName = ""] = readdirSync(mediaOf(app));
  // The name comes from the prompt in lower case, with underscores for spaces and punctuation,
  // followed by digits.
  expect(fileName).toMatch(/^generated_a_red_fox_at_dawn_\d+\.png$/);
  expect(readFileSync(join(mediaOf(app), fileName), "utf8")).toBe("a picture");
  // Git sees no change, although the file lies in the app's folder.
  expect(app.git("status", "--porcelain")).toBe("");
  const request = server.requests.find(({ path }) => path.endsWith("/images/generations"));
  expect(request?.headers).toMatchObject({
    authorization: "Bearer gateway-key",
    "x-velkrinstudio-request-id": job.id,
  });
  // The theme adds its own text after the prompt and an empty line. The body is JSON, so the line
  // breaks appear as escaped characters.
  expect(request?.body).toMatch(/"A red fox, at dawn!\\n\\nRender in a breathtaking /);

  const result = { fileName, appId: app.id };
  expect(window.toasts()).toMatchObject([
    { type: "progress", pendingCount: 1 },
    { type: "succeeded", result, pendingCount: 0 },
  ]);
  // The other window gets no message but does see the finished job in its snapshot. Waiting for
  // the result is refused as well, because the operation belongs to the first window.
  expect(other.toasts()).toEqual([]);
  expect(await other.jobsOf(app)).toMatchObject([{ status: "success", result }]);
  await expect(other.waitFor(job.id)).rejects.toThrow("Image generation operation not found");
});

describe("a job fails", () => {
  const failure = async () => (await (await openWindow()).submit(host.addApp())).outcome;

  // Each case breaks a later step than the one before: the status, the shape of the response, the
  // missing data, the protocol of the URL, and the connection for the download. All are expected
  // errors, hence the common failure kind `provider`.
  test.each<[string, () => Response]>([
    [
      "Image generation failed (HTTP 429). Please try again.",
      () => new Response("", { status: 429 }),
    ],
    ["Invalid response from image generation service", () => Response.json({ data: 1 })],
    ["No image data returned from generation service", () => engineSends({ url: null })],
    ["Image URL must use HTTPS", () => engineSends({ url: `${server.url}/fox.png` })],
    ["Failed to download generated image.", () => engineSends({ url: "https://127.0.0.1:1/" })],
  ])("with %s", async (message, respond) => {
    server.script(/images/, respond);
    expect(await failure()).toMatchObject({ kind: "failed", failureKind: "provider", message });
  });

  test("without a model and a gateway key", async () => {
    writeSettings({ providerSettings: {} });
    expect(await failure()).toMatchObject({ message: expect.stringMatching(/^Choose an image/) });
  });

  test("before it costs anything while the app's folder is missing", async () => {
    const app = host.addApp();
    rmSync(app.folder, { recursive: true });
    const job = await (await openWindow()).submit(app);
    expect(await job.outcome).toMatchObject({ message: expect.stringContaining("missing") });
    // The folder must not be created again by an attempt to save, and the engine must not have
    // been asked.
    expect([existsSync(app.folder), server.requests]).toEqual([false, []]);
  });

  test("when its time is up", async () => {
    server.script(/images/, hang);
    // Created before the spy replaces `AbortSignal.timeout`, so it is a real signal that fires
    // after 10 ms instead of two minutes.
    const timeout = AbortSignal.timeout(10);
    vi.spyOn(AbortSignal, "timeout").mockReturnValue(timeout);
    expect(await failure()).toMatchObject({ message: expect.stringContaining("timed out") });
  });

  test("when its download never ends", async () => {
    // Delivers 4 MiB at a time. Twelve chunks make 48 MiB and pass; the thirteenth makes 52 MiB
    // and exceeds the limit of 50.
    const endless = new ReadableStream({ pull: (stream) => stream.enqueue(Buffer.alloc(2 ** 22)) });
    // The first call stands for the engine and returns a URL, the second for the download.
    vi.spyOn(globalThis, "fetch")
      .mockResolvedValueOnce(engineSends({ url: "https://images.test/fox.png" }))
      .mockResolvedValueOnce(new Response(endless));
    expect(await failure()).toMatchObject({
      message: "Downloaded image exceeds maximum allowed size",
    });
  });
});

test("only the window that submitted a job can cancel it", async () => {
  const [window, other, app] = [await openWindow(), await openWindow(), host.addApp()];
  const job = await window.submitHeld(app);
  // The other window sends exactly the same event, so only the sender can be the reason for the
  // refusal.
  expect(await other.dispatch(job.cancel)).toMatchObject({ reason: "unauthorized" });
  await window.dispatch(job.cancel);
  expect(await job.outcome).toEqual({ kind: "cancelled", jobId: job.id });
  expect(window.toasts().at(-1)).toEqual({ type: "progress", pendingCount: 0 });
});

test("a job that is cancelled while it waits to be saved leaves no file", async () => {
  const [window, app] = [await openWindow(), host.addApp()];
  // An unfinished commit holds the app's files, so the job has its picture but can't save it yet.
  const commit = Promise.withResolvers<void>();
  void appOperationCoordinator.run(
    { appId: app.id, operation: "commit", resources: ["files"] },
    () => commit.promise,
  );
  const job = await window.submit(app);
  // The job has to reach the point of saving before it is cancelled; otherwise this would only
  // test a cancellation during the request.
  await vi.waitUntil(() => appOperationCoordinator.isBusy(app.id, ["media"]));
  await window.dispatch(job.cancel);
  commit.resolve();
  expect(await job.outcome).toMatchObject({ kind: "cancelled" });
  expect(existsSync(mediaOf(app))).toBe(false);
});

test("deleting an app ends its jobs, and those of another app survive", async () => {
  const [window, doomed, kept] = [await openWindow(), host.addApp(), host.addApp()];
  // Watches the clock so that the test can later fire the half-hour timer by hand.
  const schedule = vi.spyOn(defaultClock, "schedule");
  // Both jobs are held at the engine, so both are running when the deletion starts.
  const [lost, survivor] = [await window.submitHeld(doomed), await window.submitHeld(kept)];
  const deletion = deleteApp(doomed);
  // The job of the deleted app ends without an answer from the engine. The deletion itself is
  // awaited only after the survivor has finished, since it waits for running jobs of other apps
  // too.
  expect(await lost.outcome).toMatchObject({ kind: "disposed", cause: "app-deletion" });
  survivor.finish();
  await deletion;

  expect(await survivor.outcome).toMatchObject({ kind: "succeeded" });
  // The count of pending jobs rises to 2 with the submissions, falls to 1 when the deletion drops
  // one job, and to 0 when the other succeeds.
  expect(window.toasts()).toMatchObject([1, 2, 1, 0].map((pendingCount) => ({ pendingCount })));
  expect(existsSync(doomed.folder)).toBe(false);
  expect(await window.jobsOf(doomed)).toEqual([]);
  await expect(window.submit(doomed)).rejects.toThrow("Target app not found");

  // The timer of the other app's job was set during the deletion.
  expect(await window.jobsOf(kept)).toHaveLength(1);
  // Calls the callback of the timer directly instead of waiting for 30 minutes. The job disappears
  // only if the event still gets through after the deletion.
  schedule.mock.calls.find(([, delayMs]) => delayMs === 30 * 60_000)?.[0]();
  expect(await window.jobsOf(kept)).toEqual([]);
});

test("a deletion that fails early loses no running job", async () => {
  const [window, app, other] = [await openWindow(), host.addApp(), host.addApp()];
  const job = await window.submitHeld(other);
  // The other app's job gets its picture in the very step in which the deletion fails, so its
  // result arrives while the deletion is being undone.
  vi.spyOn(appTurns, "holdAppUnavailable").mockImplementation(() => {
    job.finish();
    throw new Error("Not now");
  });
  await expect(deleteApp(app)).rejects.toThrow("Not now");
  expect(await job.outcome).toMatchObject({ kind: "succeeded" });
  // The app that was to be deleted must accept jobs again.
  expect(await (await window.submit(app)).outcome).toMatchObject({ kind: "succeeded" });
});

// Last, since it leaves the host without a database.
test("a reset ends every job and the actor", async () => {
  const job = await (await openWindow()).submitHeld(host.addApp());
  await host.window.request(systemContracts.resetAll, undefined);
  expect(await job.outcome).toMatchObject({ kind: "disposed", cause: "actor" });
  // The actor itself is gone, not just its jobs.
  expect(mainActorHost.peek(address.machineId, imageGenerationActorKey)).toBeUndefined();
});
