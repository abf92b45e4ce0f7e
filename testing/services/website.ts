import { escapeHtml } from "#host/base/escape-html.ts";
import type { LocalService } from "./server.ts";

const page = (title: string, body = "", headers: [string, string][] = []) =>
  new Response(
    `<!doctype html><meta charset="utf-8"><title>${escapeHtml(title)}</title>
<style>body { margin: 0; font: 16px sans-serif } .rows > * { display: block; box-sizing: border-box; width: 300px; height: 40px; margin: 0 }</style>${body}`,
    { headers: [["Content-Type", "text/html"], ...headers] },
  );

/** The controls of the start page from the top, each 40 pixels high. */
export const websiteRows = ["name", "password", "plan", "submit", "paint", "popup", "ask"] as const;

// What happens in it shows in its title.
const startPage = `<form class="rows" action="sign-in" method="post">
  <input name="name" aria-label="Name" oninput="document.title = 'Name ' + value">
  <input name="password" type="password">
  <select name="plan" onchange="document.title = 'Plan ' + value">
    <option value="free">Free</option><option value="pro">Professional</option>
  </select>
  <button>Sign in</button>
  <button type="button" onclick="document.body.style.background = document.body.style.background === 'red' ? 'blue' : 'red'">Paint</button>
  <button type="button" onclick="window.open('popup', '', 'popup')">Sign in elsewhere</button>
  <button type="button" onclick="document.title = 'Sure ' + confirm('Are you sure?')">Ask</button>
</form>
<button hidden>Hidden</button><button style="visibility: hidden">Unseen</button>
<details><button aria-label="Folded">Buy</button></details>
<main><div style="height: 3000px"></div><p>The very end</p></main>
<script>
  onscroll = () => (document.title = scrollY > 0 ? "Scrolled" : "Start");
  onmessage = ({ data }) => (document.title = data);
</script>`;

const popupPage = `<div class="rows"><button onclick="opener.postMessage('Allowed'); window.close()">Allow</button></div>`;

/** A site for the embedded browser, with a sign-in and a search. It is also the browser's start page. */
export const website: LocalService = {
  path: "/site",
  env: (url) => ({ MORVINT_BROWSER_HOME_URL: url }),
  async respond(request, path) {
    if (path === "/") return page("Start", startPage);
    if (path === "/popup") return page("Consent", popupPage);
    if (path === "/search") return page(`Found ${new URL(request.url).searchParams.get("q")}`);
    if (path === "/cookies") return page(`Cookies: ${request.headers.get("cookie") ?? "none"}`);
    if (path !== "/sign-in") return new Response(null, { status: 404 });
    const form = new URLSearchParams(await request.text());
    return page(
      `Welcome ${form.get("name")} (${form.get("plan")})`,
      // A test can wait until another page is drawn: the browser drops clicks on one that isn't yet.
      "<style>html { background: lime }</style><a href=cookies>Cookies</a>",
      [
        ["Set-Cookie", `user=${encodeURIComponent(form.get("name") ?? "")}; Max-Age=3600`],
        ["Set-Cookie", "visit=1"],
      ],
    );
  },
};
