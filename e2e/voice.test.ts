import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { afterAll, beforeAll, expect, test } from "vitest";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { recognizedWords, SpeechModelService } from "#testing/services/speech-models.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { see, seeBriefly, startJourney } from "./journey.ts";

const folder = mkdtempSync(join(tmpdir(), "morvint-voice-"));
const recording = join(folder, "speech.wav");
writeFileSync(recording, speechLikeSound());
afterAll(() => rmSync(folder, { recursive: true }));

const models = new ModelService();
const server = serveForTests(models, new SpeechModelService());
const model = new ScriptedModel(models, server);
const journey = startJourney(() => ({
  env: server.env,
  settings: { selectedModel: scriptedModelSelection },
  browserFlags: [
    "--use-fake-device-for-media-stream",
    // The recognizer of the service knows Dutch alone.
    "--accept-lang=en-US,nl-BE",
    `--use-file-for-fake-audio-capture=${recording}%noloop`,
    // Nothing but this machine can be reached, so all of the runtime has to be in the build.
    "--proxy-server=127.0.0.1:1",
  ],
}));

let page: Page;
beforeAll(async () => {
  page = await journey.studio.window();
});

const editor = () => page.getByRole("textbox", { name: "Message" });
const button = (name: string | RegExp) => page.getByRole("button", { name });

const beginDictation = () => button(/voice to text/i).click();

async function dictate(): Promise<void> {
  await beginDictation();
  await button("Stop recording").waitFor();
  // The page's own audio clock tells how much the microphone has delivered, however busy we are.
  await page.evaluate(async () => {
    const tone = new OscillatorNode(new AudioContext());
    tone.connect(new GainNode(tone.context, { gain: 0 })).connect(tone.context.destination);
    tone.start();
    tone.stop(1.5);
    await new Promise((resolve) => tone.addEventListener("ended", resolve));
  });
  await button("Stop recording").click();
}

test("dictation says what becomes of its model's download, and works after it", async () => {
  await editor().fill("Please:");
  // Nobody has to dictate to the end to learn that it is in vain.
  await seeBriefly(page, "Could not load the speech recognition model from https:", beginDictation);

  // The build names the hub, so its requests are led to the local one.
  let isBlocked = true;
  let encoder = Promise.resolve();
  await page.context().route("https://huggingface.co/**", async (route) => {
    const { pathname } = new URL(route.request().url());
    // A range only asks for the size.
    const { range } = route.request().headers();
    const url = `${server.env.VITE_MORVINT_MODEL_HUB_URL}${pathname}`;
    if (!range && pathname.endsWith("encoder_model.onnx")) await encoder;
    const body = isBlocked && pathname.endsWith(".onnx") ? "<p>Blocked by a proxy</p>" : undefined;
    await route.fulfill({ response: await route.fetch({ url }), body });
  });
  await seeBriefly(page, "protobuf parsing failed", beginDictation);

  // Neither the cache nor the runtime may keep what the proxy sent.
  isBlocked = false;
  const arrival = Promise.withResolvers<void>();
  encoder = arrival.promise;
  await dictate();
  await page.getByText(/^Loading the speech model/).waitFor();
  await button("Cancel").click();
  await see(button("Voice to text")).toBeEnabled();
  arrival.resolve();
  await dictate();
  await see(editor()).toHaveText(`Please: ${recognizedWords}`);
});

test("a call sends what was said, speaks the answer and listens again", async () => {
  const { chatId, appId } = await journey.studio.request(
    chatContracts.createChatInDefaultProject,
    undefined,
  );
  await journey.studio.request(chatContracts.updateChat, { chatId, chatMode: "ask" });
  await page.reload();
  await journey.studio.open(`/chat?id=${chatId}&appId=${appId}`);
  await page.getByTestId("chat-input-container").waitFor();
  await editor().fill("Not for the call");
  const answer = model.stream("The footer is **there**.");

  await button("Start a voice conversation").click();
  await page.getByText(`You said: ${recognizedWords}`).waitFor();
  await answer.requested;
  expect(model.requests.at(-1)?.messages.at(-1)?.content).toContain(recognizedWords);
  const second = model.stream();
  answer.end();

  // Every listening plays the recording anew, so a second turn shows that the loop has closed.
  await second.requested;
  expect(server.requests.some(({ path }) => path.endsWith("voices/F1.bin"))).toBe(true);
  await button("End conversation").click();
  second.end();
  await see(editor()).toHaveText("Not for the call");
  await see(button("Start a voice conversation")).toBeEnabled();
});

/** A WAV file: two seconds of rising syllables, which the noise suppression takes for a voice. */
function speechLikeSound(): Buffer {
  const rate = 48_000;
  const samples = Int16Array.from({ length: 2 * rate }, (_, index) => {
    const time = index / rate;
    const phase = 2 * Math.PI * (120 * time + 30 * time * time);
    const voice = [1, 2, 3, 5, 8].reduce((sum, harmonic) => sum + Math.sin(harmonic * phase), 0);
    return 5000 * voice * Math.sin(4 * Math.PI * time) ** 2;
  });
  const header = Buffer.from("RIFF....WAVEfmt ....................data....");
  header.writeUInt32LE(36 + samples.byteLength, 4);
  // The length of the format, PCM in one channel, samples and bytes a second, 16 bits a sample.
  for (const [index, value] of [16, 0x1_0001, rate, 2 * rate, 0x10_0002].entries())
    header.writeUInt32LE(value, 16 + 4 * index);
  header.writeUInt32LE(samples.byteLength, 40);
  return Buffer.concat([header, Buffer.from(samples.buffer)]);
}
