/*
 * Measures the embedded browser in a running Studio: the delay from a click to the next picture,
 * and the processor time of its processes in three states. A small server provides the page, whose
 * colour changes with each click, so that each has something to show. The states build on each
 * other: still, then animated by a key press, then hidden while the animation goes on.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { ServiceServer } from "#testing/services/server.ts";
import { Studio } from "../e2e/studio.ts";
import { type Figure, median } from "./measure.ts";

// A click changes its colour; a key starts an animation.
const startPage = `<!doctype html><title>Bench</title><script>
  const { style } = document.documentElement;
  onclick = () => (style.background = style.background === "red" ? "blue" : "red");
  onkeydown = function animate() {
    style.background = "hsl(" + performance.now() / 10 + " 50% 50%)";
    requestAnimationFrame(animate);
  };
</script>`;

/** The embedded browser: how soon a click shows, and what it costs while nothing does. */
export async function benchmarkBrowser(): Promise<Figure[]> {
  const server = await new ServiceServer({
    path: "/site",
    env: (url) => ({ MORVINT_BROWSER_HOME_URL: url }),
    respond: () => new Response(startPage, { headers: { "Content-Type": "text/html" } }),
  }).start();
  const studio = await Studio.start({ env: server.env });
  try {
    const { appId } = await studio.request(appContracts.createChatProject, { name: "Bench" });
    const chatId = await studio.request(chatContracts.createChat, appId);
    const page = await studio.open(`/chat?id=${chatId}&appId=${appId}`);
    await page.getByRole("button", { name: "Browser", exact: true }).click();
    // The title in the footer shows that the page has arrived, so the clicks do not meet an empty
    // canvas.
    await page.locator("footer").getByText("Bench").waitFor();
    const canvas = page.getByTestId("browser-page").locator("canvas");

    // A handle keeps the list in the page, where later clicks still add to it. `jsonValue` copies
    // it only after the last click.
    const delays = await canvas.evaluateHandle((element: HTMLCanvasElement) => {
      const context = element.getContext("2d", { alpha: false })!;
      const draw = context.drawImage.bind(context);
      const seen: number[] = [];
      let releasedAt: number | null = null;
      element.addEventListener("mouseup", ({ timeStamp }) => (releasedAt = timeStamp));
      // Only the first picture after a click counts, since `releasedAt` is cleared with it. Both
      // times count from the same origin: released at 1,000 and drawn at 1,030 gives 30 ms.
      context.drawImage = (picture: CanvasImageSource) => {
        draw(picture, 0, 0);
        if (releasedAt !== null) seen.push(performance.now() - releasedAt);
        releasedAt = null;
      };
      return seen;
    });
    for (let n = 0; n < 30; n++) {
      await canvas.click();
      // Leaves time for the picture to arrive before the next click sets `releasedAt` anew.
      await wait(200);
    }
    const delay = median(await delays.jsonValue());

    // Has to come before the key press, as the animation does not stop by itself.
    const still = await cpuShare(studio);
    await page.keyboard.press("a");
    const animated = await cpuShare(studio);
    await page.getByRole("link", { name: "Library", exact: true }).click();
    const hidden = await cpuShare(studio);
    return [
      { what: "embedded browser: from click to picture", ours: delay, unit: "ms", aim: 80 },
      { what: "its use of one core, still", ours: still, unit: "%", aim: 1 },
      { what: "its use of one core, animated", ours: animated, unit: "%" },
      { what: "its use of one core, animated but hidden", ours: hidden, unit: "%", aim: 1 },
    ];
  } finally {
    await studio.stop();
    await server.stop();
  }
}

/** What the embedded browser's processes use, in per cent. Linux counts hundredths of a second. */
async function cpuShare({ userData }: Studio, seconds = 5): Promise<number> {
  // Lets the work that the last action caused die down first.
  await wait(2_000);
  // The data folder in the command line tells these processes from those of another Studio.
  // `pgrep` exits with 1 if it finds none, which throws here.
  const found = execFileSync("pgrep", ["-f", `${userData}/partitions`], { encoding: "utf8" });
  const ticksOf = (pid: string) => {
    // The process name stands in parentheses and may contain spaces, so counting starts behind it.
    // From there, items 11 and 12 are the ticks spent in user and system mode.
    const [user, system] = readFileSync(`/proc/${pid}/stat`, "utf8")
      .split(") ")[1]!
      .split(" ")
      .slice(11);
    return Number(user) + Number(system);
  };
  const pids = found.trim().split("\n");
  const total = () => pids.reduce((sum, pid) => sum + ticksOf(pid), 0);
  const before = total();
  await wait(seconds * 1000);
  // A tick is a hundredth of a second, so ticks per second are per cent of one core: 25 ticks in 5
  // seconds give 5 %.
  return (total() - before) / seconds;
}
