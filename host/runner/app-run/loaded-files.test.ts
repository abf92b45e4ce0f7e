/*
 * Checks which project files a command line is taken to have read. A small project is written to a
 * temporary folder, with imports that lead from one file to the next, and each row pairs a command
 * with the paths expected of it, relative to that folder.
 */
import { mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { afterAll, expect, test } from "vitest";
import { writeFiles } from "#testing/files.ts";
import { listLoadedFiles } from "./loaded-files.ts";

/**
 * The real path is needed because the temporary folder may itself be reached through a link, and
 * the results are compared with paths below it.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), "morvint-loaded-")));
afterAll(() => rmSync(folder, { recursive: true }));

writeFiles(folder, {
  ".env": "",
  "postcss.config.js": "",
  "vite.config.ts": "",
  "server/index.ts": `import { routes } from "./routes.js"; import express from "express";`,
  "server/routes.ts": `import type { Book } from "@shared/schema"; require("../data")`,
  "shared/schema.ts": "",
  "data.json": "",
  "client/page.ts": "",
  "main.py": "from .shop import books\nimport flask\nimport tax.rates",
  "shop/__init__.py": "",
  "tax/rates.py": "",
  "app.py": "",
  "node_modules/tsx/loader.mjs": "",
  ".yarn/releases/yarn.cjs": "",
});

symlinkSync(folder, join(folder, "link"));

/**
 * The order counts: the script comes first, then its imports as they are met, and the environment
 * file last.
 */
const ofServer = ["server/index.ts", "server/routes.ts", "shared/schema.ts", "data.json", ".env"];
const ofPython = ["main.py", "shop/__init__.py", "tax/rates.py", ".env"];

test.each([
  ["node --import tsx server/index.ts", ofServer],
  ["node --require $/node_modules/tsx/loader.mjs server/index.ts", ofServer],
  ["node $/node_modules/.bin/ts-node server/index", ofServer],
  ["node link/data.json server/index.ts", ["link/data.json", ...ofServer]],
  ["node $/node_modules/.bin/tsx watch server/index.ts", ["postcss.config.js"]],
  ["node $/node_modules/vite/bin/vite.js --port 3000", ["postcss.config.js"]],
  ["node $/node_modules/react-scripts/scripts/start.js", ["postcss.config.js", ".env"]],
  ["node $/.yarn/releases/yarn.cjs run dev", ["postcss.config.js"]],
  ["/usr/bin/python3.13 main.py", ofPython],
  ["python3 /usr/lib/python3/site-packages/uvicorn main:app", ofPython],
  ["python3 -m gunicorn tax.rates:create()", ["tax/rates.py", ".env"]],
  ["python3 /usr/bin/flask run --port 5000", ["app.py", ".env"]],
  ["esbuild --service", []],
])("%s has read these files of the project", (command, files) => {
  // The folder takes the place of `$` before the split, so its path must not contain a space.
  const args = command.replaceAll("$", folder).split(" ");
  const found = listLoadedFiles({ args, folder }, folder);
  expect(found.map((file) => relative(folder, file))).toEqual(files);
});
