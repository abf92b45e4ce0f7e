/*
 * Ends the host in the middle of a model's answer, once for each signal, and checks what the chat
 * holds after a relaunch. The partial text must be kept with a note of the interruption, while the
 * half-written file must not show up in the app's folder. A second prompt then has to run as usual
 * and end in a commit.
 */
import { expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { startJourney } from "./journey.ts";

const service = new ModelService();
const model = new ScriptedModel(service, serveForTests(service));
const journey = startJourney(() => ({
  env: model.server.env,
  settings: {
    selectedModel: scriptedModelSelection,
    defaultChatMode: "build",
    autoApproveChanges: true,
  },
}));

/**
 * The tag stays open here. The second reply begins with the same text and closes it, which gives a
 * file reading "export const cart = [];".
 */
const halfFile = '<velkrin-studio-write path="src/cart.ts">\nexport const cart';

test.each(["SIGKILL", "SIGTERM"] as const)(
  "a chat whose turn was ended by %s keeps its messages and takes the next prompt",
  async (signal) => {
    const { studio } = journey;
    const app = await studio.seedIdleApp(`Shop ${signal}`);
    const texts = async () =>
      (await studio.request(chatContracts.getChat, app.chatId)).messages.map(
        ({ content }) => content,
      );
    async function send(prompt: string) {
      const page = await studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
      const chat = page.getByRole("region", { name: "Chat", exact: true });
      const composer = chat.getByRole("textbox", { name: "Message" });
      await composer.fill(prompt);
      await composer.press("Enter");
      return chat;
    }

    model.stream(`I am adding it.\n${halfFile}`);
    await (await send("Add a cart")).getByText("I am adding it.").waitFor();
    // Seeing the text in the page is not enough: the host must already return it from getChat
    // before the signal is sent.
    await expect.poll(texts).toContainEqual(expect.stringContaining(halfFile));
    await studio.quit(signal);
    await studio.launch();
    if (signal === "SIGKILL")
      await (await studio.window()).getByRole("dialog").getByRole("button", { name: "OK" }).click();
    expect(await texts()).toEqual([
      "Add a cart",
      `I am adding it.\n${halfFile}\n\n[Response interrupted]`,
    ]);
    // An untracked src/cart.ts would be listed here too, so empty output rules out a leftover half
    // file.
    expect(app.git("status", "--porcelain")).toBe("");

    model.reply(`${halfFile} = [];\n</velkrin-studio-write>\nThe cart is there.`);
    await (await send("Once more")).getByText("The cart is there.").waitFor();
    // ls-tree prints nothing for a path that HEAD lacks.
    await expect.poll(() => app.git("ls-tree", "HEAD", "src/cart.ts")).not.toBe("");
  },
);
