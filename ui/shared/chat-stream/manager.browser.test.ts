/*
 * Runs `ChatStreamManager` through a `RemoteMachineClient` against a scripted host, from the
 * submission of a turn to what its end changes in the window. A test sets `host.answer` to choose
 * the receipt for an intent, calls `host.publish` to move the chat's state, and reads
 * `host.intents()` to see what arrived. A receipt and a published outcome are separate steps, and
 * many cases turn on their order. Each test gets a new host and manager, as the streams remember
 * which turns and revisions they have seen.
 */
import { QueryClient } from "@tanstack/react-query";
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { chatContracts, type ChatMessage } from "#bridge/contracts/chat.ts";
import {
  chatActorKey,
  type ChatStreamIntent,
  chatStreamWindowMachine,
  type ChatTurnAcceptance,
  type ChatTurnCompletion,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import { hashChatTurnPayload } from "#bridge/shared/chat-turns/intent.ts";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { isPreviewOpenAtom } from "#ui/base/state/panels.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import type { ChatSubmitRequest } from "./chat-stream.ts";
import type { ChatStreamRuntimeDeps } from "./finished-turn.ts";
import { ChatStreamManager, type FinishedChatStream } from "./manager.ts";
import { ChatHost } from "./test-support/test-chat-host.ts";

let host: ChatHost;
let manager: ChatStreamManager;

beforeEach(() => {
  host = new ChatHost();
  const client = new RemoteMachineClient(host);
  client.start();
  manager = new ChatStreamManager(client);
});

/** Submits a prompt, and tells what its callbacks receive. */
function submit(prompt: string, request: Partial<ChatSubmitRequest> = {}) {
  const heard: unknown[] = [];
  manager.submit({
    chatId: 7,
    prompt,
    // The defaults stand before the spread, so a test can replace a callback; what that one hears
    // is then missing from the list.
    onAccepted: () => heard.push("accepted"),
    onAcceptanceRejected: (message) => heard.push(message),
    onAcceptanceError: (error) => heard.push((error as Error).message),
    onSettled: (settlement) => heard.push(settlement),
    ...request,
  });
  return heard;
}

type Submitted = Extract<ChatStreamIntent, { type: "SUBMIT" }>["intent"];
const submitted = (count: number): Promise<Submitted> =>
  vi.waitFor(() => {
    // Counts from one and over all intents, so a cancel or a queue change takes up a place too.
    // The throw makes `waitFor` try again until the turn has arrived.
    const intent = host.intents()[count - 1];
    if (intent?.type !== "SUBMIT") throw new Error("No turn was submitted");
    return intent.intent;
  });

const completionOf = ({ intentId, invocationRef }: Submitted): ChatTurnCompletion => ({
  intentId,
  invocationRef: invocationRef!,
  outcome: "completed",
  targetAppId: null,
});

test("turns reach the host in their order, sealed, and tell how they end", async () => {
  const file = new File(["hello"], "notes.txt", { type: "text/plain" });
  // A file without content or type is the edge case of the encoding: its data URL ends at the
  // comma, and the browser fills in the general binary type.
  const empty = new File([], "empty.bin");
  const attachments = [file, empty].map((one) => ({ file: one, type: "chat-context" as const }));
  const first = submit("one", { attachments });
  const second = submit("two");
  // The host is still idle here. The stream lays the first turn without an answer over the host's
  // snapshot, so the view reacts before anything is sent.
  expect(manager.getSnapshot(7).phase).toBe("admitting");
  // `toBe` compares identity: the overlaid snapshot must be the same object until the host's
  // snapshot or the waiting turn changes, or a view that compares snapshots would see a change at
  // each read.
  expect(manager.getSnapshot(7)).toBe(manager.getSnapshot(7));

  const one = await submitted(1);
  const two = await submitted(2);
  expect([one.prompt, two.prompt]).toEqual(["one", "two"]);
  // Both turns have been sent and neither is answered, so the older one is shown.
  expect(manager.getSnapshot(7).invocationRef).toEqual(one.invocationRef);
  // The sender hashes the payload before it adds `payloadHash`, while this call passes the sealed
  // intent. The two agree only if the hash leaves that field out.
  expect(one.payloadHash).toBe(await hashChatTurnPayload(one));
  expect(one.attachments?.map(({ data }) => data)).toEqual([
    "data:text/plain;base64,aGVsbG8=",
    "data:application/octet-stream;base64,",
  ]);

  const accept = ({ intentId }: Submitted, acceptance: ChatTurnAcceptance["acceptance"]) =>
    host.publish({ phase: "streaming", lastAcceptance: { intentId, acceptance } });
  accept(one, "message-accepted");
  accept(two, "queued");
  // A queued turn settles at its acceptance, with `success: false`, and is then forgotten; the
  // first one stays open until its completion.
  expect([first, second]).toEqual([["accepted"], [{ success: false, queued: true }]]);
  expect(manager.getIsStreaming(7)).toBe(true);
  host.publish({ phase: "finalizing", lastCompletion: completionOf(one) });
  expect(first[1]).toEqual({ success: true, pausedByStepLimit: undefined });
  // Each submission holds the chat in view until it settles. A count above zero would mean that
  // one of them was not released.
  await vi.waitFor(() => expect(host.countSubscriptions()).toBe(0));
});

test("a turn that is still being sent can be stopped", async () => {
  submit("one");
  expect(manager.getSnapshot(7).capabilities.canCancel).toBe(true);
  // The cancel waits for the deliveries under way, since the host can't stop a turn it has not
  // received. That is why the submission is intent 0 and the cancel intent 1.
  manager.ensure(7).send({ type: "cancel" });
  const { invocationRef } = await submitted(1);
  await vi.waitFor(() => expect(host.intents()[1]).toEqual({ type: "CANCEL", invocationRef }));
});

test("stopping a turn that has just ended reports no failure", async () => {
  const report = vi.spyOn(console, "error").mockReturnValue();
  submit("one");
  const { intentId, invocationRef } = await submitted(1);
  const accepted = { intentId, acceptance: "message-accepted" } as const;
  const capabilities = { ...manager.getSnapshot(7).capabilities, canCancel: true };
  host.publish({ phase: "streaming", invocationRef, capabilities, lastAcceptance: accepted });
  // The turn is still running after the refusal, so the stream resyncs, finds the cancel still
  // wanted and reports the failure once. This shows that the silence checked further down is not
  // simply the rule.
  host.answer = () => ({ kind: "rejected", reason: "unauthorized" });
  manager.ensure(7).send({ type: "cancel" });
  await vi.waitFor(() => expect(report).toHaveBeenCalledOnce());

  // The turn ends before the refusal arrives. With no `invocationRef` left, the operation no
  // longer matches the one the user stopped, and the refusal is dropped.
  host.answer = () => {
    host.publish({ phase: "idle", invocationRef: null });
    return { kind: "rejected", reason: "unauthorized" };
  };
  manager.ensure(7).send({ type: "cancel" });
  await vi.waitFor(() => expect(manager.getSnapshot(7).phase).toBe("idle"));
  // That nothing happens can't be waited for, so a late report gets 50 ms to show up.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(report).toHaveBeenCalledOnce();
});

test("a turn that does not start says why", async () => {
  const refused = submit("refused");
  const { intentId } = await submitted(1);
  // The host gives no error text here, so the stream falls back to its own phrase. The reason is
  // told before the settlement.
  host.publish({ lastAcceptance: { intentId, acceptance: "rejected" } });
  expect(refused).toEqual(["Chat submission rejected", { success: false }]);

  // This refusal is in the receipt, not in a published acceptance, so it comes by
  // `onAcceptanceError`.
  host.answer = () => ({ kind: "rejected", reason: "unauthorized" });
  const denied = submit("denied");
  await vi.waitFor(() => expect(denied).toHaveLength(2));
  expect(denied[0]).toBe("Chat submission rejected: unauthorized");

  host.setStatus("disconnected");
  vi.spyOn(console, "error").mockReturnValue();
  const lost = submit("lost");
  await vi.waitFor(() => expect(lost).toHaveLength(2));
  expect(lost[0]).toBe("Remote machine transport disconnected");
  // A failed submission must be taken out of the stream, or the chat would show as admitting for
  // good.
  expect(manager.getSnapshot(7).phase).toBe("idle");
});

test("nobody is notified of the turns of a deleted chat", async () => {
  const heard = submit("one");
  const { intentId } = await submitted(1);
  // Disposal forgets the submission, so the acceptance published next finds no request whose
  // callbacks it could call.
  manager.disposeKey(7);
  host.publish({ lastAcceptance: { intentId, acceptance: "message-accepted" } });
  await vi.waitFor(() => expect(host.countSubscriptions()).toBe(0));
  expect(heard).toEqual([]);
});

/** A window that follows the chat, with all that a finished turn changes in it. */
function openWindow(settings = {}) {
  const store = createStore();
  const queryClient = new QueryClient();
  const deps: ChatStreamRuntimeDeps = {
    store,
    queryClient,
    getSettings: () => ({ ...defaultUserSettings("u1"), ...settings }),
    setPackageManagerWarning: vi.fn<ChatStreamRuntimeDeps["setPackageManagerWarning"]>(),
    requestCapture: vi.fn<(appId: number, reason: string) => void>(),
  };
  manager.registerRuntimeDeps(deps);
  const finished: FinishedChatStream[] = [];
  manager.subscribeStreamFinished((turn) => finished.push(turn));
  // The listener has nothing to do, but the subscription is needed: a stream follows the host only
  // while something holds it, and would miss the end of a turn otherwise.
  manager.ensure(7).subscribe(() => {});
  return { ...deps, finished };
}

const invocationRef = (operationId: string) =>
  ({ kind: "chat-stream", entityKey: 7, operationId }) as const;
/**
 * The id serves as intent and as operation, so turns with different ids differ both for the check
 * on new completions and for the one on the latest turn.
 */
const turn = (intentId: string): ChatTurnCompletion => ({
  intentId,
  invocationRef: invocationRef(intentId),
  outcome: "completed",
  targetAppId: 3,
});

test("a finished turn brings the window up to date, but not one that ended before", async () => {
  const page = new TestHost();
  const answer: ChatMessage = { id: 2, role: "assistant", content: "abc" };
  const chat = { id: 7, appId: 3, title: "", chatMode: null, referencedApps: [] };
  page.answer(chatContracts.getChat, () => ({ ...chat, messages: [answer] }));
  // Published before the window follows the chat. The first snapshot holds a completion that this
  // window did not submit, so it is remembered but not announced.
  host.publish({ lastCompletion: turn("earlier") });
  const { finished, queryClient, store, ...window } = openWindow();
  store.set(isPreviewOpenAtom, false);
  store.set(selectedChatIdAtom, 7);
  store.set(chatMessagesAtom, new Map([[7, [{ ...answer, content: "abcd" }]]]));
  const refreshed = vi.spyOn(queryClient, "invalidateQueries");
  const warnings = vi.spyOn(console, "warn").mockReturnValue();
  // The first snapshot must have arrived before the next completion is published. Otherwise "new"
  // would itself come first and pass for an old turn.
  await vi.waitFor(() => expect(manager.getSnapshot(7).lastCompletion).not.toBeNull());
  expect(finished).toEqual([]);

  manager.setPreview(7, "soon");
  const warningMessages = ["Install pnpm 10", "Disk is full"];
  host.publish({ lastCompletion: { ...turn("new"), updatedFiles: true, warningMessages } });
  expect(finished).toMatchObject([{ chatId: 7, outcome: "completed" }]);
  expect(refreshed.mock.calls.map(([filter]) => filter?.queryKey)).toEqual([
    queryKeys.chats.all,
    queryKeys.proposals.detail({ chatId: 7 }),
    queryKeys.tokenCount.all,
    queryKeys.apps.detail({ appId: 3 }),
    queryKeys.versions.list({ appId: 3 }),
    queryKeys.uncommittedFiles.byApp({ appId: 3 }),
  ]);
  // The two warnings part ways: the one about pnpm goes to app 3, and the other is the only one to
  // reach the console.
  const releaseAge = { kind: "release-age", message: "Install pnpm 10" };
  expect(window.setPackageManagerWarning).toHaveBeenCalledWith(3, releaseAge);
  expect(warnings.mock.calls).toEqual([["Disk is full"]]);
  expect(window.requestCapture).toHaveBeenCalledWith(3, "stream");
  expect([store.get(isPreviewOpenAtom), manager.previews.getSnapshot(7)]).toEqual([true, ""]);

  // Beside another chat the panel stays as it is.
  store.set(selectedChatIdAtom, 8);
  store.set(isPreviewOpenAtom, false);
  // The turn still counts as finished, which makes two, though its chat is not the selected one.
  host.publish({ lastCompletion: { ...turn("unseen"), updatedFiles: true } });
  expect([finished.length, store.get(isPreviewOpenAtom)]).toEqual([2, false]);

  // The window is ahead of the database.
  const detail = queryKeys.chats.detail({ chatId: 7 });
  await vi.waitFor(() => expect(queryClient.getQueryData(detail)).toMatchObject({ id: 7 }));
  expect(store.get(chatMessagesAtom).get(7)).toMatchObject([{ content: "abcd" }]);
});

test("what was read for a turn is dropped once the next one runs", async () => {
  const page = new TestHost();
  // Held open so that the test decides when the read ends, here after the next turn has begun.
  const answer = Promise.withResolvers<never>();
  page.answer(chatContracts.getChat, () => answer.promise);
  const { queryClient } = openWindow();
  await vi.waitFor(() => expect(host.countSubscriptions()).toBe(1));
  host.publish({ lastCompletion: turn("one") });
  // Operation "two" now runs while the read belongs to "one", which makes that read out of date.
  host.publish({ phase: "streaming", invocationRef: invocationRef("two") });
  answer.resolve({ id: 7, messages: [] } as never);
  // One timer turn lets the read go on past its await, so that a wrong write would be there to
  // see.
  await new Promise((resolve) => setTimeout(resolve));
  expect(queryClient.getQueryData(queryKeys.chats.detail({ chatId: 7 }))).toBeUndefined();
});

test("the queue changes only as the user saw it", async () => {
  // The revision stays at 4 for each call, like a view that has not been drawn again.
  const pause = () => manager.dispatchQueueEvent(7, { type: "PAUSE_QUEUE" }, 4);
  const end = (outcome: "applied" | "rejected", error?: string) => {
    host.answer = ({ encodedEvent }) => {
      const { mutationId } = encodedEvent as { mutationId: string };
      // The outcome follows the receipt in a later task. A change must wait for both, and finds
      // its outcome by the mutation id.
      setTimeout(() => host.publish({ lastQueueMutation: { mutationId, outcome, error } }));
      return { kind: "applied" };
    };
  };
  end("applied");
  // The second follows before the view shows the first.
  await Promise.all([pause(), pause()]);
  // Once the first change is applied, the stream knows revision 5 as its own. The second also
  // starts from 4, steps over 5 and is sent with 5, so the window does not conflict with itself.
  expect(host.intents()).toMatchObject([
    { type: "PAUSE_QUEUE", expectedQueueRevision: 4 },
    { type: "PAUSE_QUEUE", expectedQueueRevision: 5 },
  ]);
  end("rejected");
  await expect(pause()).rejects.toThrow("Chat queue mutation was rejected");
  // An ignored intent and a rejection for `revision-conflict` both mean that the queue has moved
  // on, so they give the user the same message.
  host.answer = () => ({ kind: "ignored", reason: "queue-revision-conflict" });
  await expect(pause()).rejects.toThrow("Chat queue changed in another window");
  host.answer = () => ({ kind: "rejected", reason: "revision-conflict" });
  await expect(pause()).rejects.toThrow("Chat queue changed in another window");
  // What another window has removed already is as the user wants it.
  await manager.dispatchQueueEvent(7, { type: "REMOVE_QUEUE_ENTRY", itemId: "gone" });
  // Each change listens for its outcome by a subscription of its own, which must end after a
  // failure as well.
  await vi.waitFor(() => expect(host.countSubscriptions()).toBe(0));
});

test("the end of a turn begun elsewhere is noticed though others held the chat first", async () => {
  const client = new RemoteMachineClient(host);
  client.start();
  // Holding the actor directly makes its state available before the second manager comes, so no
  // first snapshot will arrive for that one.
  await client.actor(chatStreamWindowMachine, chatActorKey(7)).retain().ready;
  const late = new ChatStreamManager(client);
  const finished: FinishedChatStream[] = [];
  late.subscribeStreamFinished((one) => finished.push(one));
  // On this subscription the stream takes note of the state already there, which has no
  // completion. Without that, "t" would be the first it sees and be dropped as old.
  late.ensure(7).subscribe(() => {});

  const ref = { kind: "chat-stream", entityKey: 7, operationId: "o" } as const;
  host.publish({
    lastCompletion: { intentId: "t", invocationRef: ref, outcome: "completed", targetAppId: null },
  });
  await expect.poll(() => finished).toMatchObject([{ chatId: 7, outcome: "completed" }]);
});
