/*
 * Runs the component tagger inside a real Vite development server and checks the code that is
 * served. Each test gets a temporary project, opened through a symbolic link. `serve` writes a
 * source file and asks the server for the transformed module, from which `tagsOf` reads the tags
 * as compiled props. Imports of React lead to an empty file, so the project needs no installed
 * packages.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createServer, type ViteDevServer } from "vite";
import { afterEach, beforeEach, expect, test } from "vitest";
import componentTagger from "./index.js";

let root: string;
let server: ViteDevServer;
beforeEach(async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "tagger-")));
  root = join(folder, "app");
  mkdirSync(join(root, "src"), { recursive: true });
  writeFileSync(join(root, "src/library.js"), "");
  // A project that is opened by way of a link has the same places.
  symlinkSync(root, join(folder, "link"));
  server = await createServer({
    root: join(folder, "link"),
    configFile: false,
    logLevel: "silent",
    plugins: [componentTagger()],
    server: { middlewareMode: true, ws: false },
    optimizeDeps: { noDiscovery: true },
    resolve: { alias: [{ find: /^@?react.*/, replacement: join(root, "src/library.js") }] },
  });
});
afterEach(async () => {
  await server.close();
  // `root` is the `app` folder, so its parent is removed, and the link with it.
  rmSync(join(root, ".."), { recursive: true });
});

async function serve(file: string, code: string): Promise<string> {
  writeFileSync(join(root, file), code);
  return (await server.transformRequest(`/${file}`))?.code ?? "";
}

/** Each tag as "name place", in the order of the source. */
function tagsOf(code: string): string[] {
  const tags = code.matchAll(
    /"data-velkrin-studio-id": "(.*?)",\s*"data-velkrin-studio-name": "(.*?)"/g,
  );
  return Array.from(tags, ([, place, name]) => `${name} ${place}`);
}

test("every element carries its name and its place in the source", async () => {
  const code = await serve(
    "src/App.tsx",
    `type Item = { id: number };
export const App = ({ items }: { items: Item[] }) => (
  <>
    <Menu.Item<Item> items={items} {...rest}>
      {items.map((item) => <li key={item.id}>{item.id as number}</li>)}
    </Menu.Item>
  </>
);`,
  );
  expect(tagsOf(code).toSorted()).toEqual(["Menu.Item src/App.tsx:4:4", "li src/App.tsx:5:27"]);
  // What a component is given wins over what it says of itself.
  expect(code.indexOf("data-velkrin-studio-id")).toBeLessThan(code.indexOf("...rest"));
});

test.each([
  ["a fragment", `import React from "react"; export default <React.Fragment key="a" />;`],
  ["an element with a tag", `export default <p data-velkrin-studio-id="mine" />;`],
  ["a 3D scene", `import { useFrame } from "@react-three/fiber"; export default <mesh />;`],
])("%s gets no tag", async (_, code) => {
  // `tagsOf` looks for both attributes side by side, so the id that the paragraph brings along
  // doesn't count as a tag.
  expect(tagsOf(await serve("src/App.jsx", code))).toEqual([]);
});

test("source that doesn't parse is left to the tools that explain it", async () => {
  // The tagger returns null for such a file, so the error comes from the transform that follows
  // it.
  await expect(serve("src/App.tsx", "export default <p>;")).rejects.toThrow("Transform failed");
});
