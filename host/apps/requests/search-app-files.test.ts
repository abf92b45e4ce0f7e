/*
 * Tests the text search over an app's files: which files count, how a matching line is cut into a
 * snippet, and that neither a flood of hits nor an unreadable folder breaks it.
 */
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { addUnreadableFolder } from "#testing/unreadable-folder.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();

test("a text is found in the files of an app, line by line", async () => {
  // Each file is a case of its own. In src/a.ts the two-byte "é" stands before the match, so
  // offsets counted in bytes would cut the line in the wrong place. The last three hold the text
  // too, but are too large, in node_modules or binary, and must not be found.
  const { id: appId } = host.add("shop", {
    "src/a.ts": 'first\n\tconst é  =  "--Cart" + "--cart";\r\n',
    "b.txt": "Cart\u2028--CART",
    "large.txt": "--cart".padEnd(2 * 1024 * 1024),
    "node_modules/c.js": "--cart",
    "binary.bin": "\0--cart",
  });
  const search = (query: string) =>
    host.window.request(appContracts.searchAppFiles, { appId, query });
  // The query is trimmed and ignores case; its leading dashes must not be taken for a command-line
  // option.
  const hits = await search(" --cart ");
  // The hits are sorted first, as the order of the files isn't fixed. A line with two matches
  // gives one snippet, cut at the first.
  expect(hits.toSorted((a, b) => a.path.localeCompare(b.path))).toEqual([
    {
      path: "b.txt",
      matchesContent: true,
      snippets: [{ before: "Cart ", match: "--CART", after: "", line: 1 }],
    },
    {
      path: "src/a.ts",
      matchesContent: true,
      snippets: [{ before: 'const é = "', match: "--Cart", after: '" + "--cart";', line: 2 }],
    },
  ]);
  expect(await search("nowhere")).toEqual([]);
  expect(await search("  ")).toEqual([]);
});

test("a search that finds too much ends early", async () => {
  // Ten files of 5,000 matching lines could give 50,000 hits; the search has to stop somewhere
  // before that.
  const file = `${"x".repeat(100)}\n`.repeat(5_000);
  const files = Array.from({ length: 10 }, (_, index) => [`${index}.txt`, file]);
  const { id: appId } = host.add("shop", Object.fromEntries(files));
  const hits = await host.window.request(appContracts.searchAppFiles, { appId, query: "x" });
  const lines = hits.flatMap(({ snippets = [] }) => snippets).length;
  expect(lines).toBeGreaterThan(1_000);
  expect(lines).toBeLessThan(50_000);
});

test("a folder that cannot be read keeps nobody from searching the others", async () => {
  const { id: appId, folder } = host.add("shop", { "a.txt": "cart" });
  addUnreadableFolder(folder);
  const hits = await host.window.request(appContracts.searchAppFiles, { appId, query: "cart" });
  expect(hits).toMatchObject([{ path: "a.txt" }]);
});
