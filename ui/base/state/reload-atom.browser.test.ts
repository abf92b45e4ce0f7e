/*
 * Two separate stores, each with an atom of its own, share only session storage, so the second
 * must read the map back from there.
 */
import { createStore } from "jotai";
import { expect, test } from "vitest";
import { reloadAtom } from "./reload-atom.ts";

test("what was begun in a chat is there again after a reload", () => {
  const begun = new Map([[7, { answers: ["half a sen"] }]]);
  createStore().set(reloadAtom("begun"), begun);
  expect(createStore().get(reloadAtom("begun"))).toEqual(begun);
});
