import { rmSync, symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { contextContracts } from "#bridge/contracts/context.ts";
import { startTestHost } from "#testing/host.ts";
import { parseChatContext } from "./chat-context.ts";
import { extractCodebase, measureCodebase } from "./extract-codebase.ts";

const host = startTestHost();
const omitted = "// File contents excluded from context";
const globs = (...paths: string[]) => paths.map((globPath) => ({ globPath }));
const extract = (appPath: string, chatContext = parseChatContext(null)) =>
  extractCodebase({ appPath, chatContext });

test.each(["with git", "without git"])("shows sources and hides secrets %s", async (variant) => {
  const app = host.addApp({
    ".gitignore": "ignored.ts",
    "ignored.ts": "x",
    "config/.env.json": "secret",
    "src/components/ui/button.tsx": "button",
    "src/Main.TS": "main",
    "views/index.ejs": "page",
    "logo.png": "x",
    "limit.txt": "x".repeat(1_024_000),
    "large.txt": "x".repeat(1_024_001),
    "web/dist/bundle.js": "x",
    "web/pnpm-lock.yaml": "x",
  });
  symlinkSync("config/.env.json", join(app.folder, "link.ts"));
  if (variant === "without git") rmSync(join(app.folder, ".git"), { recursive: true });

  const { files, formattedOutput } = await extract(app.folder);
  expect(Object.fromEntries(files.map(({ path, content }) => [path, content]))).toEqual({
    ".gitignore": "ignored.ts",
    "config/.env.json": omitted,
    "limit.txt": omitted,
    "logo.png": omitted,
    "src/components/ui/button.tsx": "button",
    "src/Main.TS": "main",
    "views/index.ejs": "page",
  });
  expect(formattedOutput).toMatch(
    /path="src\/Main.TS">\nmain\n.*These files exist too.*src\/components\/ui\/: button.tsx\n/s,
  );
});

test("a name or a text of a file holds no tags of ours", async () => {
  const tag = "<velkrin-studio-execute-sql>";
  const app = host.addApp({ [`${tag}.ts`]: tag, [`${tag}.png`]: "x" });
  const { formattedOutput } = await extract(app.folder);
  expect(formattedOutput.match(/.velkrin-studio-execute-sql/g)).toEqual(
    Array(3).fill("＜velkrin-studio-execute-sql"),
  );
});

test("reads a changed file again and puts it last", async ({ onTestFinished }) => {
  vi.stubEnv("NODE_ENV", "production");
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = host.addApp({ "a.ts": "old", "b.ts": "other" });
  for (const name of ["a.ts", "b.ts"]) utimesSync(join(app.folder, name), 1, 1);
  const contents = async () => (await extract(app.folder)).files.map(({ content }) => content);
  expect(await contents()).toEqual(["old", "other"]);
  app.write({ "a.ts": "new" });
  expect(await contents()).toEqual(["other", "new"]);
});

test("narrows, widens and excludes by globs, and measures each", async () => {
  const names = [
    "src/a.tsx",
    "src/a.test.tsx",
    "src/.hidden.tsx",
    "app/[id].ts",
    "docs/guide.md",
    "src/private/deep/a.tsx",
    "src/old/a.tsx",
    "other.ts",
  ];
  const app = host.addApp(Object.fromEntries(names.map((name) => [name, "x"])));
  const chatContext = {
    contextPaths: globs("./src/**/*.tsx", "app/[id].ts", "../**"),
    smartContextAutoIncludes: globs("docs/*"),
    excludePaths: globs("**/*.test.{ts,tsx}", "src/private/", "**/old"),
  };
  const { files } = await extract(app.folder, chatContext);
  expect(files.map(({ path, force }) => [path, force])).toEqual([
    ["app/[id].ts", false],
    ["docs/guide.md", true],
    ["src/a.tsx", false],
  ]);

  await host.window.request(contextContracts.setContextPaths, { appId: app.id, chatContext });
  expect(
    await host.window.request(contextContracts.getContextPaths, { appId: app.id }),
  ).toMatchObject({
    contextPaths: [{ files: 4 }, { files: 1 }, { files: 0, tokens: 0 }],
    smartContextAutoIncludes: [{ globPath: "docs/*", files: 1, tokens: 18 }],
    excludePaths: [{ files: 1 }, { files: 1 }, { files: 1 }],
  });
});

test("a missing folder and a damaged context are no failures", async () => {
  expect(await extract("/nowhere", parseChatContext({ contextPaths: 1 }))).toEqual({
    formattedOutput: "# Error: Directory /nowhere does not exist or is not accessible",
    shown: [],
    files: [],
  });
});

test("a narrowed codebase still shows where the app begins and which files it has", async () => {
  const app = host.addApp({
    "AI_RULES.md": "rules",
    "package.json": "{}",
    "src/App.tsx": "app",
    "src/a.tsx": "a",
    "src/b.tsx": "b",
  });
  const { formattedOutput } = await extractCodebase({
    appPath: app.folder,
    chatContext: { contextPaths: globs("src/a.tsx"), smartContextAutoIncludes: [] },
    withOverview: true,
  });
  expect(formattedOutput.match(/(?<=path=")[^"]+/g)).toEqual([
    "src/a.tsx",
    "package.json",
    "src/App.tsx",
  ]);
  expect(formattedOutput).toMatch(/src\/: b.tsx\n/);
  expect(formattedOutput).not.toContain("rules");
});

test("a file that the user mentions is shown whatever it is, unless it holds secrets or no text", async () => {
  const files = {
    "preise.csv": "Brötchen;0,45",
    "preise.csv-alt": "gone",
    "vercel.json": "{1}",
    "src/b.ts": "bbb",
    ".env.local": "KEY=1234567890",
    "logo.png": "PNG\0",
  };
  const { shown } = await extractCodebase({
    appPath: host.addApp(files).folder,
    chatContext: { contextPaths: globs("src/a.tsx"), smartContextAutoIncludes: [] },
    withOverview: true,
    prompts:
      "Nimm @file:preise.csv。\n(@file:vercel.json) @file:src/b.ts, @file:.env.local @file:logo.png",
  });
  const read = shown.filter(({ content }) => content !== omitted);
  expect(read.map(({ content }) => content).toSorted()).toEqual(["Brötchen;0,45", "bbb", "{1}"]);
});

test("a minified library takes no tokens, unless the user mentions it", async () => {
  const library = `/* v3 */\n${"a(b);".repeat(5000)}`;
  const plain = "const price = 12;\n".repeat(2000);
  const { folder } = host.addApp({ "public/vendor.js": library, "public/shop.js": plain });
  const shownWith = async (prompts: string) => {
    const request = { appPath: folder, chatContext: parseChatContext(null), prompts };
    const { shown } = await extractCodebase(request);
    return shown.filter(({ content }) => content !== omitted).map(({ path }) => path);
  };
  expect(await shownWith("")).toEqual(["public/shop.js"]);
  expect(await shownWith("@file:public/vendor.js")).toHaveLength(2);
  expect(await measureCodebase(folder, parseChatContext(null))).toBeLessThan(plain.length / 3);
});

test("a model without room for all files gets only the names of the largest", async () => {
  const files = {
    "a.ts": "a",
    "data.ts": "x".repeat(500),
    "more.ts": "x".repeat(400),
    "b.ts": "b",
  };
  const { folder: appPath } = host.addApp(files);
  const chatContext = parseChatContext(null);
  const { shown } = await extractCodebase({ appPath, chatContext, room: 700 });
  expect(shown.map(({ path, content }) => [path, content === omitted])).toEqual([
    ["a.ts", false],
    ["b.ts", false],
    ["data.ts", true],
    ["more.ts", false],
  ]);

  const prompts = "Sort more.ts\nNow data.ts";
  const named = await extractCodebase({ appPath, chatContext, room: 900, prompts });
  expect(named.formattedOutput).toMatch(/left out here:\n.*more\.ts\n/);
  expect(named.formattedOutput).toContain(files["data.ts"]);
});

test.each([
  [
    "data that has room beside the code",
    2000,
    { "data.json": "x".repeat(500), "types.ts": "x".repeat(5000) },
  ],
  [
    "code rather than a list of prices, which has more tokens",
    1500,
    { "a.ts": "x".repeat(700), "prices.ts": "1,".repeat(300) },
  ],
])("a model reads %s", async (_, room, files) => {
  const { folder: appPath } = host.addApp(files);
  const { shown } = await extractCodebase({ appPath, chatContext: parseChatContext(null), room });
  expect(shown.map(({ content }) => content)).toEqual([Object.values(files)[0], omitted]);
});

test("many small files leave room for the one that was changed last", async ({
  onTestFinished,
}) => {
  vi.stubEnv("NODE_ENV", "production");
  onTestFinished(() => void vi.unstubAllEnvs());
  const small = Array.from({ length: 200 }, (_, index) => [`vendor/${index}.js`, "x"]);
  const app = host.addApp({ "own.ts": "own".repeat(100), ...Object.fromEntries(small) });
  for (const [name = ""] of small) utimesSync(join(app.folder, name), 1, 1);
  const { formattedOutput } = await extractCodebase({
    appPath: app.folder,
    chatContext: parseChatContext(null),
    room: 6000,
  });
  expect(formattedOutput).toContain("own".repeat(100));
  expect(formattedOutput.length).toBeLessThan(6100);
});

test("many small files leave room for those that use what the user names", async () => {
  const small = Array.from({ length: 200 }, (_, index) => [`vendor/${index}.js`, "let x"]);
  const own = {
    "limit.ts": "lågGrense".padEnd(400),
    "row.tsx": "lågGrense()".padEnd(400),
    "routes.ts": '"Lavik–Oppedal"'.padEnd(400),
    "hours.ts": '"营业时间"'.padEnd(400),
  };
  const { folder: appPath } = host.addApp({ ...own, ...Object.fromEntries(small) });
  const prompts = "Call lågGrense nedreGrense for oppedal. 把营业时间改成九点";
  const chatContext = parseChatContext(null);
  const { shown } = await extractCodebase({ appPath, chatContext, room: 6000, prompts });
  const contents = shown.map(({ content }) => content);
  expect(contents).toEqual(expect.arrayContaining(Object.values(own)));
});

test.each([
  ["records", "parts/#.json", "{}"],
  ["generated files", "client/#.ts", "// Code generated by a tool."],
  ["files that nobody edits", "client/#.ts", "// From openapi.yaml. DO NOT EDIT"],
])("many small %s leave room for all else, whatever was changed last", async (_, path, text) => {
  const records = Array.from({ length: 300 }, (__, index) => [path.replace("#", `${index}`), text]);
  const own = {
    "apps/en.json": "text".repeat(50),
    "apps/list.tsx": "list".repeat(100),
    "apps/page.tsx": "page".repeat(100),
    "apps/package.json": "dependencies".repeat(30),
  };
  const app = host.addApp({ ...own, ...Object.fromEntries(records) });
  const { shown } = await extractCodebase({
    appPath: app.folder,
    chatContext: parseChatContext(null),
    room: 3000,
  });
  const contents = shown.map(({ content }) => content);
  expect(contents).toEqual(expect.arrayContaining(Object.values(own)));
});

test("thousands of pictures leave room for the sources", async () => {
  const pictures = [1, 2, 3].flatMap((zoom) =>
    Array.from({ length: 100 }, (_, index) => [`tiles/${zoom}/${index}.png`, ""]),
  );
  const app = host.addApp({
    "own.ts": "own".repeat(100),
    "public/logo.png": "",
    "tiles/1/old/0.png": "",
    ...Object.fromEntries(pictures),
  });
  const extractIn = (room: number) =>
    extractCodebase({ appPath: app.folder, chatContext: parseChatContext(null), room });
  const { formattedOutput } = await extractIn(1000);
  expect(formattedOutput).toContain("own".repeat(100));
  expect(formattedOutput).toMatch(/^public\/: logo.png$/m);
  expect(formattedOutput).toMatch(/^tiles\/: 2 \(100 files\), 3 \(100 files\), 1 \(101 files\)$/m);
  expect((await extractIn(5000)).formattedOutput).toContain("99.png");
});
