import { mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { SessionBus } from "#host/desktop/session-bus.ts";
import { hasBusProgram, startTestBus, type TestBus } from "#host/desktop/test-support/test-bus.ts";
import { TestPhone } from "#testing/phone.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { MobileCloud, pairingCode } from "#testing/services/mobile-cloud.ts";
import { ModelService } from "#testing/services/models.ts";
import { startJourney } from "./journey.ts";
import { type Studio, waitUntil } from "./studio.ts";

const cloud = new MobileCloud();
const models = new ModelService();
const server = serveForTests(cloud, models);
const model = new ScriptedModel(models, server);
const phone = new TestPhone(cloud);

/** The desktop's panel, and the bus names of the tray icons that it was given. */
let desktop: { bus: TestBus; panel: SessionBus } | undefined;
const trayIcons: string[] = [];

beforeAll(async () => {
  // Without the program `desktop` stays undefined: the optional calls on it do nothing, and the
  // tray test is left out.
  if (!hasBusProgram) return;
  const bus = await startTestBus();
  desktop = { bus, panel: await SessionBus.connect(bus.env) };
  // By serving the watcher's name the test stands where a panel would, so the app registers its
  // icon here. The reply is empty, as the call has nothing to return.
  await desktop.panel.serve("org.kde.StatusNotifierWatcher", ({ member, body = [] }) => {
    if (member === "RegisterStatusNotifierItem") trayIcons.push(body[0] as string);
    return ["", []];
  });
});
afterAll(async () => {
  desktop?.panel.close();
  await desktop?.bus.stop();
});

const journey = startJourney(() => ({
  env: server.env,
  settings: { selectedModel: scriptedModelSelection },
  // `desktop` is read when this is called and not while the module loads, since it is set only in
  // `beforeAll`.
  prepare(studio) {
    Object.assign(studio.env, desktop?.bus.env);
    installLinkFollower(studio);
  },
}));

/** In place of the user's browser: it follows the login page's redirect. */
function installLinkFollower({ home, env }: Studio): void {
  const folder = join(home, "bin");
  mkdirSync(folder);
  // After `-e` Node puts the first argument at `process.argv[1]`, so the address reaches `fetch`,
  // which follows redirects by itself.
  const script = `#!/bin/sh\nexec '${process.execPath}' -e 'fetch(process.argv[1])' "$1"\n`;
  writeFileSync(join(folder, "xdg-open"), script, { mode: 0o755 });
  // The folder goes first in the path, so this script is found before an installed `xdg-open`.
  env.PATH = folder + delimiter + env.PATH;
}

async function clickTrayIcon(): Promise<void> {
  await desktop?.panel.call({
    destination: trayIcons.at(-1) ?? "",
    path: "/StatusNotifierItem",
    interface: "org.kde.StatusNotifierItem",
    member: "Activate",
    signature: "ii",
    body: [0, 0],
  });
}

test("the user logs in and pairs a phone, whose turn shows and stops in the window", async () => {
  const { studio } = journey;
  const { chatId } = await studio.seedIdleApp("Pantry");
  const page = await studio.open("/settings");
  await page.getByText("Integrations", { exact: true }).click();
  phone.requestPairing();
  await page.getByRole("button", { name: "Log in" }).click();
  await page.getByText("Relay Connected", { exact: true }).waitFor();
  await page.getByLabel("Ada's phone wants to pair").fill(pairingCode);
  await page.getByRole("button", { name: "Approve" }).click();
  await page.getByText(phone.deviceId).waitFor();

  await studio.open(`/chat?id=${chatId}`);
  const text = "Shelves would be a good start.";
  // The answer has to be ready before the phone asks.
  model.reply(text);
  expect(await phone.prompt({ chatId: `chat_${chatId}`, prompt: "Ideas?" })).toMatchObject({
    text,
    finishReason: "stop",
  });
  await page.getByText(text).waitFor();

  model.stream("Still thinking about jars");
  // This turn ends only when it is stopped, so its promise is kept and awaited after the click.
  const stopped = phone.prompt({ chatId: `chat_${chatId}`, prompt: "More?" });
  await page.getByText("Still thinking about jars").waitFor();
  await page.getByRole("button", { name: "Stop generating" }).click();
  expect(await stopped).toMatchObject({ finishReason: "cancelled" });

  phone.send("terminal.exec", { command: "echo $((6 * 7))nd" });
  // The terminal may echo the typed command, which contains `$((6 * 7))nd`; "42nd" appears only
  // when a shell has worked it out.
  await waitUntil("the command has run", () => phone.terminalText().includes("42nd"));
});

test.runIf(hasBusProgram)("without a window the host stays in the tray and serves", async () => {
  const { studio } = journey;
  await (await studio.window()).close();
  await waitUntil("it is closed", () => studio.log().includes("app:window-all-closed"));
  // The phone still gets an answer, so closing the last window hasn't ended the host.
  expect(await phone.request("session.hello")).toMatchObject({ status: "ready" });
  await clickTrayIcon();
  await (await studio.window()).locator("main").first().waitFor();

  expect(await studio.quit()).toBe(0);
  // The split yields one piece more than there are matches, which does no harm, as the number is
  // only compared with an earlier one.
  const connections = () => studio.log().split("established & ready").length;
  // Log and icon list keep their entries from the first run, so both are counted before the
  // launch; otherwise the old ones would pass for new.
  const [icons, before] = [trayIcons.length, connections()];
  await studio.launchHidden(["--background"]);
  await waitUntil("the icon is back", () => trayIcons.length > icons);
  await waitUntil("it is connected", () => connections() > before);
  expect(await phone.request("session.hello")).toMatchObject({ status: "ready" });
  // The host is connected and serving, yet no window has opened; that takes the click below.
  expect(studio.windows()).toEqual([]);
  await clickTrayIcon();
  await (await studio.window()).locator("main").first().waitFor();
});

test("after Revoke and Log Out the panel offers the login again", async () => {
  // This needs the login and the paired phone of the first test.
  const page = await journey.studio.open("/settings");
  await page.getByText("Integrations", { exact: true }).click();
  await page.getByRole("button", { name: "Revoke" }).click();
  await page.getByText(phone.deviceId).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Log Out" }).click();
  await page.getByRole("button", { name: "Log in" }).waitFor();
});
