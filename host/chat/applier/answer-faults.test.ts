/*
 * Feeds changes of an app's files to `describeFaults` and checks whether it returns a text or an
 * empty string. The faults are saved entries that nothing reads any more or that each start
 * deletes, pages that nothing shows, files that the published app lacks, and a start page that
 * does not load the app. The changes are only passed as texts, never written; the small app on
 * disk supplies everything that they leave untouched.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { writeFiles } from "#testing/files.ts";
import { describeFaults } from "./answer-faults.ts";

const folder = mkdtempSync(join(tmpdir(), "morvint-faults-"));
afterAll(() => rmSync(folder, { recursive: true }));
// The rows below lean on these files: `App.tsx` reaches `Chart.tsx` only through `Index.tsx`,
// "guests" is still read by a page that no change touches, and `settings.js` is there to be found
// in `public`.
writeFiles(folder, {
  "vite.config.ts": "",
  "public/settings.js": "",
  "src/main.tsx": "// src/main.tsx",
  "src/App.tsx": 'import Index from "./pages/Index";',
  "src/pages/Index.tsx": 'import Chart from "./Chart";\nlocalStorage.getItem("guests")',
});

/** Of changes to one file, or to several: path, text before and text after. */
const faultsOf = (...files: [path: string, before: string, after: string][]) =>
  describeFaults(
    folder,
    files.map(([path, before, after]) => ({ path, before, after })),
  );

// What counts is whether the old key is still read. To go on writing "orders" while reading "all"
// loses the entries, and so does a mere `id="orders"`, while a key held in a constant is followed.
// "guests" can be given up for plain state because `Index.tsx` reads it. Flags such as "begun" and
// what is in `sessionStorage` are no entries of the user, and a higher version of the same
// database keeps its data.
test.each([
  ['localStorage.getItem("orders")', 'localStorage.getItem("orders_v2")', true],
  [
    'const KEY = "orders";\nlocalStorage.getItem(KEY)',
    'const KEY = "all";\nlocalStorage.getItem(KEY)',
    true,
  ],
  ['useLocalStorage<Order[]>("orders", [])', 'useLocalStorage<Order[]>("all", [])', true],
  ['useLocalStorage("orders", [])', 'useLocalStorage("all", []); <ul id="orders">', true],
  [
    'localStorage.getItem("orders")',
    'localStorage.getItem("all") ?? localStorage.getItem("orders")',
    false,
  ],
  ['localStorage.getItem("orders")', 'const KEY = "orders";\nlocalStorage.getItem(KEY)', false],
  ['localStorage.getItem("orders")', "const orders = useOrders();", false],
  ['useLocalStorage("orders", [])', "useState([])", true],
  ['useLocalStorage("orders", [])', "useState([]); setOrders(await readOrders())", true],
  ['useLocalStorage("orders", [])', "useQuery({ queryFn: readOrders })", true],
  ['useLocalStorage("orders", [])', 'useState([]); send(localStorage.getItem("orders"))', false],
  ['useLocalStorage("moved", false)', "useState([])", false],
  ['useLocalStorage("guests", [])', "useState([])", false],
  ['localStorage.getItem("guests")', 'localStorage.getItem("orders")', true],
  ['localStorage.getItem("orders")', 'localStorage.getItem("guests")', false],
  ['sessionStorage.getItem("step")', 'sessionStorage.getItem("page")', false],
  ['indexedDB.open("photos", 1)', 'indexedDB.open("photos_v2", 1)', true],
  ['indexedDB.open("photos", 1)', 'indexedDB.open("photos", 2)', false],
  ['db.createObjectStore("a")', 'db.deleteObjectStore("a")', true],
  ["", 'db.deleteObjectStore("a"); db.createObjectStore("a")', false],
  ['if (!localStorage.getItem("begun"))', 'if (!localStorage.getItem("begun2"))', false],
  ['localStorage.getItem("begun") === "1"', 'localStorage.getItem("begun2") === "1"', false],
  [
    'localStorage.getItem("orders"); localStorage.setItem("orders", all)',
    'localStorage.getItem("all"); localStorage.setItem("orders", all)',
    true,
  ],
  [
    'localStorage.getItem("orders"); localStorage.setItem("all", all)',
    'localStorage.getItem("all"); localStorage.setItem("all", all)',
    true,
  ],
])("%j becomes %j: the user's entries are lost: %s", async (before, after, isLost) => {
  // An empty string means no fault, so any text counts as a report here, whatever it says.
  expect((await faultsOf(["src/a.ts", before, after])) !== "").toBe(isLost);
});

test("of several lists that become one, each is named that nothing reads any more", async () => {
  const [orders, costs, guests] = ["orders", "costs", "guests"].map(
    (name) => `localStorage.getItem("${name}");`,
  );
  // The changes have to be judged together: "orders" goes from one file, while the new key "all"
  // turns up in the other.
  const fault = await faultsOf(
    ["src/a.ts", `${guests}${orders}`, ""],
    ["src/b.ts", costs!, 'localStorage.getItem("all")'],
  );
  // "guests" stood before "orders" in the old text, so it would come between "no longer" and
  // "orders" if it were named too.
  expect(fault).toContain('no longer "orders", "costs".');
});

