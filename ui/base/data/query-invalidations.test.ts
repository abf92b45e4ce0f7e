/*
 * Checks how the host's notices of changed data become refreshed queries: which keys a scope
 * stands for, how the consumer counts epochs and leaves out what its own window has handled, and
 * how a subscription catches up through the bootstrap request. `invalidateQueries` is replaced
 * before each test by a recorder, so `invalidated` holds the keys in order, joined by slashes. The
 * test of answers under way restores the real method, since there the fetching itself matters.
 */
import { QueryClient, QueryObserver } from "@tanstack/react-query";
import { beforeEach, expect, test, vi } from "vitest";
import {
  type WindowBootstrap,
  windowInfrastructureContracts,
  windowInfrastructureEvents,
} from "#bridge/contracts/window-infrastructure.ts";
import type {
  QueryInvalidationBatch,
  QueryInvalidationScope,
} from "#bridge/shared/invalidation-scopes.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { QueryInvalidationConsumer, subscribeQueryInvalidations } from "./query-invalidations.ts";
import { queryKeysForScope } from "./scope-keys.ts";
import { TestHost } from "../test-support/test-host.ts";

const { bootstrap } = windowInfrastructureContracts;
const { queryInvalidations } = windowInfrastructureEvents;
const own = "11111111-1111-4111-8111-111111111111";
const other = "22222222-2222-4222-8222-222222222222";
const chat = (chatId: number): QueryInvalidationScope => ({ family: "chat", chatId });
/**
 * Unless told otherwise, a batch names the chat whose id equals its epoch, so the recorded keys
 * show which batches were handled.
 */
const batch = (
  epoch: number,
  scopes = [chat(epoch)],
  more: Partial<QueryInvalidationBatch> = {},
) => ({
  epoch,
  scopes,
  ...more,
});

const message = (...invalidations: QueryInvalidationBatch[]) => ({
  invalidations,
  recoveryScopes: [],
});

let queryClient: QueryClient;
let invalidated: string[];
beforeEach(() => {
  queryClient = new QueryClient();
  invalidated = [];
  vi.spyOn(queryClient, "invalidateQueries").mockImplementation(async (filters) => {
    invalidated.push(filters?.queryKey?.join("/") ?? "");
  });
});

const keysOfAllChats = ["chats", "security-review", "tasks", "missions", "apps/search"];
/**
 * Two of the keys carry no chat id and are expected once for several chats: ids 8 and 9 give eight
 * keys, not ten.
 */
const keysOfChats = (...ids: number[]) => [
  ...new Set(
    ids.flatMap((id) => [
      `chats/detail/${id}`,
      `proposal/${id}`,
      `agentTasks/${id}`,
      "tokenCount",
      "security-review",
    ]),
  ),
];

/**
 * Without an app the keys are bare prefixes, which match the queries of every app.
 */
const filesOfApp = (app = "") => [
  `app-files${app}`,
  app ? `tests/list${app}` : "tests",
  `context-paths${app}`,
  `app-env-vars${app}`,
  `app-upgrades${app}`,
  `is-capacitor${app}`,
  `supabase/legacyAppKey${app}`,
  "tokenCount",
];

test.each<[QueryInvalidationScope, ...string[]]>([
  [{ family: "chats" }, ...keysOfAllChats],
  [{ family: "chat", chatId: 5 }, ...keysOfChats(5)],
  [{ family: "versions", appId: 3 }, "versions/3", ...filesOfApp("/3")],
  [{ family: "app", appId: 3 }, "apps/detail/3", ...filesOfApp("/3")],
  [{ family: "versions" }, "versions", ...filesOfApp()],
  [{ family: "planner", appId: 3 }, "planner/list/3", "planner/list/all"],
  [{ family: "planner" }, "planner"],
  [{ family: "provider-status", provider: "neon" }, "settings", "neon"],
  [{ family: "mcp-tools", serverId: 1 }, "mcp/tools-by-server"],
])("%o refreshes what shows it", (scope, ...keys) => {
  expect(queryKeysForScope(scope).map((key) => key.join("/"))).toEqual(keys);
});

test("batches count once, and refresh each thing once; a gap first refreshes all that may have changed", () => {
  const consumer = new QueryInvalidationConsumer(queryClient, own);
  const recoveryScopes: QueryInvalidationScope[] = [{ family: "apps" }];
  // `splice(0)` empties the record, so each call returns only the keys it caused itself.
  const consume = (...invalidations: QueryInvalidationBatch[]) => {
    consumer.consume({ invalidations, recoveryScopes });
    return invalidated.splice(0);
  };
  // The first batch may have any epoch: 5 is no gap for a new consumer, so "apps" is not
  // refreshed.
  expect(consume(batch(5, [chat(3), chat(3)]))).toEqual(keysOfChats(3));
  // Neither epoch lies above 5, so both batches count as seen.
  expect(consume(batch(4), batch(5))).toEqual([]);
  // Going from 5 to 8 leaves out 6 and 7, so the recovery scopes come first. Chat 8 is named by
  // two batches and refreshed once.
  expect(consume(batch(8), batch(9), batch(10, [chat(8)]))).toEqual(["apps", ...keysOfChats(8, 9)]);
  expect(consumer.epoch()).toBe(10);
});

