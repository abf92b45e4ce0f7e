import { expect, test } from "vitest";
import { cdp } from "vitest/browser";
import { keepPresses } from "./steady-presses.ts";

test("a button that moves away during a press is clicked, one that the pointer leaves is not", async () => {
  document.body.innerHTML = "<p></p><button>Approve</button><button>Other</button>";
  const stop = keepPresses();
  const clicked: unknown[] = [];
  const note = ({ target }: Event) => clicked.push((target as Element).textContent);
  document.body.addEventListener("click", note);
  const [banner, button] = document.body.querySelectorAll<HTMLElement>("p, button");
  const mouse = async (
    type: "mousePressed" | "mouseReleased" | "mouseMoved",
    x: number,
    y: number,
  ) => cdp().send("Input.dispatchMouseEvent", { type, x, y, button: "left", clickCount: 1 });
  async function press(during: () => unknown) {
    banner!.style.height = "0";
    const frame = window.frameElement?.getBoundingClientRect() ?? { x: 0, y: 0 };
    const { x, y } = button!.getBoundingClientRect();
    const at = [frame.x + x + 10, frame.y + y + 10] as const;
    await mouse("mousePressed", ...at);
    const [dx = 0] = [during()].flat() as number[];
    await mouse("mouseReleased", at[0] + dx, at[1]);
  }
  await press(() => {});
  await press(() => void (banner!.style.height = "100px"));
  expect(clicked).toEqual(["Approve", "Approve"]);
  await press(() => 300);
  expect(clicked).not.toContain("Other");
  expect(clicked.filter((text) => text === "Approve")).toHaveLength(2);
  stop();
});
