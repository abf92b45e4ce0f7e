/*
 * Checks in a real browser how base.css treats scrolling, by measuring elements put into the page.
 */
import { expect, test } from "vitest";
import "./base.css";

test("nothing scrolls the window itself, not even a hidden text at the end of a long list", () => {
  const root = document.createElement("div");
  root.id = "root";
  root.innerHTML = `<div style="height: 100%; overflow: auto">
    <div style="height: 5000px"></div><p style="position: absolute">End</p>
  </div>`;
  document.body.append(root);
  // Scrolls each ancestor that can scroll, so a window with room to move would show it in scrollY.
  root.querySelector("p")?.scrollIntoView();
  expect(scrollY).toBe(0);
  root.remove();
});

test("a list keeps the same room for a scrollbar whether it has one or not", () => {
  // 10 px fits into the list of 100 px, 5000 px overflows it.
  const widths = [10, 5000].map((height) => {
    const list = document.createElement("div");
    list.style.cssText = "width: 100px; height: 100px; overflow: auto; scrollbar-gutter: stable";
    list.innerHTML = `<div style="height: ${height}px"></div>`;
    document.body.append(list);
    // Read before the removal, since a detached element measures 0.
    const { clientWidth } = list;
    list.remove();
    return clientWidth;
  });
  // Pages, dialogs and lists count these 8 px as a part of their right margin.
  expect(widths).toEqual([92, 92]);
});
