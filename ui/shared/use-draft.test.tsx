/*
 * Runs useDraft inside small forms in a browser and renders them again with other props, which
 * stands for a change made elsewhere. One test covers separate fields, the other the merging of
 * one long text. The steps build on each other, since the form stays mounted and carries its draft
 * along.
 */
import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { TextArea } from "#ui/kit/text-area.tsx";
import { useDraft } from "./use-draft.ts";

function Form({ title, content, offer }: { title: string; content: string; offer?: object }) {
  // The offer serves as the subject, so a new object starts the form anew.
  const [draft, change] = useDraft({ title, content }, true, { subject: offer });
  return (
    <>
      <p>{draft.title}</p>
      <input value={draft.content} onChange={({ target }) => change({ content: target.value })} />
    </>
  );
}

test("what is typed outlasts a change in another window, and the other fields show it", async () => {
  const screen = await render(<Form title="Tidy" content="One" />);
  await screen.getByRole("textbox").fill("Typed here");
  // Both props change, but only the title follows, because the content has been typed into.
  await screen.rerender(<Form title="Tidy up" content="One from elsewhere" />);
  await expect.element(screen.getByText("Tidy up")).toBeVisible();
  await expect.element(screen.getByRole("textbox")).toHaveValue("Typed here");

  await screen.rerender(<Form title="Another" content="Of a link" offer={{}} />);
  await expect.element(screen.getByRole("textbox")).toHaveValue("Of a link");
});

test("what others write into a long text meanwhile stays beside what is typed", async () => {
  function Notes({ notes }: { notes: string }) {
    const [draft, change] = useDraft({ notes }, true, { text: "notes" });
    return (
      <TextArea value={draft.notes} onChange={({ target }) => change({ notes: target.value })} />
    );
  }
  const screen = await render(<Notes notes={"Key at the desk\nTwo filters"} />);
  const field = screen.getByRole("textbox");
  await field.fill("Key at the desk\nThree filters");
  // The typed change is in the last line and the one from elsewhere is a new first line, so both
  // fit into one text.
  await screen.rerender(<Notes notes={"Joy is there\nKey at the desk\nTwo filters"} />);
  await expect.element(field).toHaveValue("Joy is there\nKey at the desk\nThree filters");
  // The line break just typed must outlast the next merge, or "Oil" would end up behind "Three
  // filters" on the same line.
  await userEvent.keyboard("{Enter}");
  await screen.rerender(<Notes notes={"Joy and Ada\nKey at the desk\nTwo filters"} />);
  await userEvent.keyboard("Oil");
  await expect.element(field).toHaveValue("Joy and Ada\nKey at the desk\nThree filters\nOil");
  // Nothing of the former text is left in this one, so both versions are expected, the typed one
  // first and the other after a blank line. The "!" shows that the caret is still behind "Oil".
  await screen.rerender(<Notes notes="A belt is missing" />);
  await userEvent.keyboard("!");
  await expect
    .element(field)
    .toHaveValue("Joy and Ada\nKey at the desk\nThree filters\nOil!\n\nA belt is missing");
});