const read = 'localStorage.getItem("orders");\n';
const save = 'localStorage.setItem("orders", all);\n';
// Removing a key is a loss where the same code also saves it and the removal runs at every start,
// at the top level or in an effect without dependencies. With reading alone, it clears up after an
// old key. Behind a condition or inside a function that is only defined, it does not run each
// time.
test.each([
  [`${read + save}localStorage.removeItem("orders");`, true],
  ["localStorage.clear();", true],
  [`${read + save}useEffect(() => {\n  localStorage.removeItem("orders");\n}, []);`, true],
  [`${read}localStorage.removeItem("orders");`, false],
  [`${read}useEffect(() => localStorage.removeItem("orders"), []);`, false],
  [`${save}if (!localStorage.getItem("emptied")) localStorage.removeItem("orders");`, false],
  [`${save}const empty = () => {\n  localStorage.removeItem("orders");\n};`, false],
])("%j deletes the user's entries at each start: %s", async (after, isLost) => {
  expect((await faultsOf(["src/a.ts", "", after])) !== "").toBe(isLost);
  // The line break makes it a change, but the deletion was there before, so it is not reported
  // again.
  expect(await faultsOf(["src/a.ts", after, `\n${after}`])).toBe("");
});

// Neither a link nor a tag makes a page reachable, only an import or a glob that covers it.
// `Chart.tsx` passes through the import in `Index.tsx`. Tests and files outside of `pages` are not
// looked at.
test.each([
  ["src/pages/Costs.tsx", "", true],
  ["src/pages/Costs/index.tsx", "", true],
  ["src/pages/Costs.tsx", 'import Costs from "./pages/Costs";', false],
  ["src/pages/Costs/index.tsx", 'import Costs from "./pages/Costs";', false],
  [
    "src/pages/Costs.tsx",
    'import Index from "./pages/Index"; <a href="/costs"><Costs /></a>',
    true,
  ],
  ["src/pages/Chart.tsx", "", false],
  ["src/pages/Costs.tsx", 'import.meta.glob("./pages/*.tsx")', false],
  ["src/pages/Costs.test.tsx", "", false],
  ["src/components/Costs.tsx", "", false],
])("beside routes that become %2$j, nothing shows %1$s: %3$s", async (path, routes, isHidden) => {
  // Without routes, `App.tsx` is no part of the change, and the one on disk counts, which imports
  // only `Index`.
  const app: Parameters<typeof faultsOf> = routes ? [["src/App.tsx", "old", routes]] : [];
  expect((await faultsOf([path, "", "<h1>Costs</h1>"], ...app)) !== "").toBe(isHidden);
  // With a text before, the page is not new, and nothing is said about it.
  expect(await faultsOf([path, "<h1>Old</h1>", "<h1>Costs</h1>"])).toBe("");
});

// Vite serves what is in `public` from the root, so a path that names the folder itself finds
// nothing once the app is built. A source path in a plain string is not rewritten either, while an
// import is. `settings.js?v=2` is found without its query, and code in `server` reads from the
// disk, not from the site.
test.each([
  ["index.html", '<script src="./script.js"></script>', true],
  ["index.html", '<script src="/script.js"></script>', false],
  ["index.html", '<script src="settings.js?v=2"></script>', false],
  ["index.html", '<script type="module" src="src/main.tsx"></script>', false],
  ["index.html", '<script src="https://maps.example/api.js"></script>', false],
  ["templates/index.html", "<script src=\"{{ url_for('static') }}\"></script>", false],
  ["src/a.tsx", `<img src="/public/mom's (1).jpg" />`, true],
  ["src/a.tsx", '<img src="public/photo.jpg" />', true],
  ["src/a.tsx", '{ photo: "/src/assets/photo.jpg" }', true],
  ["src/a.tsx", '<img src="/photo.jpg" />', false],
  ["src/a.tsx", 'import photo from "/src/assets/photo.jpg";', false],
  ["server/a.ts", 'readFile("/public/photo.jpg")', false],
])("in %s, what %s loads is missing in the published app: %s", async (path, code, isMissing) => {
  expect((await faultsOf([path, "", code])) !== "").toBe(isMissing);
  expect(await faultsOf([path, code, `<b></b>${code}`])).toBe("");
});

test.each([
  ["<h1>Shop</h1>", true],
  ['<h1>Shop</h1><script src="https://maps.example/api.js"></script>', true],
  ['<script type="module" src="/src/main.tsx"></script>', false],
])("with %s as index.html, nobody sees a change of the app: %s", async (start, isHidden) => {
  // `index.html` is the same before and after, so the report has to come from the change of the
  // other file.
  const change = (path: string) => faultsOf(["index.html", start, start], [path, "1", "2"]);
  // Only this wording is looked for, so that another fault in the same change could not pass for
  // it.
  expect((await change("src/pages/Index.tsx")).includes("nobody sees")).toBe(isHidden);
  expect(await change("server/index.ts")).toBe("");
});

test("an app that another page loads is no hidden one", async () => {
  const load = '<script type="module" src="/src/main.tsx"></script>';
  const texts = [
    ["index.html", "<h1>Shop</h1>"],
    ["app.html", load],
    ["src/pages/Index.tsx", "1"],
  ];
  // The "0" before makes each file a changed one, `index.html` included, which loads no app
  // itself.
  const files = texts.map(([path, text]) => [path, "0", text] as [string, string, string]);
  expect(await faultsOf(...files)).toBe("");
});

test("where Vite builds nothing, a page may load any script", async () => {
  const texts = [{ path: "index.html", before: "", after: '<script src="a.js"></script>' }];
  // `src` has no `vite.config.ts` of its own, so it counts as a project without Vite. In the
  // folder above, such a script would be a fault.
  expect(await describeFaults(join(folder, "src"), texts)).toBe("");
});
