/*
 * Drives the running studio through Playwright to time a chat's transcript. It seeds short and
 * long chats into the studio's database, times opening them in alternation from inside the page,
 * then streams a scripted answer into a long chat that was left out of that alternation. One
 * answer stays open for all the streaming measurements, so their order counts: the early pieces
 * must be timed before the forty cards are written, the late ones after, and the answer ends only
 * once the keystrokes are done.
 */
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { formatResponseTag } from "../bridge/shared/response-tags/format.ts";
import { Studio } from "../e2e/studio.ts";
import { openDatabase } from "../host/core/database/open.ts";
import { addChatHistory } from "../host/core/database/test-support/fixtures.ts";
import { ScriptedModel, scriptedModelSelection } from "../testing/scripted-model.ts";
import { ModelService } from "../testing/services/models.ts";
import { ServiceServer } from "../testing/services/server.ts";
import { type Figure, median, startScriptClock, watchLongTasks } from "./measure.ts";

const chatsOfEachSize = 16;
const sentence = "The **tide** turns twice a day, and `isNear` marks the sessions at high water. ";
/**
 * With 79 characters a sentence, a paragraph has 397. Seven of them and a card of thirty sentences
 * make over 5,100 characters a round, so forty rounds bring the answer to some 200 KB.
 */
const paragraph = `${sentence.repeat(5)}\n\n`;

type Answer = ReturnType<ScriptedModel["stream"]>;

/** Opening long chats, and streaming a long answer into one while the user types. */
export async function benchmarkTranscript(): Promise<Figure[]> {
  const service = new ModelService();
  const server = await new ServiceServer(service).start();
  const model = new ScriptedModel(service, server);
  const studio = await Studio.start({ env: server.env });
  try {
    const { short, long } = await addChats(studio);
    await studio.seedSettings({
      selectedModel: scriptedModelSelection,
      enableContextCompaction: false,
    });
    // Waiting for the app's text in the preview frame keeps the start of the app out of whatever
    // is timed next.
    const openBesideApp = async (path = "") => {
      const page = await studio.open(path);
      await page.frameLocator("iframe").getByText("Blank App").waitFor({ timeout: 120_000 });
      return page;
    };
    // Takes one of the sixteen short chats away, to be opened untimed. The fifteen left are paired
    // with the first fifteen long ones, so the last long chat is still unopened when the streaming
    // part asks for it.
    await openBesideApp(short.pop());

    // Short and long take turns, so that a slowdown in the course of the run falls on both. Even
    // positions in the times are therefore short chats, odd ones long.
    const inTurns = short.flatMap((path, index) => [path, long[index] ?? ""]);
    const times = await studio.evaluateUninspected(timesToOpen, inTurns);
    const shortTimes = times.filter((_, index) => index % 2 === 0);
    const longTimes = times.filter((_, index) => index % 2 === 1);

    const page = await openBesideApp(long.at(-1));
    const answer = model.stream();
    await page.getByRole("textbox", { name: "Message" }).fill("Tell me about the tides.");
    await page.keyboard.press("Enter");
    // Pieces are written only after the request for this answer has come in.
    await answer.requested;
    const scriptTime = await startScriptClock(page);

    // The first round also compiles the code.
    await timeOfPiece(page, answer, scriptTime);
    const early = await timeOfPiece(page, answer, scriptTime);

    // The watch covers the forty cards and the late round of pieces, since it is read after both,
    // but not the keystrokes.
    const longestTask = await watchLongTasks(page);
    const card = formatResponseTag("read-guide", { name: "tides" }, sentence.repeat(30));
    for (let cards = 0; cards < 40; cards++) {
      answer.write(paragraph.repeat(7) + card);
      await page.waitForTimeout(50);
    }
    const late = await timeOfPiece(page, answer, scriptTime);
    const longest = await longestTask();
    const keystroke = await timeOfKeystroke(page, answer, scriptTime);
    answer.end();

    return [
      {
        what: "script for a piece at 200 KB and 40 cards, beside 2 KB",
        ours: late,
        bare: early,
        unit: "ms",
        aim: 2,
      },
      {
        what: "longest task on the way there (0: none over 50 ms)",
        ours: longest,
        unit: "ms",
        aim: 50,
      },
      {
        what: "a chat of 1,000 messages opens, beside one of 10",
        ours: median(longTimes),
        bare: median(shortTimes),
        unit: "ms",
        aim: 1.5,
      },
      {
        what: "script for a keystroke and a piece in that chat",
        ours: keystroke,
        unit: "ms",
        aim: 16,
      },
    ];
  } finally {
    // The studio was started with the server's environment, so it stops before the server does.
    await studio.stop();
    await server.stop();
  }
}

