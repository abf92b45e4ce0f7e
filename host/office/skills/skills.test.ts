/*
 * Drives skills through the same window requests that the app uses, and then looks at the real
 * files in the test host's user data folder. Most steps start with a listing, because the store
 * reads the folder anew for each request and writes absent built-in skills while it does so. The
 * folder is emptied before each test, but the host, the database and the module state are shared
 * by all of them. That is why the order matters for the migration test.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { skillContracts } from "#bridge/contracts/skill.ts";
import { db, skills } from "#host/core/database/index.ts";
import { startTestHost } from "#testing/host.ts";
import { builtInSkills } from "./built-in-skills.ts";
import { parseSkillFile } from "./skill-file.ts";
import { findCalledSkills } from "./store.ts";

const host = startTestHost();
const folder = join(host.userData, "skills");
const read = (fileName: string) => readFileSync(join(folder, fileName), "utf8");
const write = (fileName: string, text: string) => writeFileSync(join(folder, fileName), text);
const has = (fileName: string) => existsSync(join(folder, fileName));

const names = async () =>
  (await host.window.request(skillContracts.listSkills, undefined)).skills.map(({ name }) => name);
/**
 * The blanks around the instructions are deliberate: what is read back must be trimmed to "Do.".
 */
const create = (name: string, description = "When") =>
  host.window.request(skillContracts.createSkill, { name, description, instructions: " Do. " });
const rename = (name: string, newName: string) =>
  host.window.request(skillContracts.updateSkill, { name, newName });
const remove = (name: string) => host.window.request(skillContracts.deleteSkill, name);

beforeEach(() => {
  rmSync(folder, { recursive: true, force: true });
  // Some tests put files here before any request is made, so they can't wait for the first listing
  // to create the folder.
  mkdirSync(folder);
});

// This test has to be the first: only a process's first listing migrates.
test("rows of the old table become files, unless the file exists", async () => {
  // The first two names share the slug "old-way", so the second row has to move on to
  // "old-way-2.md". Both keep their names in the listing, as the sign at the end makes them
  // different.
  const old = ["Old Way", "old way!", "写作", "翻译", "kept"];
  const rows = old.map((name) => ({ name, description: "", instructions: "Row" }));
  db.insert(skills).values(rows).run();
  // Without a name in its front matter, the file is called "kept" after its file name. The
  // migration takes that for the row's own skill and writes no "kept-2.md".
  write("kept.md", "---\n---\nFile");
  expect(await names()).toEqual(expect.arrayContaining(old));
  expect(read("kept.md")).toContain("File");
  expect(has("kept-2.md")).toBe(false);
  expect(() => db.select().from(skills).all()).toThrow(/no such table/);
});

test("a skill is created, renamed and deleted as a file", async () => {
  await create(" Write Release Notes! ", "Before\n  a release");
  expect(read("write-release-notes.md")).toBe(
    "---\nname: Write Release Notes!\ndescription: Before a release\n---\n\nDo.\n",
  );
  // The line break becomes a blank, so "name: x" stays part of the name and can't turn into a
  // second line of the front matter.
  expect(await rename("write release notes!", "Beta\nname: x")).toMatchObject({
    name: "Beta name: x",
    description: "Before a release",
    instructions: "Do.",
  });
  expect([has("write-release-notes.md"), has("beta-name-x.md")]).toEqual([false, true]);
  await remove("beta name: x");
  // Deleting a skill that is gone is no error, unlike renaming it.
  await remove("beta name: x");
  await expect(rename("beta name: x", "gamma")).rejects.toThrow("Skill not found");
});

// One case for each check, in the order in which they run: an empty slug, the same name in other
// case, another name with the same slug, and a file that is no valid skill. The last isn't in the
// listing, so only the look at the disk finds it.
test.each([
  ["---", "Skill name must contain at least one letter or number."],
  [" MY SKILL", 'A skill named "MY SKILL" already exists — use update instead.'],
  ["my-skill", 'A skill named "My Skill" already exists — use update instead.'],
  ["readme", 'The skills folder already has a file named "readme.md".'],
])("the name %j is refused for a new and for a renamed skill", async (name, message) => {
  write("readme.md", "Mine");
  await create("My Skill");
  await create("other");
  await expect(create(name)).rejects.toThrow(message);
  await expect(rename("other", name)).rejects.toThrow(message);
  expect(await names()).toEqual(expect.arrayContaining(["My Skill", "other"]));
  expect(read("readme.md")).toBe("Mine");
});

test("a hand-made file is changed and deleted under its own name; stray files are left out", async () => {
  write("Draft.MD", "---\nname: deploy\n---\nShip");
  write("plain.md", "No front matter");
  write("open.md", "---\nname: open");
  // Reading a directory as a file throws, which must cost only this one entry and not the listing.
  mkdirSync(join(folder, "folder.md"));
  const builtIn = builtInSkills().map(({ name }) => name);
  expect((await names()).toSorted()).toEqual(["deploy", ...builtIn].toSorted());
  await host.window.request(skillContracts.updateSkill, { name: "deploy", instructions: "Sail" });
  // A change without a new name is written to the path that the skill came from, not to
  // "deploy.md".
  expect(read("Draft.MD")).toContain("Sail");
  await remove("deploy");
  expect(await names()).not.toContain("deploy");
});

