/*
 * Builds the small HTML page that ends a sign-in in the browser. A table holds what differs
 * between success and error, and the function sets it into one template with the title and the
 * message.
 */
import { escapeHtml } from "#host/base/escape-html.ts";

const returnLink = "velkrinStudio://mcp-oauth-return";

const kinds = {
  success: {
    sign: "✓",
    color: "#2e8555",
    ending: `<a href="${returnLink}">Open Morvint Studio</a>
<script>setTimeout(() => location.assign("${returnLink}"), 500)</script>`,
  },
  error: {
    sign: "!",
    color: "#c93c37",
    ending: "<p>You can close this window and return to Morvint Studio.</p>",
  },
};

/** What the user's browser shows at the end of a sign-in. */
export function renderOAuthResultPage(
  kind: keyof typeof kinds,
  title: string,
  message: string,
): string {
  const { sign, color, ending } = kinds[kind];
  // Title and message come from the caller and are escaped. Sign, color and ending go in as they
  // are, so the table may hold only fixed markup.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${escapeHtml(title)} — Morvint Studio</title>
<style>
  body { font: 15px/1.5 system-ui, sans-serif; text-align: center; margin: 25vh auto; max-width: 28rem }
  :root { color-scheme: light dark }
  div { margin: auto; width: 48px; border-radius: 50%; font: bold 24px/48px system-ui; color: white; background: ${color} }
  h1 { font-size: 22px }
  a { display: inline-block; padding: 8px 16px; border-radius: 6px; color: Canvas; background: CanvasText; text-decoration: none }
</style>
<div>${sign}</div>
<h1>${escapeHtml(title)}</h1>
<p>${escapeHtml(message)}</p>
${ending}
</html>`;
}
