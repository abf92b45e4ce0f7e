/*
 * Feeds reports of the page to the functions that turn them into console lines and error texts,
 * and compares the exact wording. For console lines, level and message are joined into one string,
 * so a case fails when either is wrong.
 */
import { expect, test } from "vitest";
import {
  buildError,
  consoleLine,
  networkErrorLine,
  responseLine,
  thrownError,
} from "./log-entries.ts";

const request = { method: "GET", url: "/a" };
const response = (status?: number) =>
  responseLine({ type: "network-response", ...request, status, duration: 7 });

// The level `trace` is not among the known ones and falls back to LOG, and `args` that is no array
// is wrapped in one. In the case with placeholders, `%c` takes the colour and leaves nothing, the
// first `%s` takes A, `%%` becomes a percent sign without taking a value, the last `%s` takes B,
// and C is left over and follows the text.
test.each([
  [consoleLine({ type: "console-log", level: "debug", args: ["x"] }), "info [DEBUG] x"],
  [consoleLine({ type: "console-log", level: "trace", args: "x" }), "info [LOG] x"],
  [consoleLine({ type: "console-log", args: [] }), "info [LOG]"],
  [
    consoleLine({
      type: "console-log",
      level: "warn",
      args: ["%c%s is 100%% %s", "color: red", "A", "B", "C"],
    }),
    "warn [WARN] A is 100% B C",
  ],
  [response(302), "warn [302] GET /a (7ms)"],
  [response(404), "error [404] GET /a (7ms)"],
  [response(), "info [unknown status] GET /a (7ms)"],
  [
    networkErrorLine({ type: "network-error", ...request, status: 0, error: "Refused" }),
    "error GET /a - Refused (unknown duration)",
  ],
])("a report becomes a console line, case %#", ({ level, message }, expected) => {
  expect(`${level} ${message}`).toBe(expected);
});

test("of a mapped stack only the top frame is shown, of any other all", () => {
  const payload = { reason: "Gone", stack: "one\ntwo" };
  expect(thrownError({ type: "iframe-sourcemapped-error", payload }).text).toBe(
    "Error Gone\nStack trace: one",
  );
  expect(thrownError({ type: "window-error", payload }).text).toBe(
    "Error Gone\nStack trace: one\ntwo",
  );
});

// With an empty file and frame, the message stands alone: no "from file", and no blank lines after
// it.
test.each([
  ["a.js", "const", "Oops from file a.js.\n\nSource code:\nconst"],
  ["", "", "Oops"],
])("a build error names the file %j", (file, frame, text) => {
  const payload = { message: "Oops", file, frame };
  expect(buildError({ type: "build-error-report", payload }).text).toBe(text);
});
