/*
 * Runs single lines through the tokens provider, without an editor, and checks which names of the
 * theme the characters of a given part receive.
 */
import { expect, test } from "vitest";
import { createScriptTokens } from "./script-tokens.ts";

test.each([
  ["<h1>It's new for you</h1>", "It's new for you", ""],
  ['<a href="/x">', '"/x"', "string"],
  ["<p>{isNew ? 'new' : 2}</p>", "'new'", "string"],
  ["const first = <T>(list: T[]) => 'a';", "'a'", "string"],
  ["return 'new'; // for you", "// for you", "comment"],
])("in %s, the part %s is %j", async (line, part, name) => {
  const tokens = await createScriptTokens();
  const found = tokens.tokenize(line, tokens.getInitialState()).tokens;
  // A token ends where the next one begins, the last at the line's end; any overlap with the part
  // counts.
  const namesWithin = found.flatMap(({ startIndex, scopes }, index) => {
    const end = found[index + 1]?.startIndex ?? line.length;
    const from = line.indexOf(part);
    return startIndex < from + part.length && end > from ? scopes : [];
  });
  expect([...new Set(namesWithin)]).toEqual([name]);
});
