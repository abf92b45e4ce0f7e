/*
 * Drives the menu and the select with real keys and clicks, and checks focus, position and
 * reported choices. Both are controlled: they get their value as a prop and report a choice
 * through `onValueChange`, so the value changes only when a test renders again with another one.
 */
import { Ellipsis } from "lucide-react";
import { afterEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../styles/base.css";
import { IconButton } from "./icon-button.tsx";
import { Menu, MenuItem, MenuRadioGroup, MenuRadioItem, SubMenu } from "./menu.tsx";
import { Select } from "./select.tsx";

afterEach(() => {
  // The zoom is set on the page itself, which outlives the rendered component, and would distort
  // the measurements of later tests.
  document.documentElement.style.zoom = "";
});

test("the keyboard opens a menu, walks it into a submenu and comes back to the button", async () => {
  const onEffort = vi.fn<(effort: string) => void>();
  const screen = await render(
    <Menu
      trigger={
        <IconButton label="More">
          <Ellipsis />
        </IconButton>
      }
    >
      <MenuItem>New chat</MenuItem>
      <SubMenu label="Effort">
        <MenuRadioGroup value="low" onValueChange={onEffort}>
          <MenuRadioItem value="low">Low</MenuRadioItem>
          <MenuRadioItem value="high">High</MenuRadioItem>
        </MenuRadioGroup>
      </SubMenu>
    </Menu>,
  );
  const button = screen.getByRole("button", { name: "More" });
  await userEvent.tab();
  await expect.element(button).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  await expect.element(screen.getByRole("menuitem", { name: "New chat" })).toHaveFocus();
  // Down goes from "New chat" to "Effort", and right opens its submenu with the focus on the first
  // choice.
  await userEvent.keyboard("{ArrowDown}{ArrowRight}");
  await expect.element(screen.getByRole("menuitemradio", { name: "Low" })).toHaveFocus();
  await userEvent.keyboard("{ArrowDown}{Enter}");
  expect(onEffort).toHaveBeenCalledExactlyOnceWith("high");
  // Choosing in the submenu must close the outer menu as well, and the focus must not be lost with
  // the removed item.
  await expect.element(button).toHaveFocus();
  expect(screen.getByRole("menu").query()).toBeNull();
});

test.each(["1", "1.5"])("the list of a select opens at its field at zoom %s", async (zoom) => {
  document.documentElement.style.zoom = zoom;
  const onChange = vi.fn<(value: string) => void>();
  // The padding moves the field away from the page's corner. A list placed at the corner, or with
  // the zoom counted wrongly, would then miss the tolerances of 10 and 20 pixels below.
  const screen = await render(
    <div style={{ padding: "40px 60px" }}>
      <Select
        aria-label="Language"
        className="w-sm"
        value="en"
        onValueChange={onChange}
        options={[
          { value: "en", label: "English" },
          { value: "es", label: "Español" },
        ]}
      />
    </div>,
  );
  const field = screen.getByRole("combobox");
  await field.click();
  const list = screen.getByRole("listbox");
  await expect.element(list).toBeVisible();
  const [at, below] = [field, list].map((part) => part.element().getBoundingClientRect());
  expect(Math.abs((below?.left ?? 0) - (at?.left ?? 0))).toBeLessThan(10);
  expect(Math.abs((below?.top ?? 0) - (at?.bottom ?? 0))).toBeLessThan(20);

  await screen.getByRole("option", { name: "Español" }).click();
  expect(onChange).toHaveBeenCalledExactlyOnceWith("es");
});

test("a select changes nothing by itself when its chosen option is gone from the list", async () => {
  const onChange = vi.fn<(value: string) => void>();
  // The first argument is the chosen value, the rest are the options, so a test can choose a value
  // and drop its option in one render.
  const listOf = (value: string, ...names: string[]) => (
    <Select
      aria-label="Branch"
      value={value}
      onValueChange={onChange}
      options={names.map((name) => ({ value: name, label: name }))}
    />
  );
  const screen = await render(listOf("main", "main", "development"));
  await screen.getByRole("combobox").click();
  await screen.getByRole("option", { name: "development" }).click();
  await screen.rerender(listOf("development", "main", "development"));
  // The list has to be closed before the next render, which tests a change of options behind a
  // closed list.
  await expect.element(screen.getByRole("option")).not.toBeInTheDocument();
  // Renamed while the list is closed.
  await screen.rerender(listOf("feature", "main", "feature"));
  await screen.getByRole("combobox").click();
  await expect.element(screen.getByRole("option", { name: "feature" })).toBeVisible();
  // This time the chosen "feature" disappears while the list is open. The select must neither
  // report an empty value nor pick another option.
  await screen.rerender(listOf("feature", "main", "other"));
  await screen.getByRole("option", { name: "other" }).click();
  // Two clicks, two calls: a report caused by one of the renders would show up here as an extra
  // entry.
  expect(onChange.mock.calls).toEqual([["development"], ["other"]]);
});
