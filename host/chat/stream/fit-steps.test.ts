/*
 * Checks how the step fitter makes room when an answer, a single step or the earlier answers
 * outgrow the context window. The steps are made up, each with a result of 7000 characters, so
 * that a few of them fill the small windows used here. As in a real turn, what the fitter returns
 * is passed back to it with the next step added.
 */
import type { ModelMessage } from "ai";
import { expect, test } from "vitest";
import { createStepFitter } from "./fit-steps.ts";

const step = (id: number): ModelMessage[] => [
  {
    role: "assistant",
    content: [
      {
        type: "tool-call",
        toolCallId: `${id}`,
        toolName: "read_file",
        input: { path: `${id}.ts` },
      },
    ],
  },
  {
    role: "tool",
    content: [
      {
        type: "tool-result",
        toolCallId: `${id}`,
        toolName: "read_file",
        output: { type: "text", value: "x".repeat(7000) },
      },
    ],
  },
];

test("an answer that outgrows the context window goes on without its first steps", () => {
  const before: ModelMessage[] = [
    { role: "user", content: "Hello" },
    { role: "assistant", content: "Hi" },
    { role: "user", content: "Tidy up" },
  ];
  const fit = createStepFitter({
    system: "",
    tools: undefined,
    before,
    contextWindow: 16_000,
    todos: () => [{ id: "1", content: "Sort them", status: "pending" }],
  });
  let messages = before;
  const changed: number[] = [];
  for (let id = 1; id <= 12; id++) {
    const whole: ModelMessage[] = [
      ...messages,
      ...step(id),
      { role: "user", content: `Go on ${id}` },
    ];
    // The returned messages are the base of the next round, because the fitter remembers which
    // calls it has left out and expects not to see them again.
    messages = fit(whole);
    // Only dropped steps make the list shorter. Shortened results keep their messages and would
    // not count here.
    if (messages.length < whole.length) changed.push(id);
    // The limit is 56,000 characters. Eight results of 7000 would already reach it, so at most
    // seven can be left in full.
    expect(JSON.stringify(messages).length).toBeLessThan(16_000 * 3.5);
  }
  // Most requests repeat all of the one before.
  expect(changed.length).toBeLessThan(5);
  expect(messages.slice(0, 2)).toEqual(before.slice(0, 2));
  // The prompt keeps its text and gets the note behind it: first the dropped calls in their order,
  // then the checklist.
  expect(messages[2]?.content).toMatch(
    /^Tidy up\n\n.*- read_file 1\.ts\n- read_file 2\.ts\n.*- \[pending\] Sort them/s,
  );
  expect(messages[2]?.content).not.toContain("12.ts");
  expect(JSON.stringify(messages)).toContain("Go on 1");
  const ids = (role: string) =>
    messages.flatMap((one) =>
      one.role === role && typeof one.content !== "string"
        ? one.content.flatMap((part) => ("toolCallId" in part ? part.toolCallId : []))
        : [],
    );
  // A step has to go as a whole. A result whose call is gone, or a call without its result, would
  // make the two lists differ.
  expect(ids("tool")).toEqual(ids("assistant"));
});

test("of one step whose results are too long together, the last ones stay", () => {
  const before: ModelMessage[] = [{ role: "user", content: "Tidy up" }];
  const steps = [1, 2, 3, 4].map(step);
  const together = (role: string) =>
    steps.flat().flatMap((one): unknown => (one.role === role ? one.content : []));
  // All four calls share one assistant message, so this is a single step. The fitter never drops
  // the last step, and can only shorten its results.
  const all = [
    ...before,
    { role: "assistant", content: together("assistant") },
    { role: "tool", content: together("tool") },
  ] as ModelMessage[];
  const call = { system: "", tools: undefined, before, todos: () => [] };
  const fit = createStepFitter({ ...call, contextWindow: 10_000 });
  const texts = JSON.stringify(fit(all)).match(/This result is left out|x{7000}/g);
  // The replacement text matches with far fewer than 100 characters, a kept result with 7000. So
  // false stands for left out, and true for kept.
  expect(texts?.map((text) => text.length > 100)).toEqual([false, false, true, true]);
  expect(createStepFitter({ ...call, contextWindow: 20_000 })(all)).toEqual(all);
});

test("the results of earlier answers go first, and before the answer has begun", () => {
  const earlier = [{ role: "user", content: "Look" }, ...[1, 2, 3, 4].flatMap(step)];
  const before = [...earlier, { role: "user", content: "Tidy up" }] as ModelMessage[];
  const call = { system: "", tools: undefined, before, todos: () => [] };
  const fit = createStepFitter({ ...call, contextWindow: 12_000 });
  const count = (messages: ModelMessage[]) => JSON.stringify(messages).match(/x{7000}/g)?.length;
  const first = fit(before);
  // The results are replaced in place, so all 10 messages remain. Room is made down to 0.6 of the
  // window, 7,200 of 12,000 tokens, which leaves one result whole.
  expect([first.length, count(first)]).toEqual([before.length, 1]);
  const second = [...first, ...step(5), ...step(6)];
  // That reserve takes in two more steps, so the request goes out unchanged and repeats all of the
  // one before.
  expect(fit(second)).toEqual(second);
});
