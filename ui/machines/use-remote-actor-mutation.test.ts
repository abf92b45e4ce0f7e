/*
 * Runs the mutation hook with real prepared requests whose delivery and settlement the test
 * controls. `mutate` receives a promise that stands for the host's result, and the shared
 * `connection` object decides whether a dispatch gets through. The tests read both the returned
 * promise and the state that the hook shows, since the two can differ.
 */
import { expect, test } from "vitest";
import { renderHook } from "vitest-browser-react";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { createPreparedRequest } from "./prepared-request/prepared-request.ts";
import { PreparedRequestScope, prepareRequestIdentity } from "./prepared-request/scope.ts";
import { useRemoteActorMutation } from "./use-remote-actor-mutation.ts";

/** Each request ends with the promise that it was given; none is delivered while `isOffline`. */
async function renderMutation() {
  const connection = { isOffline: false };
  const scope = new PreparedRequestScope("window");
  const request = (settled: Promise<string>) =>
    createPreparedRequest<null, never, string>({
      scope,
      identity: prepareRequestIdentity(defaultIdSource, "window"),
      fingerprint: "",
      retry: { kind: "stable-id" },
      // Makes the "Offline" error a lost connection that may be retried, which the hook shows as a
      // retryable refusal.
      classifyFailure: () => ({ kind: "disconnect", retryable: true }),
      dispatch: async () => {
        // Read at each dispatch, so changing the flag lets a retry of the same request succeed.
        if (connection.isOffline) throw new Error("Offline");
        return { kind: "admitted", admission: null, disposition: "fresh", settled };
      },
    });
  const hook = await renderHook(() =>
    useRemoteActorMutation({ request, classifyOutcome: (kind) => ({ kind }) }),
  );
  return { ...hook, connection };
}

test("shows the latest request only, and lets go of it when the view unmounts", async () => {
  const { result, unmount } = await renderMutation();
  const first = result.current.mutate(Promise.resolve("first"));
  // Never settles, so this request is still open when the view unmounts.
  const second = result.current.mutate(new Promise(() => {}));
  expect(await first).toEqual({ kind: "completed", outcome: "first" });
  // The first request completed for its caller, but the second is the one shown, so its result
  // must not replace "running".
  await expect.poll(() => result.current.execution).toEqual({ kind: "running" });
  await unmount();
  expect(await second).toMatchObject({ kind: "detached" });
});

test("a request that did not get through can be sent again", async () => {
  const { result, connection } = await renderMutation();
  connection.isOffline = true;
  // Not awaited: the promise stays open through the failed delivery and settles only after the
  // retry.
  void result.current.mutate(Promise.resolve("done"));
  await expect
    .poll(() => result.current.admission)
    .toEqual({ kind: "refused", reason: "disconnected", retryable: true });
  connection.isOffline = false;
  await result.current.retry();
  // `retry` resolves on admission; the result is shown by the `mutate` call that is still waiting.
  await expect.poll(() => result.current.execution).toEqual({ kind: "done" });
});
