/*
 * Pins down how an app's pages are found: from file names where a marker file reveals the
 * framework, and otherwise from the `<Route>` tags in router files. Both ways end in `toRoutes`,
 * which yields the final paths and labels.
 */
import { expect, test } from "vitest";
import {
  discoverFrameworkRoutes,
  findRouterFiles,
  parseRouterFileRoutes,
  toRoutes,
} from "./discover-routes.ts";

const under = (folder: string, names: string) =>
  names.split(" ").map((name) => `${folder}/${name}`);

// Groups in parentheses vanish from the path, and files for dynamic segments, layouts and API
// handlers yield no route. `posts.index.tsx` and `posts/route.tsx` both mean `/posts`, which is
// listed once.
test.each([
  [
    "next.config.js",
    under("pages", "index.tsx about.tsx blog/index.tsx blog/[id].tsx _app.tsx api/hello.ts"),
    "/ /about /blog",
  ],
  [
    "next.config.ts",
    under("src/app", "page.tsx layout.tsx (marketing)/pricing/page.tsx blog/[slug]/page.tsx"),
    "/ /pricing",
  ],
  [
    "astro.config.mjs",
    under("src/pages", "index.astro blog/post-1.md _draft.astro rss.xml.js"),
    "/ /blog/post-1",
  ],
  [
    "src/routes/__root.tsx",
    under(
      "src/routes",
      "index.tsx posts.index.tsx posts/route.tsx about.lazy.tsx (auth)/login.tsx _layout.tsx _layout/dash.tsx posts_.edit.tsx posts/$id.tsx -parts/Header.tsx file[.]json.ts",
    ),
    "/ /posts /about /login /dash /posts/edit /file.json",
  ],
])("finds the routes of an app with %s", (marker, files, expected) => {
  const routes = toRoutes(discoverFrameworkRoutes([marker, ...files]) ?? []);
  expect(routes.map(({ path }) => path).join(" ")).toBe(expected);
});

test("reads the routes of any other app from its router files", () => {
  const files = under("src", "AppRoutes.tsx App.css App.tsx MyApp.tsx router.ts routes/a.jsx");
  expect(discoverFrameworkRoutes(files)).toBeUndefined();
  expect(findRouterFiles(files)).toEqual(
    under("src", "App.tsx AppRoutes.tsx router.ts routes/a.jsx"),
  );
  const source = `<Routes>
    <Route path="/" element={<Home />} />
    <Route element={<About />} path='/about-us' />
    <Route element={<Layout />}><Link path="/no" /></Route>
    <Route path="" element={<Page title="Overview" />} />
    <Route path="/users/:id" /> <Route path="/" /> <Route path="*" />
    <Route path="/shop/*" element={<Shop onPay={() => pay({ tax: { rate: 1 } })} />}>
      <Route index element={<Offers path="/no" />} />
      <Route path="cart" element={<Cart />} />
    </Route> <Route path="help" />`;
  expect(toRoutes(parseRouterFileRoutes(source))).toEqual([
    { path: "/", label: "Home" },
    { path: "/about-us", label: "About us" },
    { path: "/users/:id", label: "Users" },
    { path: "/shop", label: "Shop" },
    { path: "/shop/cart", label: "Cart" },
    { path: "help", label: "Help" },
  ]);
});

test("routes that are never closed keep nobody waiting", () => {
  // The limit is 5 seconds of CPU time, in microseconds, so waiting on a busy machine does not
  // count.
  const start = process.threadCpuUsage();
  expect(parseRouterFileRoutes('<Route path="'.repeat(60_000))).toEqual([]);
  expect(process.threadCpuUsage(start).user).toBeLessThan(5_000_000);
});
