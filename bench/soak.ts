/*
 * Repeats four activities in the built application and compares what its host and page hold late
 * in the day with what they held after the first ten of each. `prepareDay` makes the apps, chats
 * and scripted replies and returns the activities, along with `rest`, which brings the page to the
 * same view before each reading. The activities share one page and rely on the tabs opened during
 * that preparation. At the end the host is also measured while idle, on three different views.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "@playwright/test";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import type { ChatMode } from "#bridge/shared/settings/choices.ts";
import { freePort } from "#testing/ports.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { ModelService } from "#testing/services/models.ts";
import { ServiceServer } from "#testing/services/server.ts";
import { Studio } from "../e2e/studio.ts";
import { addSmallApp, measureIdle } from "./idle.ts";
import type { Figure } from "./measure.ts";
import { readHostGauges, readPageGauges } from "./soak-gauges.ts";

/**
 * What is set up once, on first use, should already be there at the early reading. Otherwise it
 * would look like growth.
 */
const firstOfEach = 10;
const settleMs = 15_000;
const idlePages = { "/library": "in the library", "/": "at home" };

/** A long day in the built application: what it holds at the end, beside what it held early on. */
export async function benchmarkSoak(): Promise<Figure[]> {
  const service = new ModelService({ chunkSize: 40 });
  const server = await new ServiceServer(service).start();
  const port = await freePort();
  // `readHostGauges` evaluates its expression through this inspector port, so the host has to be
  // started with it.
  const studio = await Studio.start({ env: server.env, nodeFlags: [`--inspect=${port}`] });
  try {
    const pid = studio.host.pid ?? 0;
    const { activities, rest } = await prepareDay(studio, new ScriptedModel(service, server));
    const readGauges = async () => {
      // The view comes first and the wait second, so that work caused by the switch can end before
      // anything is counted.
      const page = await rest();
      await wait(settleMs);
      return { ...(await readHostGauges(pid, port)), ...(await readPageGauges(page)) };
    };

    // Runs 0 to 9 of each activity. The loop below goes on at 10, so no turn repeats an earlier
    // text. As 10 is a multiple of both 5 and 10, turns and app restarts also begin by choosing
    // their own view again, whatever the activity before them left on the screen.
    for (const { run } of activities) for (let n = 0; n < firstOfEach; n++) await run(n);
    const early = await readGauges();
    for (const { what, times, run } of activities) {
      console.log(`${times} ${what} ...`);
      for (let n = firstOfEach; n < times; n++) await run(n);
    }
    const late = await readGauges();
    // `ours` is the late value and `bare` the early one, so their difference is what 190 more
    // turns and the rest of the other activities have left behind.
    const held = Object.entries(late).map(([name, { value, unit }]) => ({
      what: `${name} | after the first ten`,
      ours: value,
      bare: early[name]?.value,
      unit,
    }));
    const idle = await measureIdle(pid, "beside a running app");
    for (const [path, where] of Object.entries(idlePages)) {
      await studio.open(path);
      idle.push(...(await measureIdle(pid, where)));
    }
    return [...held, ...idle];
  } catch (error) {
    // Has to happen before `finally` stops the application.
    console.error(`More in ${await studio.saveEvidence("soak")}`);
    throw error;
  } finally {
    await studio.stop();
    await server.stop();
  }
}

/** Two apps that start at once, and a tab for each of their chats. */
async function prepareDay(studio: Studio, model: ScriptedModel) {
  await studio.seedSettings({
    selectedModel: scriptedModelSelection,
    autoApproveChanges: true,
    enableAppBlueprint: false,
    enableMultiWindow: true,
  });
  const page = await studio.window();
  const [shop, notes] = [await addSmallApp(studio, "Shop"), await addSmallApp(studio, "Notes")];
  const openChat = async (appId: number, title: string, initialChatMode: ChatMode) => {
    const chatId = await studio.request(chatContracts.createChat, { appId, initialChatMode });
    await studio.request(chatContracts.updateChat, { chatId, title });
    return { title, chatId, appId };
  };
  const chats = [
    await openChat(shop, "Building", "build"),
    await openChat(shop, "Acting", "local-agent"),
    await openChat(notes, "Empty", "build"),
  ] as const;
  const [building, acting, empty] = chats;
  // `hasText` matches parts of a text, so no chat's title may contain that of another.
  const tabOf = (window: Page, title: string) => window.locator("[draggable]", { hasText: title });
  const preview = (title: string) => page.frameLocator("iframe[title^=Preview]").getByText(title);
  await page.reload();
  // Opening a chat by its address gives it a tab. `show` can only click on tabs that exist, so
  // each is awaited here.
  for (const { title, chatId, appId } of chats) {
    await studio.open(`/chat?id=${chatId}&appId=${appId}`);
    await tabOf(page, title).waitFor();
  }

  // Returns once the address names the chat, so that what follows does not act on the chat shown
  // before.
  async function show({ title, chatId }: { title: string; chatId: number }) {
    await tabOf(page, title).click();
    await page.waitForURL(({ searchParams }) => searchParams.get("id") === String(chatId));
  }

  /** Shows what looks the same early and late: a longer transcript is no leak. */
  async function rest() {
    await show(empty);
    await preview("Notes").waitFor();
    return page;
  }

  async function takeTurn(n: number) {
    const [path, content, answer] = ["src/day.ts", `export const turn = ${n};`, `Done with ${n}.`];
    // Turns alternate in blocks of five: 0 to 4 build, 5 to 9 use the agent, 10 to 14 build again.
    // The chat has to be switched only at the start of a block.
    const isAgent = n % 10 >= 5;
    if (n % 5 === 0) await show(isAgent ? acting : building);
    model.reset();
    // The agent needs two replies, a tool call and then the answer. In build mode one reply holds
    // both the file and the answer.
    if (isAgent) model.reply({ tools: { write_file: { file_path: path, content } } }, answer);
    else
      model.reply(
        `<velkrin-studio-write path="${path}">${content}</velkrin-studio-write>${answer}`,
      );
    const chat = page.getByRole("region", { name: "Chat", exact: true });
    await chat.getByRole("textbox", { name: "Message" }).fill(`Step ${n}`);
    await page.keyboard.press("Enter");
    // The full stop in the answer matters: "Done with 1." is not part of "Done with 10.".
    await chat.getByText(answer).waitFor();
    // The answer can be visible before the turn has ended. Going on too early would send the next
    // message into a running turn.
    await chat.getByRole("button", { name: "Stop generating" }).waitFor({ state: "detached" });
  }

  async function stopAndStartApp(n: number) {
    // The page starts the app that it shows, and that start would supersede the stop.
    if (n % 10 === 0) await rest();
    await studio.request(appContracts.stopApp, { appId: notes });
    await studio.request(appContracts.runApp, { appId: notes });
    await preview("Notes").waitFor();
  }

  async function openAndCloseWindow() {
    const entity = { kind: "chat", id: building.chatId } as const;
    await studio.request(windowInfrastructureContracts.openEntityInNewWindow, entity);
    // Index 1 is the second window. It is closed again below, so the next run finds its window at
    // the same index.
    const window = await studio.window(1);
    await tabOf(window, building.title).waitFor();
    await window.close();
  }

  return {
    activities: [
      { what: "turns", times: 200, run: takeTurn },
      { what: "stops and starts of an app", times: 50, run: stopAndStartApp },
      { what: "tab switches", times: 500, run: (n: number) => show(chats[n % 3] ?? empty) },
      { what: "windows", times: 20, run: openAndCloseWindow },
    ],
    rest,
  };
}
