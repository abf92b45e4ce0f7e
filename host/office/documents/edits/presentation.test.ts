import { expect, test } from "vitest";
import { slideSizeInEmu } from "#bridge/shared/office/presentation-tree.ts";
import { parseOfficePresentation } from "../codec/index.ts";
import { readForeignFile } from "../test-support/office-files.ts";
import { changePresentation } from "./presentation.ts";

test("a new slide fits the size of its file, and others keep their place", async () => {
  const tree = await parseOfficePresentation(await readForeignFile("quarters.pptx"));
  const content = { layout: "bullets", title: "Outlook", items: ["One", "Two"] };
  const { slides } = [{ after_slide: 1, content }, { delete_slide: 3 }].reduce(
    changePresentation,
    tree,
  );
  expect([slides.length, slides[0], slides[2]]).toEqual([3, tree.slides[0], tree.slides[2]]);
  const right = slides[1]!.children.flatMap((element) =>
    Object.values(element).map(({ x, width }) => x + width),
  );
  expect(Math.max(...right)).toBeLessThanOrEqual(slideSizeInEmu(tree.size).width + 1);
});
