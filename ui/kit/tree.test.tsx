/*
 * Walks a small tree by keyboard in a real browser and checks after each key which row has the
 * focus. `Files` holds the open folder and the chosen file, so the keys work through the rows' own
 * `onClick`, as a mouse would.
 */
import { useState } from "react";
import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { Tree, TreeRow } from "./tree.tsx";

function Files() {
  const [isOpen, setOpen] = useState(false);
  const [file, setFile] = useState("");
  return (
    <>
      <Tree aria-label="Files">
        <TreeRow level={0} expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          src
        </TreeRow>
        {isOpen && (
          <TreeRow level={1} selected={file === "a.ts"} onClick={() => setFile("a.ts")}>
            a.ts
          </TreeRow>
        )}
        <TreeRow level={0} onClick={() => setFile("README.md")}>
          README.md
        </TreeRow>
      </Tree>
      <button type="button">After</button>
    </>
  );
}

test("the tree is one stop of the Tab key, and the arrows walk, open and close its rows", async () => {
  const screen = await render(<Files />);
  const row = (name: string) => screen.getByRole("treeitem", { name });
  // The order matters, as each key starts from the row where the last one ended. The first
  // ArrowRight opens src and stays on it, the second enters it; Enter chooses a.ts without moving;
  // the final ArrowLeft goes from the leaf up to its folder.
  const steps: [key: string, focused: string][] = [
    ["{ArrowRight}", "src"],
    ["{ArrowRight}", "a.ts"],
    ["{Enter}", "a.ts"],
    ["{ArrowDown}", "README.md"],
    ["{Home}", "src"],
    ["{End}", "README.md"],
    ["{ArrowUp}", "a.ts"],
    ["{ArrowLeft}", "src"],
  ];
  await userEvent.tab();
  await expect.element(row("src")).toHaveFocus();
  for (const [key, focused] of steps) {
    await userEvent.keyboard(key);
    await expect.element(row(focused)).toHaveFocus();
  }
  await expect.element(row("a.ts")).toHaveAttribute("aria-selected", "true");

  const after = screen.getByRole("button", { name: "After" });
  await userEvent.tab();
  await expect.element(after).toHaveFocus();
  // Coming back lands on the selected a.ts, not on src, which had the focus last.
  await userEvent.tab({ shift: true });
  await expect.element(row("a.ts")).toHaveFocus();
  // The first ArrowLeft goes up to src, the second closes it, which takes a.ts off the page.
  await userEvent.keyboard("{ArrowLeft}{ArrowLeft}");
  await expect.element(row("a.ts")).not.toBeInTheDocument();
});
