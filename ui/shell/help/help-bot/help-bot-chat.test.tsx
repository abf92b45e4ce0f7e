/*
 * Drives the real chat component in a browser, with TestHost in the place of the host. The single
 * test sends questions through the text field, plays back stream events by hand and looks at what
 * appears. Its steps build on one another, since one session runs through all of them.
 */
import { useState } from "react";
import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { helpContracts, helpStreamContract } from "#bridge/contracts/help.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import "#ui/styles/base.css";
import { HelpBotChat } from "./help-bot-chat.tsx";

const { chunk, end, error } = helpStreamContract.events;
const host = new TestHost();
host.accept(helpContracts.start);

function Chat() {
  const [isOpen, setOpen] = useState(true);
  return (
    <>
      <button onClick={() => setOpen(true)}>Help</button>
      <HelpBotChat isOpen={isOpen} onClose={() => setOpen(false)} />
    </>
  );
}

test("one question at a time is answered, and the host receives all of them in one session", async () => {
  const screen = await render(<Chat />);
  const field = screen.getByPlaceholder("Type your question...");
  // Returns the start requests that the host has received since it was last asked, so an empty
  // list means that nothing was sent.
  const ask = async (text: string) => {
    await userEvent.fill(field, text);
    await userEvent.keyboard("{Enter}");
    return host.take(helpContracts.start) as { sessionId: string; message: string }[];
  };

  // Blank input is refused, and the next question loses its outer spaces before it goes out.
  expect(await ask("   ")).toEqual([]);
  const [first] = await ask(" How? ");
  const sessionId = first!.sessionId;
  expect(first).toEqual({ sessionId, message: "How?" });
  // The first answer has not ended yet, so this question is refused and has to be asked again
  // below.
  expect(await ask("And then?")).toEqual([]);
  await expect.element(screen.getByRole("button", { name: "Sending..." })).toBeDisabled();

  host.send(chunk, { sessionId, delta: "Like " });
  host.send(chunk, { sessionId, delta: "**this**" });
  host.send(end, { sessionId });
  await expect.element(screen.getByText("this")).toBeVisible();

  // What came before a failure stays; an answer that never began goes.
  expect(await ask("And then?")).toEqual([{ sessionId, message: "And then?" }]);
  host.send(chunk, { sessionId, delta: "Partly" });
  host.send(error, { sessionId, error: "Out of reach" });
  host.send(end, { sessionId });
  await expect.element(screen.getByRole("alert")).toHaveTextContent("Error:Out of reach");
  await expect.element(screen.getByText("Partly")).toBeVisible();

  await userEvent.keyboard("{Escape}");
  await userEvent.click(screen.getByRole("button", { name: "Help" }));
  await expect
    .element(screen.getByText("Ask a question about using Morvint Studio."))
    .toBeVisible();
  // Reopening clears the screen but not the session: the id is still that of the first question.
  expect(await ask("Again?")).toEqual([{ sessionId, message: "Again?" }]);
});
