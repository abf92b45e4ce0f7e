/** What the usage analytics service can do for a page. */
export interface Analytics {
  /** Fails when the service can't be reached. Calls made meanwhile wait for it. */
  load(): Promise<void>;
  consent(isGranted: boolean): void;
  identify(userId: string): void;
  event(name: string): void;
  tag(key: string, value: string): void;
}

/**
 * Runs the service's script in a hidden frame. The script comes from the network, so it gets an
 * origin of its own: no bridge to the host, no view of this page, and nothing but these calls.
 */
export function createAnalyticsFrame(scriptUrl: string): Analytics {
  let service: Promise<Window> | undefined;
  const call = (...command: unknown[]) => {
    service?.then(
      (frame) => frame.postMessage(command, "*"),
      () => {},
    );
  };
  return {
    load() {
      service = openFrame(scriptUrl);
      return service.then(() => {});
    },
    consent: (isGranted) => call("consent", isGranted),
    identify: (userId) => call("identify", userId),
    event: (name) => call("event", name),
    tag: (key, value) => call("set", key, value),
  };
}

function openFrame(scriptUrl: string): Promise<Window> {
  const frame = document.createElement("iframe");
  frame.hidden = true;
  frame.sandbox.add("allow-scripts");
  frame.referrerPolicy = "no-referrer";
  // Other than a document of ours, one in a data address knows nothing of this page's address.
  frame.src = `data:text/html,${encodeURIComponent(frameDocument(scriptUrl))}`;
  return new Promise((resolve, reject) => {
    // The frame says one thing only: whether its script has loaded.
    const onMessage = ({ source, data }: MessageEvent) => {
      if (!frame.contentWindow || source !== frame.contentWindow) return;
      removeEventListener("message", onMessage);
      if (data === true) resolve(frame.contentWindow);
      else {
        frame.remove();
        reject(new Error(`${scriptUrl} did not load.`));
      }
    };
    addEventListener("message", onMessage);
    document.body.append(frame);
  });
}

// The service's script takes over the calls that wait in `clarity.q`.
const frameDocument = (scriptUrl: string) => `<!doctype html>
<script>
  window.clarity = (...command) => (clarity.q = clarity.q || []).push(command);
  addEventListener("message", ({ data }) => clarity(...data));
  const answer = (hasLoaded) => parent.postMessage(hasLoaded, "*");
</script>
<script src="${scriptUrl}" onload="answer(true)" onerror="answer(false)"></script>`;