test("of two files with one name, only the chosen one is changed and deleted", async () => {
  await create("Invoices");
  const mine = read("invoices.md");
  // The names differ only in case, so they clash. "Invoices" keeps its name because its path is
  // the one that its name leads to; the other gets its file name added.
  write("forum.md", "---\nname: invoices\n---\nTheirs");
  expect(await names()).toEqual(expect.arrayContaining(["Invoices", "invoices (forum)"]));
  await rename("invoices (forum)", "Bills");
  await remove("Bills");
  write("forum.md", "---\nname: invoices\n---\nTheirs");
  await remove("invoices (forum)");
  expect([has("bills.md"), has("forum.md"), read("invoices.md")]).toEqual([false, false, mine]);
});

test("a file that an older program has saved keeps its letters when it is changed", async () => {
  const text = "---\nname: Grüße\n---\nSchöne Grüße";
  // In Latin-1, "ü" and "ß" are single bytes that are not valid UTF-8 here, so reading the file as
  // UTF-8 would lose them.
  writeFileSync(join(folder, "a.md"), Buffer.from(text, "latin1"));
  writeFileSync(join(folder, "b.md"), `\uFEFF${text.replace("name: ", "name: Viele ")}`, "utf16le");
  for (const name of ["Grüße", "Viele Grüße"])
    expect(
      await host.window.request(skillContracts.updateSkill, { name, description: "New" }),
    ).toMatchObject({ name, instructions: "Schöne Grüße" });
});

test("names in other scripts are names, each with a file of its own", async () => {
  // Several pairs would collide if a slug kept only plain Latin letters and digits: both names
  // with 2026 would become "2026", and the second one would be refused.
  for (const name of [
    "翻译",
    "写作",
    "Отчёт 2026",
    "Договор 2026",
    "अनुवाद ❤️",
    "Fișă",
    "Fiță",
    "İade",
  ])
    expect(await create(name)).toMatchObject({ name });
  const files = ["翻译.md", "договор-2026.md", "अनुवाद.md", "fișă.md", "fiță.md", "iade.md"];
  // Comparing the absent files with an empty list makes a failure show which ones they are.
  expect(files.filter((file) => !has(file))).toEqual([]);
});

test("a prompt calls a skill by its name, and by the file that an older version gave it", async () => {
  write("r-sum.md", "---\nname: Résumé\n---\nShorten");
  await create("Résumé 2");
  // Two slugs lead to the same skill, which must come once; "other" finds nothing and is dropped.
  expect(findCalledSkills(["résumé", "r-sum", "other"])).toMatchObject([{ name: "Résumé" }]);
});

test("a renamed skill still comes when a saved prompt calls its former names, unless another has them", async () => {
  await create("Visits");
  await rename("visits", "Weekly Report");
  await rename("weekly report", "Summary");
  const called = () => findCalledSkills(["visits", "weekly-report"]).map(({ name }) => name);
  expect(called()).toEqual(["Summary"]);
  // The name is free again, since the rename removed "visits.md" and former names don't block new
  // ones. Current names are searched before former ones, so "visits" now finds the new skill.
  await create("visits");
  expect(called()).toEqual(["visits", "Summary"]);
});

test("an edited built-in skill stays and lists first; a deleted one comes back", async () => {
  await names();
  const original = read("pptx.md");
  write("pptx.md", "---\nname: pptx\n---\nMine");
  // A time one minute ahead puts the file first, even if the others were written within the same
  // tick of the clock.
  utimesSync(join(folder, "pptx.md"), new Date(), new Date(Date.now() + 60_000));
  expect((await names())[0]).toBe("pptx");
  expect(read("pptx.md")).toContain("Mine");
  await remove("pptx");
  await names();
  expect(read("pptx.md")).toBe(original);
});

// The cases show that a missing name comes from the file name, the last of two equal keys wins,
// quotes stay, only the first colon splits a line, and a later "---" belongs to the body. In the
// folded value, "is: there" must not become a key.
test.each([
  ["---\n---\nText", { name: "my-notes", description: "", instructions: "Text" }],
  [
    '---\r\nname: a\r\nname: "b"\r\nloose\r\ndescription: x: y\r\n---\r\n\r\n1\r\n---\r\n2\r\n',
    { name: '"b"', description: "x: y", instructions: "1\n---\n2" },
  ],
  [
    "---\ndescription: >-\n  When a PDF\n  is: there\nname: pdf\n---\nRead",
    { name: "pdf", description: "When a PDF is: there", instructions: "Read" },
  ],
])("parses %j", (text, skill) => {
  // The parser also returns `formerSlugs` as undefined here, which `toEqual` ignores.
  expect(parseSkillFile(text, "My Notes.md")).toEqual(skill);
});
