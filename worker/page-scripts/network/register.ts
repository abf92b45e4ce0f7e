// Registers the service worker that observes the app's requests, and relays its reports.
if ("serviceWorker" in navigator) {
  const workers = navigator.serviceWorker;
  workers.register("/velkrinStudio-sw.js", { scope: "/" }).then(
    (registration) => {
      console.log("[VelkrinStudio] Service Worker registered:", registration.scope);
      registration.addEventListener("updatefound", () =>
        console.log("[VelkrinStudio] Service Worker update found"),
      );
    },
    (error: unknown) => console.error("[VelkrinStudio] Service Worker registration failed:", error),
  );
  workers.addEventListener("message", ({ data }) => {
    try {
      window.parent.postMessage(data, "*");
    } catch (error) {
      console.error("[VelkrinStudio] Failed to forward message to parent:", error);
    }
  });
  if (workers.controller) console.log("[VelkrinStudio] Service Worker controller already active");
} else {
  console.warn("[VelkrinStudio] Service Workers are not supported in this browser");
}
