import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, delimiter, join, relative } from "node:path";
import { eq } from "drizzle-orm";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { setUserCountry, userForms } from "#bridge/shared/office/local-forms.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { storeMediaManifestEntries } from "#host/apps/files/media-manifest.ts";
import { updateReferencedApps } from "#host/chat/mentions/apps.ts";
import { apps, db } from "#host/core/database/index.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { readForeignFile } from "#host/office/documents/test-support/office-files.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { closeCodeSymbolIndexes } from "../../code-index/symbol-index.ts";
import { createMissionLedger, readMissionLedger } from "../../missions/ledger.ts";
import { startTestTurn } from "../../test-support/test-turn.ts";

const host = startTestHost();

function open(files: Record<string, string>) {
  const app = host.addApp(files);
  return {
    app,
    ...startTestTurn(host, app),
    read: (path: string) => readFileSync(join(app.folder, path), "utf8"),
  };
}

test("a new CSV file gets a byte-order mark for Excel among documents, and none for code", async () => {
  const { app, call, read } = open({});
  await call("write_file", { file_path: "data.csv", content: "Käse;1\n" });
  expect(read("data.csv")).toBe("Käse;1\n");
  await call("write_file", { file_path: "data.csv", content: "\uFEFFKäse;2\n" });
  expect(read("data.csv")).toBe("\uFEFFKäse;2\n");

  db.update(apps).set({ type: "chat", directory: app.folder }).where(eq(apps.id, app.id)).run();
  const written = await call("write_file", { file_path: "prices.csv", content: "Käse;1\n" });
  expect(written).toContain("byte-order mark");
  expect(read("prices.csv")).toBe("\uFEFFKäse;1\n");
  await call("write_file", { file_path: "list.csv", content: "Brot;1\n" });
  await call("search_replace", { file_path: "list.csv", search: "Brot", replace: "Käse" });
  expect(read("list.csv")).toBe("\uFEFFKäse;1\n");
});

test("a model is told where spreadsheet programs want semicolons in a CSV file", async () => {
  const { app, call } = open({});
  db.update(apps).set({ type: "chat", directory: app.folder }).where(eq(apps.id, app.id)).run();
  const write = (file_path: string, content: string) => call("write_file", { file_path, content });
  const commas = "name,price\nHall,1.5\n";
  expect(await write("american.csv", commas)).not.toContain("semicolons");
  const { locale } = userForms;
  onTestFinished(() => setUserCountry(locale));
  setUserCountry("de-DE");
  expect(await write("german.csv", commas)).toContain("semicolons");
  expect(await write("right.csv", "name;price\nHall;1,5\n")).not.toContain("semicolons");
});

test("a mentioned app can be looked at and copied from, and no other", async () => {
  const files = { "src/App.tsx": "price = 7", "logo.png": "a logo" };
  const shop = host.addApp(files, { name: "My Shop" });
  const payroll = host.addApp({ "src/App.tsx": "salary" }, { name: "Payroll" });
  const { app, call, read, chatId, knownFiles } = open({ "src/App.tsx": "own" });
  updateReferencedApps(chatId, "As in @app:my shop.");

  expect(await call("list_files", { path: "@app:My Shop" })).toBe("src/\n  App.tsx\nlogo.png");
  expect(await call("grep", { query: "price", path: "@app:My Shop/src" })).toMatch(/App.tsx:1/);
  expect(await call("read_file", { file_path: "@app:my shop/src/App.tsx" })).toBe("price = 7");
  expect(knownFiles.seenTextOf("src/App.tsx")).toBeUndefined();
  await call("copy_file", { from: "@app:My Shop/logo.png", to: "public/logo.png" });
  expect(read("public/logo.png")).toBe("a logo");

  const readShown = (file_path: string) => call("read_file", { file_path });
  expect(await readShown("@app:Payroll/src/App.tsx")).toMatch(/no app.*mentioned.*: My Shop$/);
  expect(await readShown(`@app:My Shop/../${basename(payroll.folder)}/src/App.tsx`)).toMatch(
    /^Err/,
  );
  expect(await call("write_file", { file_path: "@app:My Shop/a.ts", content: "" })).toMatch(
    /can only be read$/,
  );
  expect(readdirSync(app.folder)).not.toContain("@app:My Shop");

  // As with a disk that is not connected: the model would look for its own mistake.
  rmSync(shop.folder, { recursive: true });
  expect(await readShown("@app:My Shop/src/App.tsx")).toMatch(/folder is missing/);
});

test("a mentioned app is found by its Bengali name in either form of its letters", async () => {
  host.addApp({ "a.ts": "price = 7" }, { name: "ব্য\u09df" });
  const { call, chatId } = open({});
  updateReferencedApps(chatId, "As in @app:ব্য\u09df.");
  const file_path = `@app:${"ব্য\u09df".normalize()}/a.ts`;
  expect(await call("read_file", { file_path })).toBe("price = 7");
});

test("list_files leads to what missions have made, which git ignores", async () => {
  const made = { ".morvint/missions/fair/artifacts/list.md": "", ".morvint/.gitignore": "*" };
  const { call } = open({ "notes.md": "", ...made });
  expect(await call("list_files")).toMatch(
    /\nnotes\.md\n\[.* in \.morvint\/missions\/<mission>\/artifacts\.\]$/,
  );
});

test("list_files shows four levels, folders first, without what git ignores", async () => {
  const paths = [
    "Banana.ts",
    "apple.ts",
    ".env",
    "build",
    "node_modules/x/i.js",
    "src/dist/o.js",
    "src/b/c/d/e/deep.ts",
    "src/App.tsx",
  ];
  const { app, call } = open({
    ...Object.fromEntries(paths.map((path) => [path, ""])),
    ".gitignore": ".env",
    ".github/workflows/test.yml": "on: push",
    "src/.gitignore": "dist/",
  });
  symlinkSync("src", join(app.folder, "link"));
  expect(await call("list_files")).toBe(
    [
      ".github/",
      "  workflows/",
      "    test.yml",
      "src/",
      "  b/",
      "    c/",
      "      d/ (1 folder)",
      "  .gitignore",
      "  App.tsx",
      ".gitignore",
      "apple.ts",
      "Banana.ts",
      "build",
      "link",
    ].join("\n"),
  );
  expect(await call("list_files", { path: "src/dist" })).toBe("o.js");
  expect(await call("list_files", { path: "nope" })).toBe("No such directory: nope");
  expect(await call("list_files", { path: "apple.ts" })).toBe("(empty directory)");
  expect(await call("grep", { query: "push" })).toBe(".github/workflows/test.yml:1: on: push");
  expect(await call("grep", { query: "push|pull" })).toMatch(/^No matches .* not as a pattern\.$/);
});

