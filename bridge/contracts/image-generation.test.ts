/*
 * Checks that the outcome schema accepts a plain record and refuses both an extra file path and an
 * Error.
 */
import { expect, test } from "vitest";
import { imageGenerationOutcomeSchema } from "./image-generation.ts";

test("an outcome is a record, and never lets a path out", () => {
  const outcome = {
    kind: "succeeded",
    jobId: "job",
    result: { fileName: "fox.png", appId: 1, appName: "Zoo" },
  };
  expect(imageGenerationOutcomeSchema.parse(outcome)).toEqual(outcome);
  // The path sits inside `result`, so the nested schema has to be strict as well as the outer one.
  const leaking = { ...outcome, result: { ...outcome.result, filePath: "/home/me/fox.png" } };
  expect(imageGenerationOutcomeSchema.safeParse(leaking).success).toBe(false);
  expect(imageGenerationOutcomeSchema.safeParse(new Error("no")).error?.issues[0]?.message).toBe(
    "Error instances are not image-generation domain outcomes",
  );
});
