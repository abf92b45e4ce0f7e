/*
 * Checks in a real layout when a list sticks to its end: not during a press, but again after it,
 * and also when content above the view shrinks. The expected positions follow from a view 200px
 * high.
 */
import { expect, test } from "vitest";
import { distanceToEnd, nextFrame } from "#ui/shared/message-list.ts";
import { EndFollower } from "./end-follower.ts";

test("the list moves nothing away from under a press, and follows its end again after it", async () => {
  const list = document.createElement("div");
  list.innerHTML = "<div><button>Approve</button></div>";
  list.style = "height: 200px; overflow: auto";
  document.body.append(list);
  const [content, button] = list.querySelectorAll<HTMLElement>("*");
  // Returns the scroll position after three frames, which leave the follower time to react.
  const grow = async (height: number) => {
    content!.style.height = `${height}px`;
    for (let frame = 0; frame < 3; frame++) await nextFrame();
    return list.scrollTop;
  };
  new EndFollower().attach(list);
  // 500px of content in a 200px view ends at 300.
  expect(await grow(500)).toBe(300);
  const send = (type: string) => button!.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  send("pointerdown");
  // The end is now at 500, but the button must stay under the pointer until the press is over.
  expect(await grow(700)).toBe(300);
  send("pointerup");
  await expect.poll(() => list.scrollTop).toBe(500);
});

test("content that shrinks above the view does not end the following", async () => {
  const list = document.createElement("div");
  list.innerHTML = "<div><p style='height: 600px'></p><p style='height: 600px'></p></div>";
  list.style = "height: 200px; overflow: auto";
  document.body.append(list);
  const follower = new EndFollower();
  follower.attach(list);
  const [above, below] = list.querySelectorAll("p");
  const distance = () => distanceToEnd(list);
  await expect.poll(distance).toBe(0);
  // Margins aside, the content shrinks from 1200px to 1000px and its end moves from 1000 to 800,
  // so the position 500 set below is 300 short of it.
  above!.style.height = "100px";
  below!.style.height = "900px";
  // As browsers do, so that the same text stays in view.
  list.scrollTop = 500;
  for (let frame = 0; frame < 3; frame++) await nextFrame();
  expect([follower.pinned.getSnapshot(), distance()]).toEqual([true, 0]);
});