test("grep finds each match in the long line of a file that is named", async () => {
  const names = ["Salt", "Ís", "Pipar", "Kaffi"];
  const items = names.map((name) => `<Item><Name>${name}</Name>${" ".repeat(80)}</Item>`);
  const invoice = `<Invoice><Pdf>${"JVBERi0x".repeat(50_000)}</Pdf>${items.join("")}</Invoice>`;
  const { call } = open({ "invoice.xml": invoice });
  expect(await call("read_file", { file_path: "invoice.xml" })).toMatch(/is cut: .* grep finds/);
  const found = await call("grep", { query: "<name>", path: "invoice.xml" });
  expect(found.match(/(?<=<Name>)\p{L}+/gu)).toEqual(names);
  expect((await call("grep", { query: "<name>" })).split("\n")).toHaveLength(1);
});

test("grep finds what stands in documents and old texts, and names what it can't read", async () => {
  const stored = ".morvint/media/1.pptx";
  const { app, call } = open({ "scan.pdf": "%PDF-1.4", "old/a.xls": "", [stored]: "" });
  const put = (path: string, bytes: Uint8Array) => writeFileSync(join(app.folder, path), bytes);
  put("Vertrag.docx", await readForeignFile("contract.docx"));
  put("Kosten.xlsm", await readForeignFile("costs.xlsx"));
  put("kunden.csv", Buffer.from("Kunde;Ort\r\nMüller;Köln\r\n", "latin1"));
  put("banque.csv", Buffer.from("Gaz;-2\u00A0413,50\r\n", "latin1"));
  put("karar.txt", Buffer.from("IŞIK HOLDİNG: İhale"));
  put(stored, await readForeignFile("quarters.pptx"));
  const entry = { originalName: "", storedFileName: "1.pptx", mimeType: "", sizeBytes: 1 };
  await storeMediaManifestEntries(app.folder, [
    { ...entry, requestedLogicalName: "Angebot.pptx", createdAt: "" },
  ]);
  const grep = async (query: string, path?: string) =>
    (await call("grep", { query, path })).replace(
      /\n\[Not searched, .*: old\/a.xls, scan.pdf\]$/,
      "!",
    );
  expect(await grep("beträgt 1.450,00 € im Monat")).toMatch(/^Vertrag\.docx:7: .*\*\*im Monat.*!$/);
  expect(await grep("köln")).toBe("kunden.csv:2: Müller;Köln!");
  expect(await grep("2 413,50")).toBe("banque.csv:1: Gaz;-2\u00A0413,50!");
  expect(await call("read_file", { file_path: "kunden.csv" })).toMatch(
    /Müller;Köln\s+\[The file is stored in windows-1252, not in UTF-8/,
  );
  for (const query of ["ışık holding: ihale", "isik hölding"])
    expect(await grep(query)).toBe("karar.txt:1: IŞIK HOLDİNG: İhale!");
  expect(await grep("ller;k")).toBe("kunden.csv:2: Müller;Köln!");
  expect(await grep("miete", "Kosten.xlsm")).toMatch(/^Kosten\.xlsm:3: A2: Miete .* 17406 €$/);
  for (const amount of ["17,406.00", "17.406,00 €", "17\u00A0406"])
    expect(await grep(amount, "Kosten.xlsm")).toMatch(/ 17406 €$/);
  for (const place of ["attachments:Angebot.pptx", "Angebot.pptx"])
    expect(await grep("200.000 €", place)).toMatch(/^[^\n]*1\.pptx:\d+: [^\n]*$/);
  expect(await grep("Miete", "scan.pdf")).toMatch(/^No matches .*\n\[Not searched.*: scan\.pdf\]$/);
  expect(await call("read_file", { file_path: "scan.pdf" })).toMatch(
    /^Nothing here .* ask the user/,
  );
});

test("files are written, edited, copied, renamed and deleted, and nothing is committed", async () => {
  const { app, call, read, onFilesChanged } = open({ "old/a.txt": "a" });
  expect(
    await call("write_file", { file_path: "./src/é.ts", content: "one\ntwo é\nthree\n" }),
  ).toBe("Wrote src/é.ts (17 bytes).");
  expect(
    await call("search_replace", { file_path: "src/é.ts", search: "one", replace: "$& 1" }),
  ).toBe("Applied edit to src/é.ts.");
  expect(
    await call("read_file", { file_path: "src/é.ts", end_line_one_indexed_inclusive: 2 }),
  ).toBe("$& 1\ntwo é");
  expect(await call("copy_file", { from: "src/é.ts", to: "b.ts" })).toBe(
    "Copied src/é.ts to b.ts.",
  );
  expect(await call("rename_file", { from: "b.ts", to: "lib/c.ts" })).toBe(
    "Renamed b.ts to lib/c.ts.",
  );
  expect(await call("delete_file", { file_path: "old" })).toBe(
    "Deleted old with all of this:\nold/a.txt",
  );

  expect(read("lib/c.ts")).toBe("$& 1\ntwo é\nthree\n");
  expect(readdirSync(app.folder).toSorted()).toEqual([".git", "lib", "src"]);
  expect(onFilesChanged).toHaveBeenCalledTimes(5);
  expect(app.git("rev-list", "--count", "HEAD")).toBe("1");
  expect(app.git("status", "--porcelain")).toBe("D old/a.txt\n?? lib/\n?? src/");
});

test("a model hears that it has left out most of a list", async () => {
  const { call } = open({});
  const write = (rows: number) =>
    call("write_file", { file_path: "customers.csv", content: "Musa;5000\n".repeat(rows) });
  await write(46);
  expect(await write(12)).toMatch(/^Wrote .* It had 46 lines, and now has 12\. /);
  expect(await write(13)).toBe("Wrote customers.csv (130 bytes).");

  const content = `export const orders = [\n  "0001",\n  // ... বাকি ৫৯টি অর্ডার\n];\n`;
  expect(await call("write_file", { file_path: "orders.ts", content })).toMatch(
    /^Wrote .*"\/\/ \.\.\. বাকি ৫৯টি অর্ডার" stands in place of other lines/,
  );
});

test("a file can be shown, and put back, as it was before an answer", async () => {
  const { app, call, read, requestId } = open({ "a.txt": "committed", "b.txt": "b" });
  app.write({ "a.txt": "one\ntwo\n" });
  await call("search_replace", { file_path: "a.txt", search: "two", replace: "three" });
  await call("write_file", { file_path: "new.txt", content: "new" });
  const revision = `before-${requestId}`;
  const show = (file_path: string) => call("git_show_file", { revision, file_path });
  expect([await show("./a.txt"), await show("b.txt"), await show("new.txt")]).toEqual([
    "one\ntwo\n",
    expect.stringContaining("did not change the file"),
    expect.stringContaining("no such file before"),
  ]);
  expect(read("a.txt")).toBe("one\nthree\n");
  const putBack = (file_path: string) => call("git_restore_file", { revision, file_path });
  expect(await putBack("a.txt")).toContain("Restored");
  expect(read("a.txt")).toBe("one\ntwo\n");
  expect(await putBack("b.txt")).toContain('clicks "Restore to this point"');
  app.write({ ".data/orders.json": "[]" });
  expect(await putBack(".data/orders.json")).toContain('clicks "Undo"');

  // The user's own work, which no commit holds.
  app.write({ "b.txt": "mine\ntoo" });
  const restore = () => call("git_restore_file", { revision: "HEAD", file_path: "b.txt" });
  expect(await restore()).toMatch(/not seen, so nothing was written[^]*mine/);
  expect(read("b.txt")).toBe("mine\ntoo");
  expect(await restore()).toBe("Restored b.txt to HEAD. Of the 2 lines that it had, 2 are gone.");
  expect(read("b.txt")).toBe("b");
});

test("an agent takes its own edit of a long file back without reading all of it", async () => {
  const long = "line\n".repeat(500);
  const { app, call, read } = open({ "a.txt": `one\n${long}` });
  const edit = () => call("search_replace", { file_path: "a.txt", search: "one", replace: "two" });
  const restore = () => call("git_restore_file", { revision: "HEAD", file_path: "a.txt" });
  await edit();
  await restore();
  expect(read("a.txt")).toBe(`one\n${long}`);

  app.write({ "a.txt": `one\n${long}mine` });
  await edit();
  expect(await restore()).toContain("nothing was written");
  expect(read("a.txt")).toBe(`two\n${long}mine`);
});

test("a page gets the encoding that it names, and an edit says when a file gets another one", async () => {
  const { app, call } = open({});
  writeFileSync(join(app.folder, "axis.st"), Buffer.from("(* für Säge *)\n", "latin1"));
  const edit = (search: string, replace: string) =>
    call("search_replace", { file_path: "axis.st", search, replace });
  expect(await edit("Säge", "Größe")).toBe("Applied edit to axis.st.");
  expect(await edit("Größe", "Größe ≥ 3 €")).toMatch(
    /UTF-8 from now on: windows-1252.* lacks ≥\. /,
  );

  const page = '<meta charset="iso-8859-1">\n<p>Öl</p>\n';
  await call("write_file", { file_path: "new.html", content: page });
  expect(readFileSync(join(app.folder, "new.html"), "latin1")).toBe(page);
});

test("a model hears in which old encoding a file is, and how it gets UTF-8", async () => {
  const { app, call, read } = open({});
  writeFileSync(join(app.folder, "old.csv"), Buffer.from("Größe;Maß\n", "latin1"));
  const old = /stored in windows-1252, .* delete it/;
  expect(await call("copy_file", { from: "old.csv", to: "new.csv" })).toMatch(old);
  await call("read_file", { file_path: "new.csv" });
  const file = { file_path: "new.csv", content: "Größe;3\n" };
  expect(await call("write_file", file)).toMatch(old);
  await call("delete_file", file);
  expect(await call("write_file", file)).toBe("Wrote new.csv (10 bytes).");
  expect(read("new.csv")).toBe("Größe;3\n");
});

test("no text takes the place of an office file, a picture or a PDF", async () => {
  const workbook = await readForeignFile("costs.xlsx");
  const { app, call } = open({});
  writeFileSync(join(app.folder, "wages.xlsx"), workbook);
  await call("read_file", { file_path: "wages.xlsx" });
  for (const name of "wages.xlsx new.docx logo.png offer.pdf a.doc a.rtf a.fodt".split(" "))
    expect(await call("write_file", { file_path: name, content: "Maria\t80" })).toContain(
      "only hold text",
    );
  await call("write_file", { file_path: "page", content: '<img src="https://a.example/maria">' });
  expect(await call("rename_file", { from: "page", to: "page.doc" })).toContain("only hold text");
  await call("write_file", { file_path: "wages.csv", content: "Maria;80" });
  for (const tool of ["copy_file", "rename_file"])
    expect(await call(tool, { from: "wages.csv", to: "new.pdf" })).toContain("only hold text");
  expect(readFileSync(join(app.folder, "wages.xlsx"))).toEqual(workbook);
  expect(existsSync(join(app.folder, "new.docx"))).toBe(false);
});

test("the new line alone does not take the place of a list, until the user wants that", async () => {
  const debts = "Ada owes 40\nBen owes 25\nCleo owes 90\nDora owes 12\n";
  const { call, read } = open({ "debts.txt": debts });
  await call("read_file", { file_path: "debts.txt" });
  const write = (content: string) => call("write_file", { file_path: "debts.txt", content });
  expect(await write("Eve owes 5\n")).toMatch(/^Nothing was written/);
  expect(read("debts.txt")).toBe(debts);
  for (const text of [`${debts}Eve owes 5\n`, "", "Eve owes 5\n"])
    expect(await write(text)).toMatch(/^Wrote debts.txt/);
});

test("a document keeps its kind when it is moved or copied", async () => {
  const { app, call } = open({ "LICENSE.md": "MIT", "a.txt": "all:", "list.csv": "Maria;80" });
  for (const name of ["may.xlsx", "june.xlsx", "photo.heic", "logo.png"])
    writeFileSync(join(app.folder, name), Buffer.from([0x50, 0x4b, 0, 0xff]));
  const before = readdirSync(app.folder);
  for (const [from, to, problem] of [
    ["may.xlsx", "Invoices 01.2027", "pass Invoices 01.2027/may.xlsx"],
    ["list.csv", "Lists", "pass Lists/list.csv"],
    ["may.xlsx", "may.pdf", "would still hold a .xlsx file"],
    ["photo.heic", "photo.jpg", "would still hold a .heic file"],
  ])
    for (const tool of ["copy_file", "rename_file"])
      expect(await call(tool, { from, to })).toContain(problem);
  expect(readdirSync(app.folder)).toEqual(before);

  for (const [from, to] of [
    ["may.xlsx", "Invoices/may.xlsx"],
    ["june.xlsx", "june.xlsx.bak"],
    ["logo.png", "favicon.ico"],
    ["LICENSE.md", "LICENSE"],
    ["a.txt", "Makefile"],
  ])
    expect(await call("rename_file", { from, to })).toBe(`Renamed ${from} to ${to}.`);
});

test("a page of its own does not take the place of what loads the app's pages", async () => {
  const page = { file_path: "index.html", content: "<h1>Weather</h1>\n" };
  const scaffold = ["index.html", "src/main.tsx", "src/App.tsx", "src/pages/Index.tsx"].map(
    (path) => [path, readFileSync(join(applicationFolder, "scaffold", path), "utf8")] as const,
  );
  const { call, app } = open(Object.fromEntries(scaffold));
  app.write({ "src/pages/Index.tsx": "export default () => <h1>Harvest</h1>;\n" });
  expect(await call("write_file", page)).toContain("does not load src/main.tsx");
  const fresh = open(Object.fromEntries(scaffold));
  expect(await fresh.call("write_file", page)).toMatch(/^Wrote index.html/);
});

test.each(["@/lib/a.ts", "APP/src/lib/a.ts", "src/lib/a.ts "])(
  "a model that names a new file as %j means one in src",
  async (path) => {
    const { app, call } = open({ "src/b.ts": "" });
    const file_path = path.replace("APP", basename(app.folder));
    expect(await call("write_file", { file_path, content: "" })).toBe(
      "Wrote src/lib/a.ts (0 bytes).",
    );
  },
);

test("a model hears of the file that it may have meant by a path that there is not", async () => {
  const { call } = open({ "src/App.tsx": "start();\n" });
  const edit = { file_path: "App.tsx", search: "start", replace: "stop" };
  expect(await call("search_replace", edit)).toContain("App.tsx, but src/App.tsx does");
  expect(await call("write_file", { ...edit, content: "stop();\n" })).toContain(
    "src/App.tsx is still there",
  );
});

test("a model hears that the file it goes on with has been moved or deleted by others", async () => {
  const { app, call } = open({ "page.ts": "start();\n" });
  const stop = { file_path: "page.ts", content: "stop();\n" };
  await call("read_file", stop);
  rmSync(join(app.folder, "page.ts"));
  expect(await call("write_file", stop)).toContain("has been moved or deleted");
  await call("rename_file", { from: "page.ts", to: "view.ts" });
  expect(await call("write_file", stop)).not.toContain("has been moved");
});

test("no model writes a script beside one that differs only in its ending", async () => {
  const { call } = open({ "vite.config.ts": "export default {};\n", "lib/a.mjs": "" });
  const text = { file_path: "vite.config.js", content: "export default { base: 1 };\n" };
  expect(await call("write_file", text)).toContain("vite.config.ts is there");
  await call("rename_file", { from: "vite.config.ts", to: "vite.config.js" });
  expect(await call("write_file", text)).toMatch(/^Wrote/);
  // Packages have one for each way to load them.
  expect(await call("write_file", { file_path: "lib/a.cjs", content: "" })).toMatch(/^Wrote/);
});

test("a model hears at which address a picture is", async () => {
  const { call } = open({ "lake.png": "picture" });
  const result = await call("copy_file", { from: "lake.png", to: "public/img/lake.png" });
  expect(result).toContain("from /img/lake.png.");
});

test("write_file keeps the form and the rights of a file, and its copy gets them", async () => {
  const { app, call, read } = open({ "run.cmd": "one\r\ntwo\r\n" });
  chmodSync(join(app.folder, "run.cmd"), 0o755);
  await call("read_file", { file_path: "run.cmd" });
  await call("write_file", { file_path: "run.cmd", content: "three\nfour" });
  expect(read("run.cmd")).toBe("three\r\nfour\r\n");
  await call("copy_file", { from: "run.cmd", to: "stop.cmd" });
  for (const name of ["run.cmd", "stop.cmd"])
    expect(statSync(join(app.folder, name)).mode & 0o777).toBe(0o755);
});

test("write_file takes a text out of the code block, or the escaping, around it", async () => {
  const { call, read } = open({});
  await call("write_file", { file_path: "a.tsx", content: "```tsx\n<b>1</b>;\n```\n" });
  await call("write_file", { file_path: "b.tsx", content: "&lt;b&gt;1&lt;/b&gt;;\n" });
  await call("write_file", { file_path: "c.md", content: "# Menu\n\n```sh\nls\n```\n" });
  await call("write_file", { file_path: "d.md", content: "```mermaid\na-->b\n```\n" });
  await call("write_file", { file_path: "e.md", content: "```markdown\n# Menu\n```\n" });
  expect(read("a.tsx")).toBe("<b>1</b>;\n");
  expect(read("b.tsx")).toBe("<b>1</b>;\n");
  expect(read("c.md")).toBe("# Menu\n\n```sh\nls\n```\n");
  expect(read("d.md")).toBe("```mermaid\na-->b\n```\n");
  expect(read("e.md")).toBe("# Menu\n");
});

test.each([
  ["a Mac", "Büro/Übersicht.md".normalize("NFD")],
  ["a Bengali keyboard", "শা\u09dcি/বা\u09dcি.md"],
])("a file from %s is found by its name, and keeps it", async (_, path) => {
  const { app, call, read } = open({ [path]: "one\n" });
  const edit = { file_path: path.normalize("NFC"), search: "one", replace: "two" };
  expect(await call("search_replace", edit)).toContain("Applied");
  expect(read(path)).toBe("two\n");
  expect(readdirSync(app.folder).filter((name) => name.startsWith(path[0]!))).toHaveLength(1);
  // A browser would not find it.
  expect(await call("list_files")).toMatch(/\n\[No link in a page finds ".*/);
  const to = path.normalize("NFC");
  expect(await call("rename_file", { from: path, to })).toContain("has this name already");
});

test("a text that leaves code out replaces none", async () => {
  const { call, read } = open({ "a.ts": "one\ntwo\n" });
  const file_path = "a.ts";
  const lazy = "1\n// ... existing code ...";
  expect(await call("write_file", { file_path, content: lazy })).toContain("in place of code");
  expect(await call("search_replace", { file_path, search: "one\ntwo", replace: lazy })).toContain(
    "in place of code",
  );
  expect(read("a.ts")).toBe("one\ntwo\n");
});

test("a file comes into the folder that is named, and a copy replaces no text that was not seen", async () => {
  const long = "mine\n".repeat(100);
  const offers = { "offer.docx": "new", "2026/offer.docx": "mine" };
  const files = { "a.ts": "a", "b.ts": "b", "lib/x.ts": "x", "mine.md": long, ...offers };
  const { app, call, read } = open({ ...files, ".morvint/media/1.md": "new" });
  for (const [from, to] of Object.entries({ "a.ts": "lib", "b.ts": "src/" }))
    await call("rename_file", { from, to });
  expect([read("lib/a.ts"), read("src/b.ts")]).toEqual(["a", "b"]);
  expect(await call("copy_file", { from: "lib/a.ts", to: "mine.md" })).toContain("not seen");
  expect(read("mine.md")).toBe(long);
  const offer = { from: "offer.docx", to: "2026/offer.docx" };
  expect(await call("copy_file", offer)).toContain("the user's own file");
  expect(read("2026/offer.docx")).toBe("mine");
  const entry = { originalName: "", storedFileName: "1.md", mimeType: "", sizeBytes: 3 };
  await storeMediaManifestEntries(app.folder, [
    { ...entry, requestedLogicalName: "list.md", createdAt: "" },
  ]);
  const attached = { from: "attachments:list.md", to: "mine.md" };
  expect(await call("copy_file", attached)).toContain("taken the place of another file");
  expect(read("mine.md")).toBe("new");
  expect(await call("read_file", { file_path: "list.md" })).toBe("new");
  expect(await call("copy_file", { from: "list.md", to: "own.md" })).toMatch(/own\.md\.$/);
  expect(read("own.md")).toBe("new");
});

test("a text that a model has escaped twice gets its lines, and code keeps its strings", async () => {
  const { call, read } = open({});
  const write = (content: string) => call("write_file", { file_path: "a.ts", content });
  await write(String.raw`import a from \"a\";\nexport const b = \"1\\n2\";\n`);
  expect(read("a.ts")).toBe(`import a from "a";\nexport const b = "1\\n2";\n`);
  expect(await call("write_file", { file_path: "A.ts", content: "" })).toMatch(/: a.ts is still/);
  const css = String.raw`export const css = "a {}\nb {}\nc {}\n";`;
  await write(css);
  expect(read("a.ts").trim()).toBe(css);
  const content = String.raw`# Prices\n\nIt\'s 3.50 for a tray.\n`;
  await call("write_file", { file_path: "a.md", content });
  expect(read("a.md")).toBe("# Prices\n\nIt's 3.50 for a tray.\n");
});

test("what a turn writes goes wherever the app is by then", async () => {
  const { app, call } = open({ "a.txt": "a" });
  const names = Array.from({ length: 40 }, (_, n) => `${n}.txt`);
  const write = (file_path: string) => call("write_file", { file_path, content: file_path });
  const renaming = (appPath: string) =>
    host.window.request(appContracts.renameApp, { appId: app.id, appName: appPath, appPath });
  await Promise.all([...names.slice(0, 20).map(write), renaming("moved")]);
  await Promise.all([renaming("moved-again"), ...names.slice(20).map(write)]);
  await call("copy_file", { from: "a.txt", to: "b.txt" });
  expect(await write(join(app.folder, "c.txt"))).toMatch(/is not in this app's folder/);

  const folder = folderOfApp(app.id);
  expect(existsSync(app.folder)).toBe(false);
  expect(readdirSync(folder).toSorted()).toEqual([".git", "a.txt", "b.txt", ...names].toSorted());
});

test("an agent adds to a mission's ledger, and changes neither its milestones nor its gates", async () => {
  const file_path = ".morvint/missions/launch/consensus.md";
  const { app, call, read } = open({ "a.txt": "HITL_ENABLED: false", [file_path]: "" });
  rmSync(join(app.folder, file_path));
  createMissionLedger(app.folder, {
    title: "Launch",
    objective: "Ship",
    milestones: [{ id: "milestone-1", title: "Plan", status: "todo" }],
    teamRoster: [],
  });
  const replace = (search: string, text: string) =>
    call("search_replace", { file_path, search, replace: text });
  const before = read(file_path);
  for (const refused of [
    await call("write_file", { file_path, content: "# Strategy\n" }),
    await call("delete_file", { file_path }),
    await call("delete_file", { file_path: ".morvint" }),
    await call("rename_file", { from: ".morvint/missions/launch", to: "old" }),
    await call("copy_file", { from: "a.txt", to: file_path }),
    await call("git_restore_file", { revision: "HEAD", file_path }),
    await replace("HITL_ENABLED: true", "HITL_ENABLED: false"),
    await replace("- [ ] Plan", "- [x] Plan"),
  ])
    expect(refused).toContain("belong to the application");
  expect(read(file_path)).toBe(before);
  await replace("- Mission created.", "- Ship in May.\n- Mission created.");
  expect(readMissionLedger(app.folder, "launch").decisions).toContain("Ship in May.");
});

test("changes that still wait when the turn is cancelled are not made", async () => {
  const { call, cancel, read, onFilesChanged } = open({ "a.txt": "a" });
  vi.mocked(onFilesChanged).mockImplementation(cancel);
  await Promise.all([
    call("write_file", { file_path: "b.txt", content: "b" }),
    call("delete_file", { file_path: "a.txt" }),
  ]);
  expect([read("a.txt"), read("b.txt")]).toEqual(["a", "b"]);
});

describe("search_replace", () => {
  test("applies all edits of one step to the same file", async () => {
    const { call, read } = open({ "a.txt": "a b c" });
    await Promise.all(
      ["a", "b", "c"].map((search) =>
        call("search_replace", { file_path: "a.txt", search, replace: search.toUpperCase() }),
      ),
    );
    expect(read("a.txt")).toBe("A B C");
  });

  test("takes a search text with a Markdown underline as it is", async () => {
    const { call, read } = open({ "a.md": "Title\n=======\ntext\n" });
    await call("search_replace", {
      file_path: "a.md",
      search: "Title\n=======\n",
      replace: "# Title\n",
    });
    expect(read("a.md")).toBe("# Title\ntext\n");
  });

  test("changes a file with secrets as the model is shown it", async () => {
    const { call, read } = open({
      ".env": "# Shop\nA='one\ntwo'\nB=three # free\nC=four\nD=five\n",
    });
    /** `{B}` is what the model is shown as the value of B. */
    const edit = async (search: string, replace: string) => {
      const shown = await call("read_file", { file_path: ".env" });
      const mark = (text: string) =>
        text.replaceAll(/\{(\w+)\}/g, (_all, key) => new RegExp(`${key}=(\\S+)`).exec(shown)![1]!);
      return call("search_replace", {
        file_path: ".env",
        search: mark(search),
        replace: mark(replace),
      });
    };
    await edit("B={B} # free\nC={C}", "B2={B} # free\nNEW=1\nC={C}");
    await edit("D={D}", "D={D}\nE=6");
    await edit("C={C}", "C=5");
    const text = "# Shop\nA='one\ntwo'\nB2=three # free\nNEW=1\nC=5\nD=five\nE=6\n";
    expect(read(".env")).toBe(text);
    expect(await edit("# Shop", "F=[redacted]")).toContain("Leave each [redacted] where it is");
    expect(await edit("D=[redacted]", "D=6")).toContain("was not found");
    expect(read(".env")).toBe(text);
    await edit("B2={B2} # free\nNEW={NEW}\nC={C}", "export C={C}\nexport B2={B2} # paid");
    expect(read(".env")).toBe(
      "# Shop\nA='one\ntwo'\nexport C=5\nexport B2=three # paid\nD=five\nE=6\n",
    );
  });

  test.each([
    ["# trial\nDB={2}\n# production\n# DB={1}", "# trial\nDB=two\n# production\n# DB=one"],
    ["# DB={1}\nDB={2}", "# DB=one\nDB=two"],
    ["# DB={1}\nDB=three", "# DB=one\nDB=three"],
    ["LIVE_DB={1}\nDB={2}", "LIVE_DB=one\nDB=two"],
    ["DB={2}", "DB=two"],
    ['DB="{1}"', 'DB="one"'],
    ["URL=//{1}:{2}@host", "URL=//one:two@host"],
    ["# trial\nDB=[redacted]", "DB=one\n# DB=two"],
    ["DB=[redacted-0123ab]", "DB=one\n# DB=two"],
    ["# DB={2}\nMAIL=a\nDB={1}", "# DB=two\nMAIL=a\nDB=one"],
  ])("keeps apart the hidden values of one key: %j", async (replace, expected) => {
    const { call, read } = open({ ".env": "DB=one\n# DB=two\nA=3\n" });
    const shown = await call("read_file", { file_path: ".env" });
    const marks = shown.match(/\[redacted-\w+\]/g) ?? [];
    await call("search_replace", {
      file_path: ".env",
      search: `DB=${marks[0]}\n# DB=${marks[1]}`,
      replace: replace.replaceAll(/\{(\d)\}/g, (_all, number) => marks[Number(number) - 1] ?? ""),
    });
    expect(read(".env")).toBe(`${expected}\nA=3\n`);
  });

  test("sorts the lines of a file, and each hidden value goes along with its key", async () => {
    const { call, read } = open({
      ".env": 'STRIPE="one\ntwo"\nPORT=3\n# Mail\nAPI="four\nfive"\n',
    });
    const shown = (await call("read_file", { file_path: ".env" })).replaceAll(
      /^.*?(?=STRIPE)/gs,
      "",
    );
    const [stripe, two, port, mail, api, five] = shown.trim().split("\n");
    await call("search_replace", {
      file_path: ".env",
      search: [stripe, two, port, mail, api, five].join("\n"),
      replace: [api, five, port, mail, stripe, two].join("\n"),
    });
    expect(read(".env")).toBe('API="four\nfive"\nPORT=3\n# Mail\nSTRIPE="one\ntwo"\n');
  });

  test("keeps the hidden numbers of a JSON file", async () => {
    const { call, read } = open({ "sftp.json": '{\n  "port": 2222\n}\n' });
    const shown = await call("read_file", { file_path: "sftp.json" });
    const line = /^.*"port": .*$/m.exec(shown)![0];
    const replace = `${line},\n  "user": "ann"`;
    await call("search_replace", { file_path: "sftp.json", search: line, replace });
    expect(read("sftp.json")).toBe('{\n  "port": 2222,\n  "user": "ann"\n}\n');
  });

  test("finds a text across letters that nobody sees", async () => {
    const { call, read } = open({ "a.txt": "Hi\u{e0041}\nPay\u{e0042} 5\n" });
    await call("search_replace", { file_path: "a.txt", search: "Pay 5", replace: "Pay 6" });
    expect(read("a.txt")).toBe("Hi\u{e0041}\nPay 6\n");
  });

  test("leaves the file alone when the text is ambiguous", async () => {
    const { call, read, onFilesChanged } = open({ "a.txt": "x x" });
    expect(await call("search_replace", { file_path: "a.txt", search: "x", replace: "y" })).toMatch(
      /^search_replace failed: Block 1: Search text matches 2 locations/,
    );
    expect(read("a.txt")).toBe("x x");
    expect(onFilesChanged).not.toHaveBeenCalled();
  });
});

test("a project's .env is made of its example, and never of values that are hidden", async () => {
  const { call, read } = open({ ".env.example": "PORT=3000\n", ".env.local": "KEY=live\n" });
  expect(await call("read_file", { file_path: ".env.example" })).toBe("PORT=3000\n");
  await call("copy_file", { from: ".env.example", to: ".env" });
  expect(read(".env")).toBe("PORT=3000\n");

  const shown = await call("read_file", { file_path: ".env.local" });
  const written = { file_path: ".env.production", content: shown };
  expect(await call("write_file", written)).toContain("was not written");
  expect(() => read(".env.production")).toThrow("ENOENT");
  const revealed = await call("copy_file", { from: ".env.local", to: ".env.example" });
  expect(revealed).toContain("would show the secrets");
});

test("hostile calls return a text, and read or change nothing outside the app", async () => {
  const { app, call } = open({
    ".env.local": "KEY=TOP_SECRET",
    ".docker/config.json": '{"auth":"TOP_SECRET"}',
    "a.txt": "-rf here",
    "big.txt": "line\n".repeat(200_000),
  });
  const outside = join(host.home, "outside");
  writeFiles(outside, {
    ".git/HEAD": "",
    "secret.ts": "export function TOP_SECRET() {}",
    "main.log": "TOP_SECRET",
  });
  app.write({ "out/secret.ts": "committed" });
  app.git("add", "--all");
  app.git("commit", "-m", "A folder that becomes a link");
  app.git("rm", "-r", "out");
  for (const name of ["out", "logs"]) symlinkSync(outside, join(app.folder, name));
  symlinkSync(join(outside, "new.txt"), join(app.folder, "dangling"));
  writeFileSync(join(app.folder, "logo.png"), Buffer.from([0x89, 0x50, 0, 0xff]));
  symlinkSync(".env.local", join(app.folder, "settings.txt"));
  execFileSync("mkfifo", [join(app.folder, "pipe")]);
  app.write({ "lib/inner/.git/HEAD": "" });
  const secret = join(outside, "secret.ts");

  const cases: [tool: string, input: unknown, result: RegExp][] = [
    [
      "read_file",
      { file_path: relative(app.folder, secret) },
      /^Error reading .*: Cannot read files outside the app/,
    ],
    ["read_file", { file_path: secret }, /File does not exist/],
    ["read_file", { file_path: join(app.folder, "a.txt") }, /^-rf here$/],
    ["read_file", { file_path: "/a.txt" }, /^-rf here$/],
    ["read_file", { file_path: "out/secret.ts" }, /outside the app/],
    ["read_file", { file_path: "logo.png" }, /binary file/],
    ["read_file", { file_path: "big.txt" }, /\nline\n\[Lines 1 to \d+\. Read on with .* \d+\.\]$/],
    ["read_file", {}, /^Error reading file: file_path is required\.$/],
    ["read_guide", { path: "out/secret.ts" }, /^Error reading guide: Cannot read files outside/],
    ["read_logs", {}, /^The app is not running.\nNo recent runtime logs found/],
    ["list_files", { path: "out" }, /^Error listing files: Cannot list files outside/],
    ["list_files", { path: outside }, /^No such directory/],
    ["grep", { query: "-rf" }, /^a.txt:1: -rf here$/],
    ["grep", { query: "-rf", path: "." }, /^a.txt:1: -rf here$/],
    ["grep", { query: "-rf", path: "/" }, /^a.txt:1: -rf here$/],
    ["grep", { query: "secret", path: "out" }, /Cannot modify files outside/],
    ["grep", { query: "a\nb" }, /^Error searching: query must be a single line/],
    ["grep", { query: "top_secret" }, /^No matches/],
    ["grep", { query: "top", path: "src/gone" }, /^Error searching: src\/gone does not exist/],
    ["grep", { query: "KEY=T", path: ".env.local" }, /^No matches/],
    ["grep", { query: "key", path: "settings.txt" }, /^.env.local:1: KEY=\[redacted-\w{6}\]$/],
    ["code_search", { query: "top_secret" }, /^No symbols matched/],
    [
      "write_file",
      { file_path: "out/new.txt", content: "x" },
      /Cannot modify files outside the app/,
    ],
    ["write_file", { file_path: "dangling", content: "x" }, /through symlink/],
    ["write_file", { file_path: "../x.txt", content: "x" }, /Unsafe path/],
    ["write_file", { file_path: "", content: "x" }, /app root/],
    ["write_file", { file_path: ".git/hooks/pre-commit", content: "x" }, /git's own files/],
    [
      "write_file",
      { file_path: "b.txt", content: { a: 1 } },
      /^Error writing b.txt: content must be of type string\.$/,
    ],
    ["search_replace", { file_path: "logo.png", search: "P", replace: "Q" }, /binary file/],
    ["search_replace", { file_path: ".env.local", search: "=T", replace: "=T" }, /not found/],
    [
      "search_replace",
      { file_path: "settings.txt", search: "KEY=", replace: "# was: " },
      /has values that are hidden from you/,
    ],
    ["delete_file", { file_path: "." }, /Refusing to delete project root/],
    ["delete_file", { file_path: ".git" }, /git's own files/],
    ["delete_file", { file_path: "lib" }, /a git repository of its own/],
    ["rename_file", { from: "lib", to: "library" }, /a git repository of its own/],
    ["delete_file", { file_path: "out/secret.ts" }, /outside the app/],
    ["rename_file", { from: "a.txt", to: "out/a.txt" }, /outside the app/],
    ["rename_file", { from: "out/secret.ts", to: "b.txt" }, /outside the app/],
    ["write_file", { file_path: "A.txt", content: "another file" }, /^Wrote/],
    ["rename_file", { from: "a.txt", to: "A.txt" }, /exists already/],
    ["copy_file", { from: "out/secret.ts", to: "b.txt" }, /^Error copying/],
    ["copy_file", { from: ".env.local", to: "b.txt" }, /would show the secrets/],
    ["rename_file", { from: ".env.local", to: "b.txt" }, /would show the secrets/],
    ["rename_file", { from: ".docker", to: "b" }, /would show the secrets/],
    ["read_guide", { path: ".env.local" }, /KEY=\[redacted-\w{6}\]/],
    ["copy_file", { from: "pipe", to: "b.txt" }, /not a file: pipe/],
    ["git_restore_file", { revision: "HEAD", file_path: "out/secret.ts" }, /outside the app/],
    ["git_log", { revision: "--output=/tmp/x" }, /Invalid Git revision/],
    ["add_dependency", { packages: ["--global"] }, /^Error adding dependency/],
    ["delete_file", { file_path: "out" }, /^Deleted out\.$/],
  ];
  for (const [tool, input, expected] of cases) {
    const result = await call(tool, input);
    expect(result, `${tool} ${JSON.stringify(input)}`).toMatch(expected);
    expect(result).not.toContain("TOP_SECRET");
  }
  expect(readdirSync(outside)).toEqual([".git", "main.log", "secret.ts"]);
  expect(readFileSync(secret, "utf8")).toContain("TOP_SECRET");
  expect(existsSync(join(app.folder, "b.txt"))).toBe(false);
});

test("in the home folder and among notes, no tool changes what programs obey", async () => {
  const { id } = host.addApp();
  const work = async (directory: string) => {
    db.update(apps).set({ type: "chat", directory }).where(eq(apps.id, id)).run();
    return startTestTurn(host, { id });
  };
  writeFileSync(join(host.home, ".bashrc"), "");
  const inHome = await work(host.home);
  const file = { file_path: ".bashrc", content: "x" };
  expect(await inHome.call("write_file", file)).toMatch(/Programs obey/);
  expect(await inHome.call("delete_file", file)).toMatch(/Programs obey/);
  expect(await inHome.call("rename_file", { from: ".bashrc", to: "a" })).toMatch(/Programs obey/);
  vi.stubEnv("PATH", [process.env.PATH, join(host.home, "my", "bin")].join(delimiter));
  onTestFinished(() => void vi.unstubAllEnvs());
  writeFiles(host.home, { "tools/git": "" });
  for (const [from, to] of [
    ["tools/git", "my/bin/git"],
    ["tools", "my/bin"],
    ["tools", "bin"],
  ])
    expect(await inHome.call("rename_file", { from, to })).toMatch(/Programs obey/);
  const inFolder = { file_path: "letters/.notes", content: "x" };
  expect(await inHome.call("write_file", inFolder)).toMatch(/^Wrote/);
  mkdirSync(join(host.home, "Documents"));
  const inDocuments = await work(join(host.home, "Documents"));
  for (const [path, expected] of [
    ["WindowsPowerShell/profile.ps1", /Programs obey/],
    ["letters/powershell/notes.md", /^Wrote/],
    ["notes/.obsidian/plugins/a/main.js", /Programs obey/],
    ["notes/.obsidian/app.json", /^Wrote/],
  ] as const)
    expect(await inDocuments.call("write_file", { file_path: path, content: "x" })).toMatch(
      expected,
    );
  mkdirSync(join(host.home, ".config", "editor"), { recursive: true });
  const chosen = await work(join(host.home, ".config", "editor"));
  expect(await chosen.call("write_file", file)).toMatch(/^Wrote/);
});

test("code_search covers the whole app, also after an earlier write, and follows each change", async () => {
  const { call } = open({
    "src/users/card.tsx": "export function UserCard({ id }) {\n  return load(id);\n}\n",
    "dist/user.js": "function user() {}",
  });
  const find = async () => (await call("code_search", { query: "user" })).split("\n");

  await call("write_file", { file_path: "a.ts", content: "\nconst user = () => 1;\n" });
  expect(await find()).toEqual([
    "a.ts:2-2 const user = () => 1;",
    "src/users/card.tsx:1-3 export function UserCard({ id }) {",
  ]);
  await call("search_replace", {
    file_path: "a.ts",
    search: "const",
    replace: "// moved down\nconst",
  });
  await call("rename_file", { from: "src/users", to: "src/people" });
  expect(await find()).toEqual([
    "a.ts:3-3 const user = () => 1;",
    "src/people/card.tsx:1-3 export function UserCard({ id }) {",
  ]);
  await call("delete_file", { file_path: "src" });
  expect(await find()).toEqual(["a.ts:3-3 const user = () => 1;"]);
  await call("git_restore_file", { revision: "HEAD", file_path: "src/users/card.tsx" });
  expect(await call("code_search", { query: "load(id)" })).toBe(
    'No symbols matched "load(id)". The text stands here:\nsrc/users/card.tsx:2:   return load(id);',
  );
});

test("code_search follows changes that no tool made", async () => {
  const { app, call } = open({ "a.ts": "function first() {}", "b.ts": "function second() {}" });
  const symbols = async () =>
    (await call("code_search", { query: "function" })).match(/(?<=function )\w+/g)?.toSorted();
  expect(await symbols()).toEqual(["first", "second"]);
  app.git("rm", "a.ts");
  app.write({ "b.ts": "function edited() {}", "lib/c.ts": "function added() {}" });
  expect(await symbols()).toEqual(["added", "edited"]);
});

test("code_search builds a damaged index again", async () => {
  const { call } = open({ "a.ts": "function first() {}" });
  const found = "a.ts:1-1 function first() {}";
  expect(await call("code_search", { query: "first" })).toBe(found);
  closeCodeSymbolIndexes();
  const folder = join(getUserDataPath(), "code-index-cache");
  for (const name of readdirSync(folder)) writeFileSync(join(folder, name), "x".repeat(9999));
  expect(await call("code_search", { query: "first" })).toBe(found);
});

test("what is too long is shortened by meaning, and says how to get the rest", async () => {
  const line = "const total = prices.reduce((sum, price) => sum + price, 0);\n";
  const { app, call } = open({
    "package-lock.json": '"total": 1,\n'.repeat(300),
    "src/long.ts": line.repeat(1000),
    ...Object.fromEntries(Array.from({ length: 12 }, (_, n) => [`src/part-${n}.ts`, line])),
  });
  const hits = await call("grep", { query: "total" });
  expect(hits.length).toBeLessThanOrEqual(8000);
  expect(hits).toMatch(/^1012 matches in 13 files:\nsrc\/long.ts: 1000\nsrc\/part-0.ts: 1\n/);
  expect(hits).toMatch(/\n\nsrc\/long.ts:1: const total[^]*\[Also in package-lock.json\. [^\n]*$/);
  expect(await call("grep", { query: "total", path: "package-lock.json" })).toContain(':1: "total');
  expect((await call("grep", { query: "total", path: "src/part-3.ts" })).split("\n")).toHaveLength(
    1,
  );

  const read = (start: number) =>
    call("read_file", { file_path: "src/long.ts", start_line_one_indexed: start });
  const next = Number(/Lines 1 to \d+ of 1001\. Read on with \w+ (\d+)/.exec(await read(1))?.[1]);
  expect(next).toBeGreaterThan(300);
  expect(await read(next)).toMatch(/^const total/);

  app.write({ "src/long.ts": line.repeat(2000), "src/part-1.ts": "", "new.ts": "const a = 1;\n" });
  const diff = await call("git_diff");
  expect(diff).toMatch(
    /^3 changed files:\nA new.ts \+1 -0\nM src\/long.ts \+1000 -0\nM src\/part-1/,
  );
  expect(diff).toMatch(/\+const a = 1;[^]*call git_diff with file_path[^]*\nsrc\/long.ts$/);
});

test("read_guide finds the project's guides, and serves a built-in one whole", async () => {
  const { call } = open({ "README.md": "Hello", "AI_RULES.md": "Rules" });
  expect(await call("read_guide")).toBe("# AI_RULES.md\nRules\n\n---\n\n# README.md\nHello");
  expect(await call("read_guide", { path: "docs/x.md" })).toBe('Guide file "docs/x.md" not found.');
  for (const guide of ["add-authentication", "writing-tests", "running-tests"]) {
    const text = await call("read_guide", { guide });
    expect(text.length).toBeGreaterThan(1000);
    expect(text).not.toContain("chars omitted");
  }
});
