import { expect, test } from "vitest";
import "./base.css";

test("nothing scrolls the window itself, not even a hidden text at the end of a long list", () => {
  const root = document.createElement("div");
  root.id = "root";
  root.innerHTML = `<div style="height: 100%; overflow: auto">
    <div style="height: 5000px"></div><p style="position: absolute">End</p>
  </div>`;
  document.body.append(root);
  root.querySelector("p")?.scrollIntoView();
  expect(scrollY).toBe(0);
  root.remove();
});
