/*
 * Checks the way from measured styles to control values and back to edits, and the merging of
 * successive edits. It needs a browser, because toStyleEdit asks CSS.supports whether a colour is
 * valid.
 */
import { expect, test } from "vitest";
import {
  initialStyleValues,
  mergeStyles,
  type StyleName,
  toStyleEdit,
  toStyleValues,
} from "./style-values.ts";

test("the controls show what both sides share, and opaque colours in hex", () => {
  const values = toStyleValues({
    margin: { left: "8px", right: "8px", top: "0px", bottom: "16px" },
    backgroundColor: "rgba(0, 0, 0, 0)",
    text: { color: "rgb(255, 0, 128)" },
  });
  // Left and right agree on 8px, while 0px and 16px differ and leave marginY empty. The
  // transparent background keeps its rgba form, since six hex digits would lose the alpha.
  expect(values).toMatchObject({
    marginX: "8px",
    marginY: "",
    backgroundColor: "rgba(0, 0, 0, 0)",
    textColor: "#ff0080",
  });
});

// A border edit brings its partner field along, here from the initial values: the colour #000000,
// or 0px for an empty width. Null means that there is nothing to apply yet.
test.each<[StyleName, string, object | null]>([
  ["paddingX", "1.5", { padding: { left: "1.5px", right: "1.5px" } }],
  ["borderWidth", "2", { border: { width: "2px", color: "#000000" } }],
  ["borderColor", "red", { border: { width: "0px", color: "red" } }],
  ["fontWeight", "700", { text: { fontWeight: "700" } }],
  ["fontFamily", "", null],
  ["textColor", "#ff", null],
])("%s set to %j", (name, value, edit) => {
  expect(toStyleEdit(name, { ...initialStyleValues, [name]: value })).toEqual(edit);
});

test("a new font size takes along the height of the lines, where that would stay", () => {
  // The line height is not typed by the user but comes from the measured styles.
  const measured = toStyleValues({ text: { fontSize: "36px", lineHeight: "1.11" } });
  expect(toStyleEdit("fontSize", { ...measured, fontSize: "44" })).toEqual({
    text: { fontSize: "44px", lineHeight: "1.11" },
  });
});

test("a later edit keeps the other fields and groups", () => {
  const styles = { margin: { top: "1px", left: "1px" }, backgroundColor: "red" };
  expect(mergeStyles(styles, { margin: { top: "2px" } })).toEqual({
    margin: { top: "2px", left: "1px" },
    backgroundColor: "red",
  });
});
