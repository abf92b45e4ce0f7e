/*
 * Reads the views under `ui` as plain text and lists each numbered size class whose number has no
 * `--spacing-` variable in the tokens' stylesheet.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { globSync } from "tinyglobby";
import { expect, test } from "vitest";

const folder = join(import.meta.dirname, "..", "ui");
const read = (file: string) => readFileSync(join(folder, file), "utf8");
const sized =
  /(?<=[\s"'`:])-?(?:(?:min-|max-)?[hw]|size|basis|gap(?:-[xy])?|[mp][xytrbl]?|inset(?:-[xy])?|top|right|bottom|left)-(\d[\d.]*)(?=[\s"'`])/g;

test("every numbered size is a token: no other has a style, and a list without its limit grows on", () => {
  // A token's name has an underscore for the point: `--spacing-2_5` becomes `2.5`, which lets
  // `p-2.5` and `-mt-2.5` pass alike.
  const tokens = new Set(
    Array.from(read("styles/tokens.css").matchAll(/--spacing-(\d\w*):/g), ([, name = ""]) =>
      name.replace("_", "."),
    ),
  );
  const views = globSync("**/!(*.test).tsx", { cwd: folder });
  const unknown = views.flatMap((file) =>
    [...read(file).matchAll(sized)]
      .filter(([, size = ""]) => !tokens.has(size))
      .map(([name]) => `${file}: ${name}`),
  );
  expect(unknown).toEqual([]);
});
