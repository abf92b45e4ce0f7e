/*
 * Runs `addNumbers` on pages from the browser's own HTML parser, with different parts of one list
 * as the copied text.
 */
import { expect, test } from "vitest";
import { addNumbers } from "./clipboard-text.ts";

const clauses = `<h2>Rent</h2><p>Terms</p><ol><li value="3">Rent, <b>monthly</b></li><li value="4">Pets</li></ol><p>Pets</p>`;

// Matching only moves forward, so the first "Pets" takes the 4 and the last stays bare. A single
// line returns before any matching.
test.each([
  ["Rent\nTerms\n\nRent, monthly\nPets\nPets", "Rent\nTerms\n\n3. Rent, monthly\n4. Pets\nPets"],
  ["TERMS\nRent, monthly\nPets", "TERMS\n3. Rent, monthly\n4. Pets"],
  ["3. Rent, monthly\n4. Pets", "3. Rent, monthly\n4. Pets"],
  ["Pets", "Pets"],
])("of copied clauses, %j becomes %j", (text, expected) => {
  const page = new DOMParser().parseFromString(clauses, "text/html");
  expect(addNumbers(text, page)).toBe(expected);
});
