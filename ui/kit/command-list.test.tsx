/*
 * Drives the command list and its dialog with real keys in a browser. The first test covers
 * filtering, order and choice by keyboard; the second covers where the focus and the caret are
 * once the dialog closes.
 */
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { CommandDialog, CommandItem, CommandList } from "./command-list.tsx";

test("the given score orders the items, hides those without one, and Enter takes the first", async () => {
  const onSelect = vi.fn<(name: string) => void>();
  const names = ["Night bus", "Bus stop", "Sauna"];
  const screen = await render(
    <CommandList
      label="Chats"
      empty="No results found."
      score={(value, search) => {
        const at = value.toLowerCase().indexOf(search.toLowerCase());
        // An earlier match scores higher: for "bus", "Bus stop" gets 100 - 0 = 100, "Night bus"
        // 100 - 6 = 94, and "Sauna" 0, which hides it.
        return at < 0 ? 0 : 100 - at;
      }}
    >
      {names.map((name) => (
        <CommandItem key={name} value={name} onSelect={() => onSelect(name)}>
          {name}
        </CommandItem>
      ))}
    </CommandList>,
  );
  const shown = () =>
    screen
      .getByRole("option")
      .elements()
      .map((item) => item.textContent);
  // With nothing typed, the items stand in the order in which they were rendered.
  expect(shown()).toEqual(names);

  await userEvent.fill(screen.getByRole("combobox"), "bus");
  await expect.poll(shown).toEqual(["Bus stop", "Night bus"]);
  // No arrow key comes first, so this also shows that the best match is selected after the list
  // was sorted anew.
  await userEvent.keyboard("{Enter}");
  expect(onSelect).toHaveBeenCalledExactlyOnceWith("Bus stop");

  // No name contains "ferry", so each scores 0 and the `empty` text appears.
  await userEvent.fill(screen.getByRole("combobox"), "ferry");
  await expect.element(screen.getByText("No results found.")).toBeVisible();
});

// The palette is opened in two ways, by a click on a button and by a key pressed inside an
// editable element, because the latter has a caret to restore besides the focus.
test("the palette gives the focus back to its opener, and an editor its caret", async () => {
  function Palette() {
    const [open, setOpen] = useState(false);
    return (
      <>
        <button onClick={() => setOpen(true)}>Search</button>
        <div
          role="textbox"
          contentEditable
          suppressContentEditableWarning
          onKeyDown={({ key }) => key === "F3" && setOpen(true)}
        >
          One two
        </div>
        <CommandDialog label="Chats" open={open} onOpenChange={setOpen}>
          <CommandItem value="Sauna" onSelect={() => {}}>
            Sauna
          </CommandItem>
        </CommandDialog>
      </>
    );
  }
  const screen = await render(<Palette />);
  const opener = screen.getByRole("button", { name: "Search" });
  await opener.click();
  await expect.element(screen.getByRole("combobox")).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(opener).toHaveFocus();

  const editor = screen.getByRole("textbox");
  await editor.click();
  // From the end of "One two", two steps left put the caret between "t" and "w"; F3 then opens the
  // palette from there.
  await userEvent.keyboard("{End}{ArrowLeft}{ArrowLeft}{F3}");
  await expect.element(screen.getByRole("combobox")).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(editor).toHaveFocus();
  await userEvent.keyboard("_");
  // Focus alone would not prove the caret's place, so a typed character marks it.
  expect(editor.element().textContent).toBe("One t_wo");
});
