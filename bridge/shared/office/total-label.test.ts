/*
 * Checks which texts are labels of a sum and which only begin like one.
 */
import { expect, test } from "vitest";
import { beginsWithTotal, isTotalLabel } from "./total-label.ts";

test("the Vietnamese word for a sum also begins the names of people and countries", () => {
  // The NFD text holds its accents as separate characters, and matches only because it is
  // normalized first.
  const labels = ["Cộng", "Cộng tiền hàng:", "Tổng cộng".normalize("NFD"), "Cộng tác viên"];
  expect(labels.map(isTotalLabel)).toEqual([true, true, true, false]);
  expect(beginsWithTotal("Cộng hòa Séc")).toBe(false);
});

test("Serbs and Croats have several words for a sum", () => {
  const labels = ["Svega:", "Međuzbir", "ЗБИР", "Sveukupno", "Zbirka"];
  expect(labels.map(isTotalLabel)).toEqual([true, true, true, true, false]);
});
