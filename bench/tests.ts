/*
 * Measures two costs of recorded tests: running a spec through the application compared with
 * running Playwright directly, and the delay that the recorder adds to a click. The first uses a
 * running app on a test host and times both ways in turn. The second needs no host: it loads the
 * recorder's script into a frame of a plain browser page and times clicks there.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "@playwright/test";
import { testsContracts } from "#bridge/contracts/tests.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { pageScriptsFolder } from "#host/core/worker-files.ts";
import { findBrowser } from "#host/desktop/browser-path.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import { addRunningApp, spec } from "#host/recorded-tests/test-support/running-app.ts";
import { givePlaywrightBrowser } from "#testing/playwright.ts";
import { benchHost } from "./host.ts";
import { type Figure, median, timed } from "./measure.ts";

export async function benchmarkTests(): Promise<Figure[]> {
  return [await measureRun(), ...(await measureRecordedClicks())];
}

async function measureRun(): Promise<Figure> {
  const host = await benchHost();
  givePlaywrightBrowser(host.home);
  const opens = 'await expect(page.locator("h1")).toHaveText("Shop");';
  const app = await addRunningApp(host, { "e2e-tests/shop.spec.ts": spec({ opens }) });
  // Throws if the test does not pass, so that a run which broke off early is not taken for a fast
  // one.
  const fromPanel = async () => {
    const { results } = await host.window.request(testsContracts.runAppTests, { appId: app.id });
    if (results[0]?.status !== "passed") throw new Error("The test did not pass.");
  };
  // The terminal run gets the address of the same running app, so both ways test the same page.
  const baseUrl = runningApps.get(app.id)?.proxy?.url;
  const fromTerminal = () =>
    spawnBuffered({
      command: "npx playwright test --config playwright-velkrinStudio.config.ts",
      cwd: app.folder,
      env: { ...userEnvironment(), VELKRIN_STUDIO_TEST_BASE_URL: baseUrl },
    });

  // Not timed, so that what only a first run has to do does not count.
  await fromPanel();
  const ours: number[] = [];
  const bare: number[] = [];
  // The two ways alternate, and the median of five is the third fastest, so one slow run does not
  // shift it.
  for (let run = 0; run < 5; run++) {
    ours.push(await timed(fromPanel));
    bare.push(await timed(fromTerminal));
  }
  const what = "run a spec from the panel | playwright test";
  return { what, ours: median(ours), bare: median(bare), unit: "ms", aim: 1.2 };
}

/** The time that the recorder's listeners take, on a page of 5,000 elements. */
async function measureRecordedClicks(): Promise<Figure[]> {
  const script = readFileSync(join(pageScriptsFolder, "velkrin-studio-recorder-client.js"), "utf8");
  // Each row has five elements, `li`, `a`, `p`, `span` and `button`, which makes 5,000 for 1,000
  // rows.
  const rows = Array.from(
    { length: 1000 },
    (_, row) =>
      `<li><a href="#">Item</a><p><span>Row ${row}</span></p><button>Edit ${row}</button></li>`,
  );
  // Events from `element.click()` are untrusted, so the flag is set in a script that runs before
  // the recorder's. The token in the attribute is the one that the activating message carries.
  const app = `<script>__VELKRIN_STUDIO_RECORDER_ALLOW_UNTRUSTED__ = true</script>
    <script data-velkrin-studio-recorder-token="token">${script}</script><ul>${rows.join("")}</ul>`;

  const browser = await chromium.launch({ executablePath: findBrowser()?.path });
  try {
    const page = await browser.newPage();
    // The app sits in a frame because the message that activates the recorder is posted from the
    // page around it.
    await page.setContent('<iframe name="app"></iframe>');
    const frame = page.frame("app")!;
    await frame.setContent(app);
    await page.evaluate(
      `frames[0].postMessage({ type: "activate-velkrin-studio-recorder", token: "token" }, "*")`,
    );
    // `postMessage` delivers later, not during the call. The pause lets the recorder start before
    // the first click.
    await frame.evaluate("new Promise((resolve) => setTimeout(resolve, 100))");
    // Times the first 21 matches one by one. `click()` returns only after the listeners have run,
    // so the difference includes their work, and the median is the eleventh value.
    const clicks = (selector: string) =>
      frame.evaluate<
        number[]
      >(`[...document.querySelectorAll("${selector}")].slice(0, 21).map((element) => {
        const start = performance.now();
        element.click();
        return performance.now() - start;
      })`);
    const figure = { unit: "ms", aim: 16 };
    return [
      {
        what: "record a click on one of 1,000 buttons",
        ours: median(await clicks("button")),
        ...figure,
      },
      { what: "  on a text", ours: median(await clicks("span")), ...figure },
    ];
  } finally {
    await browser.close();
  }
}
