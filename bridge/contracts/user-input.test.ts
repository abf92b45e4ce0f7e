/*
 * Checks two conditional rules of the user-input schemas: which questions need options, and which
 * requests need a follow-up prompt.
 */
import { expect, test } from "vitest";
import { userInputQuestionSchema, userInputRequestSchema } from "./user-input.ts";

test.each([
  [{ type: "text" }, undefined],
  [{ type: "radio", options: ["Yes"] }, undefined],
  [{ type: "radio" }, "options are required for radio and checkbox questions"],
  [{ type: "checkbox", options: [] }, "options are required for radio and checkbox questions"],
])("a question %j fails with %s", (question, message) => {
  const result = userInputQuestionSchema.safeParse({ id: "q", question: "Which?", ...question });
  // A valid question has no error, so the left side is undefined, as is the expected value when
  // message is undefined. Otherwise exactly one issue, at the options path, must match.
  expect(result.error?.issues.map(({ path, message: text }) => [path, text])).toEqual(
    message && [[["options"], message]],
  );
});

test("only the set-up of an integration has to bring a follow-up", () => {
  // Holds the fields common to the cases but no followUpPrompt, so each case decides whether to
  // add one.
  const request = { requestId: "r", chatId: 1, deadlineAt: 0, classifier: "none" };
  const passes = (change: object) =>
    userInputRequestSchema.safeParse({ ...request, ...change }).success;
  expect(passes({ kind: "questionnaire", questions: [] })).toBe(true);
  expect(passes({ kind: "integration" })).toBe(false);
  expect(passes({ kind: "integration", followUpPrompt: "Go on" })).toBe(true);
});
