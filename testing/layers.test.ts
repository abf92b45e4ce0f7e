/*
 * Reads the imports of all product files once, while the module loads, and holds them against
 * ranked lists of folders. Each import becomes a pair of files, and those that cross from one
 * ranked folder to another also become a pair of folders. The tests share both lists and change
 * neither. Each expects an empty list, so a failure prints the offending files or imports
 * themselves.
 */
import { expect, test } from "vitest";
import { importsOf, isTestCode, productFiles } from "./imports.ts";

/** Folders of one rank; they may import each other as long as no cycle arises. */
type Rank = readonly string[];

const bridge: Rank[] = [["bridge/shared"], ["bridge/contracts"]];

/** A folder may import another when one order lists both, and the other is not ranked later. */
const orders: Rank[][] = [
  [
    ...bridge,
    ["bridge/bridge-script"],
    ["host/base"],
    ["host/desktop"],
    ["bridge/host"],
    ["host/machines"],
    ["host/core"],
    ["host/git"],
    ["host/apps"],
    ["host/runner"],
    ["host/models"],
    ["host/cloud"],
    ["host/office"],
    ["host/chat"],
    ["host/agent"],
    ["host/versions", "host/github", "host/automation", "host/recorded-tests"],
    ["host/relay"],
    ["host/main"],
  ],
  [
    ...bridge,
    ["bridge/window"],
    ["ui/kit", "ui/styles"],
    ["ui/base"],
    ["ui/machines"],
    ["ui/shared"],
    [
      "ui/shell",
      "ui/navigation",
      "ui/composer",
      "ui/transcript",
      "ui/preview",
      "ui/browser",
      "ui/terminal",
      "ui/files",
      "ui/settings",
      "ui/library",
      "ui/integrations",
      "ui/automation",
      "ui/recorded-tests",
    ],
    ["ui/app"],
  ],
  [...bridge, ["bridge/window"], ["bridge/bridge-script"]],
  [...bridge, ["host/base"], ["worker"]],
];

const folders = [...new Set(orders.flat(2))];
/**
 * The slash keeps a folder such as "ui/shell" from claiming files of "ui/shell-extras". Packages
 * match no folder and give undefined.
 */
const folderOf = (file: string) => folders.find((folder) => file.startsWith(`${folder}/`));

/**
 * An order that lacks `from` gives it rank -1, which no listed `to` can be at or below. So
 * "host/core" (7) may import "bridge/contracts" (1), but not the reverse.
 */
function mayImport(from: string, to: string): boolean {
  const rankIn = (order: Rank[], folder: string) =>
    order.findIndex((rank) => rank.includes(folder));
  return orders.some((order) => rankIn(order, to) >= 0 && rankIn(order, to) <= rankIn(order, from));
}

const imports = productFiles.flatMap((from) => importsOf(from).map((to) => ({ from, to })));
const folderImports = imports.flatMap(({ from, to }) => {
  const [source, target] = [folderOf(from), folderOf(to)];
  return source && target && source !== target ? { source, target, text: `${from} -> ${to}` } : [];
});

test("every source file is in a folder that has a rank", () => {
  expect(productFiles.filter((file) => !folderOf(file))).toEqual([]);
});

test("a folder imports only from its own rank and the ranks below", () => {
  const wrong = folderImports.filter(({ source, target }) => !mayImport(source, target));
  expect(wrong.map(({ text }) => text)).toEqual([]);
});

test("folders of one rank form no import cycle", () => {
  // `seen` is one set for the whole search, which ends the recursion on cycles that bypass `to`.
  // Forbidden imports are not followed, as the test above reports them.
  const reaches = (from: string, to: string, seen = new Set([from])): boolean =>
    folderImports.some(({ source, target }) => {
      if (source !== from || !mayImport(source, target)) return false;
      return target === to || (!seen.has(target) && reaches(target, to, seen.add(target)));
    });
  const cyclic = folderImports.filter(
    ({ source, target }) =>
      mayImport(source, target) && mayImport(target, source) && reaches(target, source),
  );
  expect(cyclic.map(({ text }) => text)).toEqual([]);
});

test("product code imports no test support", () => {
  // Takes `imports`, since `folderImports` lacks those within one folder and those to folders
  // without a rank, such as "testing".
  const wrong = imports.filter(({ to }) => isTestCode(to));
  expect(wrong.map(({ from, to }) => `${from} -> ${to}`)).toEqual([]);
});
