/*
 * Checks the ranking of pages against real local servers: one with an app's own scripts has to
 * beat the documentation page of an API.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { rankOf } from "./follow-listeners.ts";

async function serve(page: string): Promise<string> {
  // The root only redirects, so the rank has to come from the page behind it; without following,
  // both sides would rank alike.
  const server = createServer(({ url }, response) => {
    if (url === "/") response.writeHead(302, { location: "/start" }).end();
    else response.setHeader("content-type", "text/html").end(page);
  });
  // Port 0 lets the system choose a free one, known only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

test.each([
  '<script type="module" src="/src/main.ts"></script>',
  '<script src="main.js" type="module"></script>',
  '<script defer="defer" src="bundle.js"></script>',
])("a page with %s counts for more than that of an API, also behind a redirect", async (script) => {
  const app = await rankOf(await serve(`<!doctype html><body>${script}</body>`));
  // Neither counts as an app's bundle: the first lacks defer and module, the second loads from
  // another server.
  for (const ofApi of [
    '<script src="./swagger-ui-bundle.js" charset="UTF-8"></script>',
    '<script defer src="https://docs.test/api.js"></script>',
  ])
    expect(app).toBeGreaterThan(await rankOf(await serve(`<!doctype html><body>${ofApi}</body>`)));
});
