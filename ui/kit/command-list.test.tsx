import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { CommandItem, CommandList } from "./command-list.tsx";

test("the given score orders the items, hides those without one, and Enter takes the first", async () => {
  const onSelect = vi.fn<(name: string) => void>();
  const names = ["Night bus", "Bus stop", "Sauna"];
  const screen = await render(
    <CommandList
      label="Chats"
      empty="No results found."
      score={(value, search) => {
        const at = value.toLowerCase().indexOf(search.toLowerCase());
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
  expect(shown()).toEqual(names);

  await userEvent.fill(screen.getByRole("combobox"), "bus");
  await expect.poll(shown).toEqual(["Bus stop", "Night bus"]);
  await userEvent.keyboard("{Enter}");
  expect(onSelect).toHaveBeenCalledExactlyOnceWith("Bus stop");

  await userEvent.fill(screen.getByRole("combobox"), "ferry");
  await expect.element(screen.getByText("No results found.")).toBeVisible();
});
