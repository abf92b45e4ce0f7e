/*
 * Checks the two keyed containers with the same questions: who is told of a change, how often, and
 * what is left after one key or the whole container is disposed of. Listeners are counted or write
 * down what they hear, so a call too many fails as well as a missing one.
 */
import { expect, test, vi } from "vitest";
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { KeyedControllerHost } from "./keyed-controller-host.ts";
import { KeyedStringStore } from "./keyed-string-store.ts";

test("a text tells only its own listeners, and only when it changes", () => {
  const texts = new KeyedStringStore();
  const listener = vi.fn<() => void>();
  texts.subscribeKey(1, listener);
  expect([texts.set(1, "a"), texts.set(1, "a"), texts.set(2, "b")]).toEqual([true, false, true]);
  expect(listener).toHaveBeenCalledTimes(1);
  expect([texts.clear(3), texts.getSnapshot(3)]).toEqual([false, ""]);
  texts.disposeKey(1);
  expect(texts.getSnapshot(1)).toBe("");
  // The listener went with the old store of key 1. This text gets a new store, so the count at the
  // end is still one.
  texts.set(1, "c");
  texts.dispose();
  expect([texts.set(2, "d"), texts.getSnapshot(2)]).toEqual([false, ""]);
  expect(listener).toHaveBeenCalledTimes(1);
});

test("a host of controllers tells of their changes and of their end", () => {
  const disposed: string[] = [];
  const host = new KeyedControllerHost((key: string) => {
    const store = new SnapshotStore(0);
    return {
      set: (value: number) => store.setState(value),
      subscribe: (listener: () => void) => store.subscribe(listener),
      dispose: () => void disposed.push(key),
    };
  });
  const heard: string[] = [];
  // Looking up the controller inside the listener shows that the host removes the entry before it
  // tells of the end.
  host.subscribeKey("a", () => heard.push(host.get("a") ? "changed" : "gone"));
  const controller = host.ensure("a");
  expect(host.ensure("a")).toBe(controller);
  host.ensure("b").set(1);
  controller.set(1);
  host.disposeKey("a");
  host.disposeKey("a");
  expect(heard).toEqual(["changed", "gone"]);
  expect(host.keys()).toEqual(["b"]);
  host.dispose();
  expect(disposed).toEqual(["a", "b"]);
  expect(heard).toHaveLength(2);
  expect(() => host.ensure("c")).toThrow("Cannot create a controller on a disposed host");
});
