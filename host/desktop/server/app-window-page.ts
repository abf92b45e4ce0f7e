/**
 * Shows a previewed app in a window of its own, at the address after the "#". The page knows nothing of
 * the host, so it needs no permission to load.
 */
export const appWindowPage = `<!doctype html><meta charset="utf-8">
<style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0 }</style>
<iframe allow="clipboard-write; fullscreen; autoplay; picture-in-picture"></iframe>
<script>
  const frame = document.querySelector("iframe");
  const address = URL.parse(location.hash.slice(1));
  if (/^https?:$/.test(address?.protocol)) frame.src = address.href;
  addEventListener("message", ({ source, data }) => {
    if (source !== frame.contentWindow) return;
    if (data?.isClosed) close();
    if (typeof data?.title !== "string" || typeof data.url !== "string") return;
    document.title = data.title;
    history.replaceState(null, "", "#" + data.url);
  });
</script>`;
