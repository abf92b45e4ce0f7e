/*
 * Runs the wiring of a window against a `TestHost` and checks both directions: what the page
 * requests, read from the host's list, and what events from the host do to the store, the query
 * cache and `setPreview`. One host serves all the tests, while the store, the query client, the
 * registry and the wiring are made anew for each. Tests move the page by assigning `path` and
 * calling `navigated`.
 */
import { QueryClient, QueryObserver } from "@tanstack/react-query";
import { createStore } from "jotai";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { agentEvents } from "#bridge/contracts/agent.ts";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { chatContracts, type ChatMessage } from "#bridge/contracts/chat.ts";
import { chatStreamContract } from "#bridge/contracts/chat-stream.ts";
import { miscContracts, miscEvents } from "#bridge/contracts/misc.ts";
import {
  windowInfrastructureContracts,
  windowInfrastructureEvents,
} from "#bridge/contracts/window-infrastructure.ts";
import { EntityDisposalRegistry } from "#bridge/shared/entity-disposal.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { chatMessagesAtom, chatTodosAtom } from "#ui/base/state/chats.ts";
import { homeSelectedAppAtom } from "#ui/base/state/composer.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { applyStreamingPatch } from "./chat-chunks.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { wireWindowInfrastructure } from "./wire.ts";

const { attachInterest, bootstrap, detachInterest, setVisibleEntities } =
  windowInfrastructureContracts;
const host = new TestHost();
// Never settles, so nothing that waits for the bootstrap goes on during these tests.
host.answer(bootstrap, () => new Promise(() => {}));
const chunks = chatStreamContract.events.chunk;

let store: ReturnType<typeof createStore>;
let queryClient: QueryClient;
let entityDisposal: EntityDisposalRegistry;
let path: string;
let unwire: () => void;
const setPreview = vi.fn<(chatId: number, text: string) => void>();
/**
 * Filled in by the wiring through `onNavigated`; a call stands for the end of a navigation.
 */
let navigated: () => void;

beforeEach(() => {
  store = createStore();
  queryClient = new QueryClient();
  entityDisposal = new EntityDisposalRegistry();
  path = "/chat";
  // Set before the wiring, so app 1 is the selection it starts with: its interest is attached and
  // it is published without any change of the cell.
  store.set(selectedAppIdAtom, 1);
  unwire = wireWindowInfrastructure({
    ipcClient,
    store,
    queryClient,
    entityDisposal,
    chatStreams: { setPreview },
    // Reads the variable at each call. Assigning `path` alone publishes nothing; that takes a
    // navigation or a change of the selection.
    getPath: () => path,
    onNavigated: (listener) => {
      navigated = listener;
      return () => {};
    },
  });
});
afterEach(() => {
  unwire();
  // Comes after the unwiring, which sends detach requests of its own; they would otherwise be
  // found by the next test.
  host.requests.length = 0;
});

/**
 * Attaches and detaches in one list, so that their order can be checked. Unlike `take`, this
 * leaves them in the host's list, which makes it fit for polling.
 */
const interests = () => host.requests.filter(([channel]) => channel.endsWith("-interest"));
const app = (id: number) => ({ kind: "app", id });

test("a shown file is read again when the user comes back from another program", async () => {
  const queryKey = queryKeys.appFiles.content({ appId: 1, filePath: "prices.csv" });
  const disk = { text: "oak;190" };
  // Only active and stale queries are read again on focus. The subscribed observer makes this one
  // active, and a `staleTime` of 0 makes it stale as soon as it has been read.
  const shown = new QueryObserver(queryClient, {
    queryKey,
    queryFn: () => disk.text,
    staleTime: 0,
  });
  onTestFinished(shown.subscribe(() => {}));
  await vi.waitFor(() => expect(shown.getCurrentResult().data).toBe("oak;190"));
  disk.text = "oak;195";
  window.dispatchEvent(new Event("focus"));
  await vi.waitFor(() => expect(shown.getCurrentResult().data).toBe("oak;195"));
});

test("the host receives what the window shows, and of what it wants to receive", async () => {
  // Holds back the answer for the chat, to show that the interest in its chunks waits for it.
  const opening = Promise.withResolvers<never>();
  host.answer(chatContracts.getChatEnd, () => opening.promise);
  store.set(selectedAppIdAtom, 2);
  store.set(selectedChatIdAtom, 5);
  path = "/settings";
  navigated();
  // One list for each step: the wiring with app 1, the change to app 2, the selection of chat 5,
  // and the navigation to a page that shows neither. The path was still "/chat" during the first
  // three.
  expect(host.take(setVisibleEntities)).toEqual([
    [app(1)],
    [app(2)],
    [app(2), { kind: "chat", id: 5 }],
    [],
  ]);
  const output = (appId: number) => ({ kind: "app-output", appId });
  const chat = { kind: "chat-chunk", chatId: 5 };
  // The old app is detached before the new one is attached. Nothing about the chat is here yet, as
  // its query is still open.
  expect(interests()).toEqual([
    [attachInterest.channel, output(1)],
    [detachInterest.channel, output(1)],
    [attachInterest.channel, output(2)],
  ]);
  // The host sends the whole chat with it, which must not keep the user from seeing the chat.
  opening.resolve({ chat: { id: 5 }, isWhole: true } as never);
  // Polls because the attach follows in a promise callback, some time after the answer.
  await expect.poll(interests).toContainEqual([attachInterest.channel, chat]);
  host.requests.length = 0;
  unwire();
  expect(host.take(detachInterest)).toEqual([output(2), chat]);
  // The detaches have been taken out of the list, so any request found now would come from this
  // change, which must no longer have a listener.
  store.set(selectedAppIdAtom, 3);
  expect(host.requests).toEqual([]);
});

