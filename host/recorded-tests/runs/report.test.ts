/*
 * Pins how failed `expect` calls are sorted: what the page lacks or shows differently is `failed`,
 * while another cause on an `Error:` line of its own makes the result `inconclusive`.
 */
import { expect, test } from "vitest";
import { parsePlaywrightReport } from "./report.ts";

/**
 * Ends with a line break, so an `Error:` that a case appends starts a line of its own.
 */
const check = `Error: expect(locator).toBeVisible() failed

Locator: getByText('Thank you')
Expected: visible
`;
/**
 * Contains "waiting for", which would count as an infrastructure phrase if the call log weren't
 * cut off first.
 */
const callLog = `

Call log:
  - Expect "toBeVisible" getByText('Thank you') with timeout 5000ms
  - waiting for getByText('Thank you')
`;

test.each([
  ["failed", `${check}Timeout: 5000ms\nError: element(s) not found${callLog}`],
  ["failed", `${check}\n- Thank you\n+ Page not found${callLog}`],
  ["failed", `Error: Timed out 5000ms waiting for expect(locator).toBeVisible()${callLog}`],
  ["inconclusive", `${check}Error: strict mode violation: resolved to 2 elements${callLog}`],
])("a check is %s when Playwright says %j", (status, message) => {
  const results = [{ status: "failed", errors: [{ message }] }];
  const specs = [{ title: "orders", tests: [{ status: "unexpected", results }] }];
  const report = { suites: [{ file: "shop.spec.ts", specs }] };
  expect(parsePlaywrightReport(report, "/app")).toMatchObject([{ status }]);
});
