/*
 * Tests the remote machine code through rendered views and through clients on the IPC connection.
 * The first test follows a click to the in-memory host and back to the screen, the second records
 * the life cycle of a manager under its provider, and the third sends one protocol notice to two
 * separate connections. Strict mode is used because its extra unmount and mount would expose a
 * subscription or manager that ends too early or twice.
 */
import { StrictMode, useState } from "react";
import { expect, test, vi } from "vitest";
import { render, renderHook } from "vitest-browser-react";
import { distributedMachineEvents } from "#bridge/contracts/distributed-machine.ts";
import { counterWindowMachine } from "#bridge/shared/test-support/counter-machine.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { IpcRemoteMachineConnection } from "./connection.ts";
import { createManagerProvider } from "./manager-provider.tsx";
import { RemoteMachineProvider } from "./remote-machine-provider.ts";
import { RemoteMachineClient } from "./remote-client.ts";
import { counterAddress, CounterHost } from "./test-support/test-machine-host.ts";
import { useRemoteActor } from "./use-remote-actor.ts";

test("a view shows its actor and changes it, in strict mode too", async () => {
  const host = new CounterHost();
  const screen = await render(
    <StrictMode>
      <RemoteMachineProvider connection={host}>
        <Counter id={1} />
      </RemoteMachineProvider>
    </StrictMode>,
  );
  await screen.getByRole("button", { name: "0 ready" }).click();
  await expect.element(screen.getByRole("button", { name: "1 ready" })).toBeVisible();
  // A change that the window did not ask for must arrive as well: the click made 1, and 4 more
  // make 5.
  host.add(counterAddress(1), 4);
  await expect.element(screen.getByRole("button", { name: "5 ready" })).toBeVisible();
  await screen.unmount();
  // Polled, so the subscription may be released some time after the unmount.
  await vi.waitFor(() => expect(host.countSubscriptions()).toBe(0));
});

/**
 * Puts count and connection state in the button's name, so one query such as "1 ready" checks
 * both.
 */
function Counter({ id }: { id: number }) {
  const { projection, connection, dispatch } = useRemoteActor(
    counterWindowMachine,
    { id },
    ({ count }) => count,
  );
  return (
    <button onClick={() => void dispatch({ type: "ADD", by: 1 })}>
      {projection} {connection}
    </button>
  );
}

test("a provider ends its manager once it has really gone", async () => {
  const steps: string[] = [];
  const manager = {
    start: () => steps.push("start"),
    stop: () => steps.push("stop"),
    dispose: () => steps.push("dispose"),
  };
  const { Provider, useManager } = createManagerProvider<typeof manager>({
    name: "Test",
    // Returns the same manager on each render, so all steps land in one list.
    useOwnedManager: () => useState(manager)[0],
  });
  const view = (key: string) => (
    <Provider key={key}>
      <p>{key}</p>
    </Provider>
  );
  const screen = await render(<StrictMode>{view("one")}</StrictMode>);
  // Strict mode's rehearsal stops and restarts the manager but must not dispose of it, as the same
  // object is used again.
  expect(steps).toEqual(["start", "stop", "start"]);
  await screen.unmount();
  // Skips the three steps checked above; disposal is waited for because it need not happen during
  // the unmount itself.
  await vi.waitFor(() => expect(steps.slice(3)).toEqual(["stop", "dispose"]));
  // Rendered without a provider, where the hook must throw; the names in the message are formed
  // from `name`.
  const orphan = renderHook(() => useManager());
  await expect(orphan).rejects.toThrow("useTestManager requires TestProvider");
});

test("one notice tells every client of the window that the host speaks another protocol", () => {
  const host = new TestHost();
  // Each client has its own connection, so the notice has to reach both through the window's event
  // and not through a shared object.
  const clients = [1, 2].map(() => {
    const connection = new IpcRemoteMachineConnection();
    const stop = connection.start();
    const client = new RemoteMachineClient(connection);
    client.start();
    return { stop, store: client.actor(counterWindowMachine, { id: 1 }) };
  });
  host.send(distributedMachineEvents.protocolMismatch, {
    machineId: "app_run",
    expectedProtocolVersion: 1,
    receivedProtocolVersion: 2,
  });
  // Checked without waiting, so the notice must take effect while `send` runs.
  expect(clients.map(({ store }) => store.getStatus())).toEqual(["incompatible", "incompatible"]);
  for (const { stop } of clients) stop();
  // Stopping a connection replaces even "incompatible" with "disconnected".
  expect(clients.map(({ store }) => store.getStatus())).toEqual(["disconnected", "disconnected"]);
});
