/*
 * Follows prepared requests from the first delivery to their settlement, in three layers. The
 * first group drives a single request with dispatch functions made by hand, so each kind of answer
 * or failure can be set directly. The scope is then tested alone for reused identities. The last
 * group runs the completion-aware requester with a real client against a test host, where the end
 * of an operation and the actor's state arrive separately. Each test gets a new scope, so requests
 * left open don't count in the next one.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { trackedCounterWindowMachine as counter } from "#bridge/shared/test-support/counter-machine.ts";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { RemoteMachineClient } from "../remote-client.ts";
import { counterAddress, CounterHost } from "../test-support/test-machine-host.ts";
import { RemoteMachineTransportError } from "../transport-error.ts";
import { createCompletionAwareRequester } from "./completion-aware.ts";
import {
  createPreparedRequest,
  type DispatchAnswer,
  type FailureClass,
  type PreparedRequestOptions,
} from "./prepared-request.ts";
import { prepareRequestIdentity, PreparedRequestScope } from "./scope.ts";

let scope: PreparedRequestScope;
beforeEach(() => {
  scope = new PreparedRequestScope("window");
});

type Answer = DispatchAnswer<string, string, string>;
/**
 * By default the operation never ends, which keeps an admitted request open until the test
 * detaches it or disposes of the scope.
 */
const admitted = (settled: Promise<string> = new Promise(() => {})): Answer => ({
  kind: "admitted",
  admission: "yes",
  disposition: "fresh",
  settled,
});

function prepare(
  dispatch: () => Promise<Answer>,
  options: Partial<PreparedRequestOptions<string, string, string>> = {},
) {
  return createPreparedRequest({
    identity: prepareRequestIdentity(defaultIdSource, "window"),
    fingerprint: "f",
    scope,
    retry: { kind: "none" },
    // A failure is unexpected unless the test says otherwise, so it rejects both promises instead
    // of becoming a disconnect.
    classifyFailure: () => ({ kind: "unexpected" }),
    dispatch,
    ...options,
  });
}

const mayContinue = { kind: "detached", authoritativeOperationMayContinue: true };

describe("a request", () => {
  test("tells whether the host took it, and how it ended", async () => {
    const end = Promise.withResolvers<string>();
    const request = prepare(async () => admitted(end.promise));
    expect(await request.admission).toEqual({
      kind: "admitted",
      admission: "yes",
      disposition: "fresh",
    });
    // Admission does not end a request: it stays registered in the scope until it settles.
    expect(scope.inspectActiveCount()).toBe(1);
    end.resolve("done");
    expect(await request.settled).toEqual({ kind: "completed", outcome: "done" });
    expect(scope.inspectActiveCount()).toBe(0);

    const refused = prepare(async () => ({ kind: "refused", reason: "busy" }));
    const settlement = { kind: "not-admitted", reason: "refused", refusal: "busy" };
    expect(await refused.settled).toEqual(settlement);
    const broken = prepare(() => Promise.reject(new Error("broken")));
    await expect(broken.admission).rejects.toThrow("broken");
    await expect(broken.settled).rejects.toThrow("broken");
  });

  // The two failures differ only in `admission`. When the host may have the request, the window
  // can't claim that it was not admitted, so the settlement is detached.
  test.each<[string, FailureClass, object]>([
    [
      "did not arrive",
      { kind: "disconnect", retryable: false },
      { kind: "not-admitted", reason: "disconnected" },
    ],
    [
      "may have arrived",
      { kind: "disconnect", retryable: false, admission: "unknown" },
      mayContinue,
    ],
  ])("that %s ends with the connection", async (_, failure, settlement) => {
    const request = prepare(() => Promise.reject(new Error("lost")), {
      classifyFailure: () => failure,
    });
    expect(await request.admission).toMatchObject({ kind: "disconnected", retryable: false });
    expect(await request.settled).toEqual(settlement);
  });

  test("is sent again as the same one", async () => {
    // The first delivery fails and the second is admitted; a third would find no answer left and
    // throw.
    const answers = [() => Promise.reject(new Error("lost")), async () => admitted()];
    const dispatch = vi.fn(() => answers.shift()!());
    const request = prepare(dispatch, {
      retry: { kind: "stable-id" },
      classifyFailure: () => ({ kind: "disconnect", retryable: true, admission: "unknown" }),
    });
    const { retry } = request;
    if (retry.kind === "disabled") throw new Error("It can't be sent again");
    // The first delivery is still running here, and a retry is allowed only after it has failed in
    // a retryable way.
    await expect(retry.dispatch()).rejects.toThrow("Prepared request is not eligible for retry");
    await request.admission;
    // The second call joins the retry that is already running, so both get the same result object
    // and dispatch runs twice in all, not three times.
    const [first, second] = await Promise.all([retry.dispatch(), retry.dispatch()]);
    expect(first).toMatchObject({ kind: "admitted" });
    expect(second).toBe(first);
    expect(dispatch.mock.calls).toEqual([
      [request.identity, expect.any(AbortSignal)],
      [request.identity, expect.any(AbortSignal)],
    ]);
    request.detach();
    await expect(retry.dispatch()).rejects.toThrow("Prepared request is already settled");
  });

  test("is let go with its owner, whether or not the host has it", async () => {
    const taken = prepare(async () => admitted());
    await taken.admission;
    // Nothing is awaited between this request and the disposal, so it ends before its delivery
    // begins. The host can't have it, unlike the one above.
    const unsent = prepare(async () => admitted());
    scope.dispose();
    const late = prepare(async () => admitted());
    expect(await taken.settled).toEqual(mayContinue);
    const disposed = { kind: "not-admitted", reason: "disposed" };
    expect([await unsent.settled, await late.settled]).toEqual([disposed, disposed]);
    expect(await late.admission).toEqual({ kind: "disposed" });
  });
});

