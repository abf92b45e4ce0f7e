/*
 * Steps the typewriter hook through fake timers, one pending timer for each step, and checks its
 * text as well as whether a timer is left, which shows when it rests.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { renderHook } from "vitest-browser-react";
import { useTypewriterPlaceholder } from "./use-typewriter-placeholder.ts";

test("the texts are typed and deleted in turn, while somebody may look", async () => {
  vi.useFakeTimers();
  const hidden = vi.spyOn(document, "hidden", "get");
  onTestFinished(() => {
    hidden.mockRestore();
    vi.useRealTimers();
  });
  const hook = await renderHook(() => useTypewriterPlaceholder(["ab", "c"]));
  const setHidden = (value: boolean) =>
    hook.act(() => {
      hidden.mockReturnValue(value);
      document.dispatchEvent(new Event("visibilitychange"));
    });

  const shown = [];
  for (let step = 0; step < 7; step++) {
    await hook.act(() => void vi.runOnlyPendingTimers());
    shown.push(hook.result.current);
  }
  // The second "ab" is the end of the pause, which only switches to deleting. The second "" is the
  // move to the next text.
  expect(shown).toEqual(["a", "ab", "ab", "a", "", "", "c"]);

  await setHidden(true);
  expect(vi.getTimerCount()).toBe(0);
  await setHidden(false);
  expect(vi.getTimerCount()).toBe(1);

  // The pause after the last text ends in waiting for the pointer, so no timer remains.
  await hook.act(() => void vi.runOnlyPendingTimers());
  expect(vi.getTimerCount()).toBe(0);
  expect(hook.result.current).toBe("c");
  await hook.act(() => void dispatchEvent(new PointerEvent("pointermove")));
  await hook.act(() => void vi.runOnlyPendingTimers());
  expect(hook.result.current).toBe("");
  // One step returns to the first text, the next types its first letter.
  await hook.act(() => void vi.runOnlyPendingTimers());
  await hook.act(() => void vi.runOnlyPendingTimers());
  expect(hook.result.current).toBe("a");
});