/** Returns the addresses of the chats. */
async function addChats(studio: Studio) {
  const app = await studio.seedApp("Tides");
  // A second connection to the database of the studio that is already running; it is closed as
  // soon as the chats are in.
  const database = openDatabase(join(studio.userData, "morvint.db"));
  const { $client } = database;
  const add = (messagesPerChat: number) => {
    addChatHistory(database, { chats: chatsOfEachSize, messagesPerChat });
    // Counts on the chats just added belonging to the app with the highest id, and moves them to
    // the seeded app. The ids that come back are those of this batch only, which keeps short and
    // long chats apart.
    const moved = $client
      .prepare(
        "UPDATE chats SET app_id = ?, chat_mode = 'ask' WHERE app_id = (SELECT max(id) FROM apps) RETURNING id",
      )
      .pluck()
      .all(app.id);
    return moved.map((id) => `/chat?id=${String(id)}&appId=${app.id}`);
  };
  const chats = { short: add(10), long: add(1000) };
  $client.close();
  return chats;
}

/** Runs in the page. Each time lasts until the frame after the chat's last message is there. */
async function timesToOpen(paths: string[]): Promise<number[]> {
  const lastMessage = () => [...document.querySelectorAll("article")].at(-1);
  const times: number[] = [];
  for (const path of paths) {
    // Lets work left over from the previous chat finish before the clock starts.
    await new Promise((resolve) => setTimeout(resolve, 500));
    const before = lastMessage();
    const started = performance.now();
    history.pushState({}, "", path);
    // The old chat's last message may stay for a while, and then there may be none at all; both
    // mean that the new chat is not there yet. Elements are compared by identity, so equal text in
    // two chats does no harm.
    while ([before, undefined].includes(lastMessage())) await new Promise(requestAnimationFrame);
    await new Promise((resolve) => setTimeout(resolve));
    times.push(performance.now() - started);
  }
  history.pushState({}, "", "/library");
  return times;
}

/**
 * An average over 150 small writes. Words 50, 100 and 150 each end a paragraph, so a round adds
 * 756 characters and starts new blocks on the way. If the clock goes from 1,000 to 1,300 ms, a
 * piece costs 2 ms.
 */
async function timeOfPiece(page: Page, answer: Answer, scriptTime: () => Promise<number>) {
  const words = 150;
  const before = await scriptTime();
  for (let word = 1; word <= words; word++) {
    answer.write(word % 50 === 0 ? "tide.\n\n" : "tide ");
    await page.waitForTimeout(40);
  }
  return ((await scriptTime()) - before) / words;
}

/**
 * Each of the 32 characters is typed just after a piece is written, so one reading holds the work
 * of both. The median keeps a single slow key from deciding the figure.
 */
async function timeOfKeystroke(page: Page, answer: Answer, scriptTime: () => Promise<number>) {
  const times: number[] = [];
  for (const key of "and what about the wind tomorrow") {
    const before = await scriptTime();
    answer.write("tide ");
    await page.keyboard.type(key);
    await page.waitForTimeout(60);
    times.push((await scriptTime()) - before);
  }
  return median(times);
}