test("the report of a type check is gone when the app's files are of another version", () => {
  const queryKey = queryKeys.problems.byApp({ appId: 3 });
  queryClient.setQueryData(queryKey, { problems: [], outcome: "passed" });
  const consumer = new QueryInvalidationConsumer(queryClient, own);
  consumer.consume(message(batch(1, [{ family: "problems", appId: 3 }])));
  // With `invalidateQueries` replaced, invalidating would have left the report in the cache; it
  // has to be removed outright.
  expect(queryClient.getQueryData(queryKey)).toBeUndefined();
});

test("a window doesn't fetch again what it has updated by itself", () => {
  const scopes: QueryInvalidationScope[] = [chat(5), { family: "chats" }];
  const consumer = new QueryInvalidationConsumer(queryClient, own);
  const handled = { originHandledScopes: [chat(5)] };
  // Only chat 5 was handled by this window, so the scope of all chats still has to be refreshed.
  consumer.consume(message(batch(1, scopes, { originWindowSessionId: own, ...handled })));
  expect(invalidated.splice(0)).toEqual(keysOfAllChats);
  // Both lists contain "security-review", which is expected once in a batch.
  const refreshed = [...new Set([...keysOfChats(5), ...keysOfAllChats])];
  // Everything is refreshed in the next two cases: here the batch lists nothing as handled, and in
  // the following one the handled scope belongs to another window.
  consumer.consume(message(batch(2, scopes, { originWindowSessionId: own })));
  consumer.consume(message(batch(3, scopes, { originWindowSessionId: other, ...handled })));
  expect(invalidated).toEqual([...refreshed, ...refreshed]);
});

test.each([
  ["a view still waits for it", true],
  ["the user has gone on", false],
])("an answer that was under way when the data changed is not the last: %s", async (_, stays) => {
  vi.mocked(queryClient.invalidateQueries).mockRestore();
  // The first answer is held back until the change has been consumed, so it carries data from
  // before it.
  const { promise: before, resolve } = Promise.withResolvers<string>();
  const answers = [before, Promise.resolve("new")];
  const observe = () =>
    new QueryObserver(queryClient, {
      queryKey: queryKeys.chats.detail({ chatId: 5 }),
      // The first fetch gets the held answer and the second gets "new".
      queryFn: () => answers.shift(),
      staleTime: Infinity,
    });
  const first = observe();
  const leave = first.subscribe(() => {});
  // With no observer left, invalidating starts no fetch by itself, and the old answer still
  // arrives afterwards.
  if (!stays) leave();
  new QueryInvalidationConsumer(queryClient, own).consume(message(batch(1, [chat(5)])));
  resolve("old");
  // Waits until some answer is in the cache, so that the second observer doesn't just join the
  // first fetch.
  await vi.waitFor(() => expect(first.getCurrentQuery().state.data).toBeDefined());
  // With an infinite `staleTime` this observer fetches only if the cached answer is still marked
  // as outdated.
  const second = observe();
  second.subscribe(() => {});
  await expect.poll(() => second.getCurrentResult().data).toBe("new");
});

test("nothing is lost while the host does not answer, nor asked for twice later", async () => {
  const host = new TestHost();
  const errors = vi.spyOn(console, "error").mockReturnValue();
  // The host fails once, then reports two missed batches, and answers a later subscription with a
  // gap.
  const answers: (Partial<WindowBootstrap> | Error)[] = [
    new Error("busy"),
    { currentQueryInvalidationEpoch: 2, missedInvalidations: [batch(1), batch(2)] },
    { currentQueryInvalidationEpoch: 9, recoveryScopes: [{ family: "apps" }] },
  ];
  const announce = (epoch: number) => host.send(queryInvalidations, message(batch(epoch)));
  host.answer(bootstrap, () => {
    // One answer is left only during the second request. Batches 2 and 3 are sent from within it,
    // so 2 arrives both as an event and as a missed batch.
    const answer = answers.shift();
    if (answer instanceof Error) throw answer;
    // The changes arrive before the page has the answer.
    if (answers.length === 1) for (const epoch of [2, 3]) announce(epoch);
    return {
      windowSessionId: own,
      currentQueryInvalidationEpoch: 0,
      missedInvalidations: [],
      recoveryScopes: [],
      mayMigrateLegacyChatTabSession: false,
      restorableWindowSessionIds: [],
      ...answer,
    };
  });

  // The short delay lets the retry after "busy" follow quickly.
  const end = subscribeQueryInvalidations(ipcClient, queryClient, { initialDelayMs: 1 });
  // This is sent before the host has given a usable answer, and it also turns up among the missed
  // batches.
  announce(1);
  // The missed batches 1 and 2 are refreshed together, so their common keys appear once. Batch 3
  // follows on its own and repeats them.
  const atOnce = [...keysOfChats(1, 2), ...keysOfChats(3)];
  await vi.waitFor(() => expect(invalidated).toEqual(atOnce));
  announce(4);
  end();
  // The subscription has ended, so this batch refreshes nothing.
  announce(5);
  subscribeQueryInvalidations(ipcClient, queryClient)();
  // The failed request and its retry both start from 0. The new subscription on the same query
  // client goes on from 4, the last epoch handled.
  expect(host.take(bootstrap)).toEqual(
    [0, 0, 4].map((epoch) => ({ lastSeenQueryInvalidationEpoch: epoch })),
  );
  expect(invalidated).toEqual([...atOnce, ...keysOfChats(4)]);
  errors.mockRestore();
});
