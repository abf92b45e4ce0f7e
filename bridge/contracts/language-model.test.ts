/*
 * Checks that effort settings reject duplicate levels and a default outside the list.
 */
import { expect, test } from "vitest";
import { effortSettingsSchema } from "#bridge/shared/model-effort.ts";

test.each([
  ["high", ["low", " high "], undefined],
  ["high", ["high", "low", " low"], "Effort levels must be unique"],
  ["high", ["low"], "Default effort level must be included in possible levels"],
])("effort %s of %j", (defaultEffortLevel, possibleEffortLevels, message) => {
  const { error } = effortSettingsSchema.safeParse({ defaultEffortLevel, possibleEffortLevels });
  // A valid row gives undefined on both sides; a bad one must give exactly one issue.
  expect(error?.issues.map((issue) => issue.message)).toEqual(message && [message]);
});
