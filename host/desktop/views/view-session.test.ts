/*
 * Sends two commands through a view session over a fake page with three scripted replies. The
 * first command uses up the refusal and the success, the second meets another error and rejects at
 * once.
 */
import { expect, test, vi } from "vitest";
import { createViewSession } from "./view-session.ts";

test("only a command that is refused between two documents is sent again", async () => {
  const send = vi
    .fn()
    .mockRejectedValueOnce(new Error("Page.startScreencast: Not attached to an active page"))
    .mockResolvedValueOnce({})
    .mockRejectedValueOnce(new Error("Invalid parameters"));
  const session = createViewSession({ send, on: vi.fn() }, new AbortController().signal);
  await expect(session.send("Page.startScreencast", {})).resolves.toEqual({});
  await expect(session.send("Page.startScreencast", {})).rejects.toThrow("Invalid parameters");
});
