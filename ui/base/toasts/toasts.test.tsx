/*
 * Tests the error and question toasts in a real toaster, from the function that shows them to the
 * clicks that close them. Toasts live in sonner's shared state and not in the rendered toaster, so
 * each test has to leave none behind.
 */
import { toast } from "sonner";
import { beforeEach, expect, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import { Toaster } from "#ui/kit/toast.tsx";
import { showError, showInputRequiredToast } from "./toasts.tsx";

// `showError` also logs to the console, which is muted here. The returned function runs after each
// test.
beforeEach(() => {
  vi.spyOn(console, "error").mockReturnValue();
  return () => void toast.dismiss();
});

test("an error stays once its text was copied", async () => {
  // Must come before the toast is shown, so that its timers run on the fake clock.
  vi.useFakeTimers();
  const copied = vi.spyOn(navigator.clipboard, "writeText").mockResolvedValue();
  const screen = await render(<Toaster />);
  const error = new Error("No space left\non device");
  // `String(error)` puts the name before the message, and that whole text is what gets copied.
  error.name = "VelkrinStudioError";
  showError(error);
  await screen.getByRole("button", { name: "Copy error details" }).click();
  expect(copied).toHaveBeenCalledWith("VelkrinStudioError: No space left\non device");
  await expect.element(screen.getByRole("button", { name: "Copied" })).toBeVisible();
  // The text has 43 characters, so 4300 ms is raised to the least of 8000. After 20 seconds the
  // toast would be gone had copying not lifted the limit; the "Copied" label, which lasts 2
  // seconds, has changed back.
  await vi.advanceTimersByTimeAsync(20_000);
  await screen.getByRole("button", { name: "Copy error details" }).click();
  await screen.getByRole("button", { name: "Close error" }).click();
  // A closed toast is removed by a timer as well, so the clock must move on.
  await vi.advanceTimersByTimeAsync(5000);
  await expect.element(screen.getByText("No space left")).not.toBeInTheDocument();
  vi.useRealTimers();
});

test("taking the action of an error runs it once and closes the toast", async () => {
  const screen = await render(<Toaster />);
  const onClick = vi.fn();
  showError("The port is in use", { action: { label: "Open settings", onClick } });
  await screen.getByRole("button", { name: "Open settings" }).click();
  expect(onClick).toHaveBeenCalledTimes(1);
  await expect.element(screen.getByText("The port is in use")).not.toBeInTheDocument();
});

test("the question of an app shows without its blank lines and takes one answer", async () => {
  const screen = await render(<Toaster />);
  const onResponse = vi.fn();
  showInputRequiredToast("\n  Install now?\n\n    (y/N)  ", onResponse);
  // The locator treats the line break as a space; the check of `textContent` below proves the
  // break itself.
  const question = screen.getByText("Install now? (y/N)");
  await expect.element(question).toBeVisible();
  expect(question.element().textContent).toBe("Install now?\n(y/N)");
  await screen.getByRole("button", { name: "No" }).click();
  // Closing after the answer must not send a second one.
  expect(onResponse.mock.calls).toEqual([["n"]]);
});
