/*
 * Runs the caret hook in a browser on a real textarea, with fake timers so that the rest period
 * passes at once.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { renderHook } from "vitest-browser-react";
import { useRestingCaret } from "./use-resting-caret.ts";

test("the caret blinks while it is used, and then stands still", async () => {
  vi.useFakeTimers();
  const field = document.body.appendChild(document.createElement("textarea"));
  onTestFinished(() => {
    field.remove();
    vi.useRealTimers();
  });
  await renderHook(() => useRestingCaret());
  const blinks = () => getComputedStyle(field).getPropertyValue("caret-animation") === "auto";

  // A letter changes the text and an arrow only moves the caret; both must count as use.
  for (const key of ["a", "{ArrowLeft}"]) {
    await userEvent.type(field, key);
    await expect.poll(blinks).toBe(true);
    // Exactly one: each use clears the timer of the one before.
    await expect.poll(() => vi.getTimerCount()).toBe(1);
    vi.runAllTimers();
    expect(blinks()).toBe(false);
  }
});