test("a scope has each request once", () => {
  const identity = prepareRequestIdentity(defaultIdSource, "window");
  const register = (fingerprint: string) => () => scope.register(identity, fingerprint, () => {});
  register("f")();
  const { requestId } = identity;
  // The first registration is still active. The same fingerprint is reported as a duplicate,
  // another one as a conflict over the same request id.
  expect(register("f")).toThrow(`RequestId ${requestId} is already active`);
  expect(register("g")).toThrow(`RequestId ${requestId} was reused with conflicting identity`);
  const foreign = prepareRequestIdentity(defaultIdSource, "other");
  expect(() => scope.register(foreign, "f", () => {})).toThrow("does not belong");
});

describe("a request that starts an operation", () => {
  const address = counterAddress(1, counter.id);

  function setUp() {
    const host = new CounterHost();
    const client = new RemoteMachineClient(host);
    client.start();
    // The intent reads `actor`, which is declared below. That works because it runs only once a
    // request is delivered.
    const prepareIntent = vi.fn(() => ({
      intent: { type: "WORK", operationId: "o" } as const,
      expected: actor.getObservedRevision() ?? undefined,
    }));
    const actor = client.actor(counter, { id: 1 });
    const requester = createCompletionAwareRequester({
      actor,
      ids: defaultIdSource,
      scope,
      retry: { kind: "stable-id" },
      // A transport error leaves open whether the host took the request, so with "stable-id" the
      // request stays open for a retry.
      classifyFailure: (error) =>
        error instanceof RemoteMachineTransportError
          ? { kind: "disconnect", retryable: true, admission: "unknown" }
          : { kind: "unexpected" },
      fingerprint: (_identity, input) => JSON.stringify(input),
      prepareIntent,
      admissionFromReceipt: (receipt) =>
        receipt.kind === "applied"
          ? { kind: "admitted", admission: receipt.revision }
          : { kind: "refused", reason: receipt.reason },
      selectOutcome: ({ state }) => (state.count === 100 ? "shown" : undefined),
      outcomeOnUnavailable: () => "actor disposed",
    });
    // Tells the end as the host would. The instance id has to be that of the current actor, or the
    // window would never count the position as reached.
    const tellEnd = (requestId: string, snapshotRevision: number) =>
      host.endOperation({
        ...address,
        requestId,
        invocationRef: { kind: "counter-work", entityKey: 1, operationId: "o" },
        outcome: { ended: "done" },
        actor: {
          actorInstanceId: host.actorOf(address).actorInstanceId,
          snapshotRevision,
          transactionSequence: 1,
        },
      });
    return { host, prepareIntent, requester, tellEnd };
  }

  test("ends when the window also shows what the operation has left", async () => {
    const { host, requester, tellEnd } = setUp();
    const request = requester.request({ work: 1 });
    expect(await request.admission).toMatchObject({ kind: "admitted", admission: 1 });
    const settled = vi.fn<(settlement: unknown) => void>();
    void request.settled.then(settled);
    // The request was admitted at revision 1, and the end names revision 2. The outcome is held
    // back until the window shows that revision.
    tellEnd(request.requestId, 2);
    // A timer runs after the pending promise callbacks, so a settlement that came too early would
    // have been seen by now.
    await new Promise((resolve) => setTimeout(resolve));
    expect(settled).not.toHaveBeenCalled();
    host.add(address);
    expect(await request.settled).toEqual({ kind: "completed", outcome: { ended: "done" } });
    // The lease on the actor is released once the operation has ended, which may be a little after
    // the settlement.
    await vi.waitFor(() => expect(host.countSubscriptions()).toBe(0));
  });

  test("ends when the actor's state tells it, or the actor is gone", async () => {
    const { host, requester } = setUp();
    const [first, second] = [requester.request({}), requester.request({})];
    await Promise.all([first.admission, second.admission]);
    // Brings the count to 100, the state in which `selectOutcome` finds an end. The host tells no
    // end here, so the state alone settles the request.
    host.add(address, 98);
    expect(await first.settled).toEqual({ kind: "completed", outcome: "shown" });
    // Leaves the state that counts as an end; otherwise the third request would end with "shown"
    // as soon as it looked at the view.
    host.change(address, () => ({ count: 0 }));
    const third = requester.request({});
    await third.admission;
    host.disposeActor(address);
    expect(await third.settled).toEqual({ kind: "completed", outcome: "actor disposed" });
  });

  test("is the same in every word when it is sent again", async () => {
    const { host, prepareIntent, requester } = setUp();
    // The connection drops while the host answers, so the window can't tell whether the request
    // was taken.
    host.answer = () => {
      host.setStatus("disconnected");
      return { kind: "applied" };
    };
    const { admission, retry } = requester.request({});
    expect(await admission).toMatchObject({ kind: "disconnected" });
    host.answer = () => ({ kind: "applied" });
    host.setStatus("connected");
    if (retry.kind === "enabled") await retry.dispatch();
    // The prepared intent is kept for the identity, so the retry sends the same ids, event and
    // expected revision.
    expect(prepareIntent).toHaveBeenCalledTimes(1);
    expect(host.dispatched[1]).toEqual(host.dispatched[0]);
  });
});
