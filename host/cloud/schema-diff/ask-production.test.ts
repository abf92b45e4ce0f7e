/*
 * Checks that `askProduction` sends one query for each distinct `rows` among the changes left out,
 * here two for three changes.
 */
import type { Client } from "pg";
import { expect, test, vi } from "vitest";
import { askProduction } from "./ask-production.ts";

test("asks only once what several statements need to know", async () => {
  // Serves both readers: one takes `rows` of the whole answer, the other the second last result,
  // whose row keeps every change.
  const answer = Object.assign([{ rows: [] }, { rows: [{}] }, { rows: [] }], { rows: [] });
  const query = vi.fn((_sql: string) => Promise.resolve(answer));
  const leftOut = ["a", "a", "b"].map((rows) => ({ at: [], rows, text: "" }));
  const asked = await askProduction({ query } as unknown as Client, [], leftOut);
  expect(asked.leftOut).toEqual(leftOut);
  expect(query.mock.calls.filter(([sql]) => sql.includes("LIMIT 1"))).toHaveLength(2);
});
