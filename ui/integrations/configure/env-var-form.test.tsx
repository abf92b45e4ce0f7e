/*
 * Renders the variable form in a browser and checks how Enter and the save button treat values of
 * one line and of several.
 */
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { EnvVarForm } from "./env-var-form.tsx";

test("a new variable keeps the lines of a private key, and Enter saves a value of one line", async () => {
  const onSave = vi.fn();
  // With no taken keys and no save running, neither check in the form can hold back `onSave`.
  const props = { onChange() {}, onCancel() {}, onSave, takenKeys: [], isSaving: false };
  const { screen } = await renderWithToasts(() => <EnvVarForm {...props} />);
  const value = screen.getByLabelText("Value");
  await screen.getByLabelText("Key").fill("KEY");
  await value.fill("one");
  await userEvent.keyboard("{Enter}");
  expect(onSave).toHaveBeenLastCalledWith({ key: "KEY", value: "one" });

  const key = "-----BEGIN-----\nabc\n-----END-----";
  await value.fill(key);
  await userEvent.keyboard("{Enter}");
  // Still the one call from the first value: Enter in a value of several lines must not submit.
  expect(onSave).toHaveBeenCalledTimes(1);
  await screen.getByRole("button", { name: "Save" }).click();
  expect(onSave).toHaveBeenLastCalledWith({ key: "KEY", value: key });
});
