/*
 * Holds wordsOfPage to exact results: comments and scripts vanish, and words hidden at first stay
 * inside a bracketed mark. An element without an end tag, as in the `li` row, gets no mark.
 */
import { expect, test } from "vitest";
import { wordsOfPage } from "./page-words.ts";

test.each([
  ["<p>VAT 20 %</p><!-- <p>VAT 8 %</p> -->", "VAT 20 %"],
  ["<p>20</p><div hidden><div>8</div> 9</div><p>21", "20 [hidden at first: 8 9] 21"],
  ["<tr style='color: red; display:none'><td>8</td></tr><tr>", "[hidden at first: 8 ]"],
  ['<i class="a hidden b">20</i> <i data-hidden title="style=display:none">21</i>', "20 21"],
  ["<li hidden>8<li>20", "8 20"],
  [
    '<b>20</b><i style="font-size:0">8</i><i style="font-size:0.8em">21</i>',
    "20 [hidden at first: 8] 21",
  ],
  [
    '<p>20</p><p style="max-height:0px">8</p><p style="left: -9999px">9</p><p style="margin-left:-100px">21',
    "20 [hidden at first: 8] [hidden at first: 9] 21",
  ],
  ["<p>20</p><script>if (a<b) '<!--'</script>21<script>'<p hidden>'", "20 21"],
  [
    '<td style="font-size:0px"><div style="color:red;font-size:13px">Hello</div></td><td style="font-size:1px"> </td>',
    "Hello",
  ],
])("%s reads %j", (markup, words) => expect(wordsOfPage(markup)).toBe(words));

test("a page of elements without an end is read in a moment", () => {
  // As no name repeats, each search for an end tag runs through the whole rest of the page. The
  // 21st passes the limit of 20 page lengths, and marking stops there.
  const page = Array.from({ length: 100_000 }, (_, at) => `<x${at} hidden>`).join("");
  expect(wordsOfPage(page)).toBe("");
});
