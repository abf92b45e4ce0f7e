import { afterAll, expect, test } from "vitest";
import { setUserCountry, userForms } from "../local-forms.ts";
import { orderOf } from "./compare.ts";

const { locale: own } = userForms;
afterAll(() => setUserCountry(own));

test.each([
  ["zh-CN", ["安娜", "李四", "王五", "张三"]],
  ["sv-SE", ["Anna", "Zoe", "Åsa", "Örjan"]],
  ["en-US", ["Anna", "Åsa", "Örjan", "Zoe"]],
])("texts are ordered as in a phone book in %s", (locale, names) => {
  setUserCountry(locale);
  expect(names.toReversed().toSorted(orderOf)).toEqual(names);
});
