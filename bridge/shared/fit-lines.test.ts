/*
 * Checks that fitLines keeps to its limit, note included.
 */
import { expect, test } from "vitest";
import { fitLines } from "./fit-lines.ts";

// One note is longest with 0 lines shown, the other with 1000.
test.each([(shown: number) => `${1000 - shown} more`, (shown: number) => `${shown} of 1000`])(
  "the lines and their note fit together %#",
  (describeRest) => {
    const lines = Array.from({ length: 1000 }, () => "a");
    for (let maxLength = 20; maxLength < 60; maxLength++)
      expect(fitLines(lines, maxLength, describeRest).length).toBeLessThanOrEqual(maxLength);
  },
);