test("deleted apps and chats are forgotten, each once", () => {
  const errors = vi.spyOn(console, "error").mockReturnValue();
  const forgotten: string[] = [];
  // Notes the deletion before it throws, so the test can see both that it ran and that its failure
  // does not keep the later message about chat 6 from being handled.
  entityDisposal.onAppDeleted((id) => {
    forgotten.push(`app ${id}`);
    throw new Error("stuck");
  });
  entityDisposal.onChatDeleted((id) => void forgotten.push(`chat ${id}`));
  store.set(selectedChatIdAtom, 5);
  store.set(homeSelectedAppAtom, { id: 1 } as AppListItem);
  const dispose = (epoch: number, kind: "app" | "chat", id: number) =>
    host.send(windowInfrastructureEvents.entityDisposed, { epoch, entity: { kind, id } });
  // Epoch 1 is handled the first time and skipped the second, since it is not above the last one
  // seen; epoch 2 passes. So the listener that throws runs once, and one error is logged.
  dispose(1, "app", 1);
  dispose(1, "app", 1);
  dispose(2, "chat", 6);
  expect(forgotten).toEqual(["app 1", "chat 6"]);
  // App 1 was the selected one and is cleared, although its listener threw. Chat 5 stays, as the
  // deleted chat was 6.
  expect([store.get(selectedAppIdAtom), store.get(selectedChatIdAtom)]).toEqual([null, 5]);
  expect(store.get(homeSelectedAppAtom)).toBeNull();
  expect(errors).toHaveBeenCalledTimes(1);
  errors.mockRestore();
});

test("a turn that runs elsewhere shows here, its patches only on the text that they meant", () => {
  const refetch = vi.spyOn(queryClient, "invalidateQueries");
  const message: ChatMessage = { id: 7, role: "assistant", content: "" };
  const text = () => store.get(chatMessagesAtom).get(5)?.[0]?.content;
  const patch = (offset: number, content: string, prefixHash?: number) =>
    host.send(chunks, {
      chatId: 5,
      streamingMessageId: 7,
      streamingPatch: { offset, content, prefixHash },
    });
  host.send(chunks, { chatId: 5, messages: [message] });
  host.send(chunks, { chatId: 5, streamingPreview: { content: "soon" } });
  patch(0, "abcd");
  // Keeps the first 3 characters of "abcd" and puts "!" after them, which gives "abc!". The patch
  // before it had no hash and was applied as well.
  patch(3, "!", 193409669);
  expect([text(), setPreview.mock.calls]).toEqual(["abc!", [[5, "soon"]]]);
  expect(refetch).not.toHaveBeenCalled();
  // The text has 4 characters, so offset 5 lies beyond its end and the patch is refused.
  patch(5, "beyond the end");
  // Offset 3 fits, and the text before it is "abc" as it was for the accepted patch, so it is the
  // different hash that gets this one refused.
  patch(3, "?", 1);
  expect(text()).toBe("abc!");
  const chat = { queryKey: queryKeys.chats.detail({ chatId: 5 }) };
  // Each refused patch has the chat fetched again, as the text here can no longer be continued
  // from patches.
  expect(refetch.mock.calls).toEqual([[chat], [chat]]);
  // Chat 6 has no messages in the store, so even an empty patch finds nothing to apply to.
  expect(applyStreamingPatch(store, 6, 7, { offset: 0, content: "" })).toBe(false);
});

test("a chat is fetched again once its first turn has given it a mode and a model", () => {
  const refetch = vi.spyOn(queryClient, "invalidateQueries");
  const { detail } = queryKeys.chats;
  const model = { provider: "openai", name: "gpt-5", effortLevel: "medium" };
  // Both chats get the same chunk; they differ only in the cached model. Chat 5 has none and is
  // fetched again, chat 6 has one and is left alone.
  queryClient.setQueryData(detail({ chatId: 5 }), { modelSelection: null });
  queryClient.setQueryData(detail({ chatId: 6 }), { modelSelection: model });
  for (const chatId of [5, 6]) host.send(chunks, { chatId, effectiveChatMode: "ask" });
  expect(refetch.mock.calls).toEqual([[{ queryKey: detail({ chatId: 5 }) }]]);
});

test("what the agent finds reaches the cells and the cache", () => {
  const todo = { id: "1", content: "Write it", status: "pending" } as const;
  const problems = { problems: [] };
  const reportOf = (appId: number) => queryKeys.problems.byApp({ appId });
  // Only app 1 has a report in the cache. The update for app 2 must not create one, which is why
  // its entry is expected to be undefined.
  queryClient.setQueryData(reportOf(1), { problems: [], outcome: "incomplete" });
  host.send(agentEvents.todosUpdate, { chatId: 5, todos: [todo] });
  host.send(agentEvents.problemsUpdate, { appId: 1, problems });
  host.send(agentEvents.problemsUpdate, { appId: 2, problems });
  expect(store.get(chatTodosAtom)).toEqual(new Map([[5, [todo]]]));
  expect(queryClient.getQueryData(reportOf(1))).toEqual(problems);
  expect(queryClient.getQueryData(reportOf(2))).toBeUndefined();
  host.send(miscEvents.chatStreamStart, { chatId: 5 });
  expect(store.get(chatTodosAtom).size).toBe(0);
  host.send(chunks, { chatId: 5, todos: [todo] });
  expect(store.get(chatTodosAtom)).toEqual(new Map([[5, [todo]]]));
  // Sent by the wiring in `beforeEach`, once for each wiring.
  expect(host.take(miscContracts.rendererErrorToastReady)).toHaveLength(1);
});
