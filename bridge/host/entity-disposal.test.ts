/*
 * Checks how disposers are registered, run and released, and how a deletion is published to
 * windows. The second test uses one registry both directly and through the publisher, so its
 * expected calls span both parts.
 */
import { expect, test, vi } from "vitest";
import { EntityDisposalRegistry } from "#bridge/shared/entity-disposal.ts";
import { EntityDisposalPublisher } from "./entity-disposal.ts";
import { TestWindow } from "./test-support/test-doubles.ts";
import { WindowRegistry } from "./window-registry.ts";

test("a disposer runs once, as long as one of its registrations holds", () => {
  const registry = new EntityDisposalRegistry();
  const disposer = vi.fn<(id: number) => void>();
  const [first, second] = [registry.onAppDeleted(disposer), registry.onAppDeleted(disposer)];
  // Disposing a chat must not reach an app disposer, so id 1 is absent from the calls below.
  registry.disposeForChat(1);
  registry.disposeForApp(2);
  first();
  // Releasing twice must not use up the second registration, which still lets the disposer run for
  // app 3.
  first();
  registry.disposeForApp(3);
  second();
  registry.disposeForApp(4);
  expect(disposer.mock.calls).toEqual([[2], [3]]);
});

test("a failure stops neither the other disposers nor the windows", () => {
  const disposals = new EntityDisposalRegistry();
  const disposer = vi.fn<(id: number) => void>();
  disposals.onChatDeleted(() => {
    throw new Error("stuck");
  });
  disposals.onChatDeleted(disposer);
  // The registry itself does throw, but after it has run the remaining disposers.
  expect(() => disposals.disposeForChat(1)).toThrow("Failed to dispose entity 1");

  const windows = new WindowRegistry({ development: false });
  const publisher = new EntityDisposalPublisher(windows, disposals);
  // Uses up epoch 1 before a window exists, so the next message has epoch 2.
  publisher.publish({ kind: "chat", id: 2 });
  const [failing, window] = [new TestWindow(), new TestWindow()];
  // The failing window is registered first, so the other one gets its message only if the loop
  // goes on.
  for (const each of [failing, window]) windows.ensureRegistered(each);
  failing.send = () => {
    throw new Error("gone");
  };
  const message = publisher.publish({ kind: "chat", id: 3 });
  expect(message).toEqual({ epoch: 2, entity: { kind: "chat", id: 3 } });
  expect(window.received("window:entity-disposed")).toEqual([message]);
  expect(disposer.mock.calls).toEqual([[1], [2], [3]]);
});
