/*
 * Runs the prompt requests through a test window against the registered handlers: first the life
 * of one prompt, then the refusals. Both tests count on starting with an empty prompt list.
 */
import { expect, test } from "vitest";
import { promptContracts } from "#bridge/contracts/prompt.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { registerPromptHandlers } from "./prompts.ts";

temporaryProjects();
registerPromptHandlers();
const window = new TestWindow();
/**
 * Renamed because delete is a reserved word.
 */
const { list, create, update, delete: remove } = promptContracts;

test("a prompt is kept, changed and deleted", async () => {
  // The slug has letters beyond a to z, which must be accepted as well.
  const prompt = { title: "Tidy", content: "Tidy up.", slug: "පත්‍රිකාව" };
  const { id } = await window.request(create, prompt);
  const stored = async () => (await window.request(list, undefined))[0];
  expect(await stored()).toMatchObject({ id, ...prompt, description: null });

  // An empty slug keeps the stored one, whereas null, sent further below, clears it.
  await window.request(update, { id, description: "For later", slug: "" });
  expect(await stored()).toMatchObject({ ...prompt, description: "For later" });
  await window.request(update, { id, slug: null });
  expect(await stored()).toMatchObject({ title: "Tidy", slug: null });

  await window.request(remove, id);
  expect(await stored()).toBeUndefined();
});

test.each([
  [{ content: "" }, "Title and content are required"],
  [{ slug: "my prompt" }, "Slug must be letters, numbers, and hyphens only"],
  [{ slug: "taken" }, "A prompt with that slug already exists"],
])("a prompt with %j is refused", async (flaw, message) => {
  const prompt = { title: "Tidy", content: "Tidy up." };
  await window.request(create, { ...prompt, slug: "taken" });
  // The flaw is spread last and so replaces the valid field. The list must still hold just the
  // prompt created before.
  await expect(window.request(create, { ...prompt, ...flaw })).rejects.toThrow(message);
  expect(await window.request(list, undefined)).toHaveLength(1);
});
