/*
 * Checks the voice call in a real browser, from the detection of silence up to the spoken answer.
 * Speech recognition, synthesis and microphone access are replaced by spies, while `AudioContext`
 * supplies real streams whose release can be observed. The call tests go through `startCall`, and
 * each then settles the microphone request or sets the call's state itself to reach the moment it
 * is about.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { createEndOfSpeechDetector } from "./silence.ts";
import { speechRuntime } from "./speech-runtime.ts";
import { transcribeRecording } from "./transcribe.ts";
import { VoiceCall } from "./voice-call.ts";

// The real microphone and the real speech runtime are in the voice journey.

test.each([
  ["no speech", () => 0.01, 8000],
  ["a click at the start", (ms: number) => (ms < 100 ? 0.1 : 0), 8000],
  ["a sentence", (ms: number) => (ms >= 1000 && ms <= 3000 ? 0.2 : 0.01), 4600],
  ["endless speech", (ms: number) => (ms >= 1000 ? 0.2 : 0.01), 30_000],
])("listening to %s ends in time", (_, levelAt, endMs) => {
  const isOver = createEndOfSpeechDetector();
  let ms = 0;
  // The clock is simulated in steps of 20 ms, so no test waits for real time. The sentence is last
  // loud at 3000 and has to end at 4600, which is 1600 ms of quiet. Endless speech is cut off at
  // 30,000.
  while (!isOver(levelAt(ms), ms)) ms += 20;
  expect(ms).toBe(endMs);
});

test("only a recording with a voice in it goes to the recognizer, which finds words in silence, too", async () => {
  // The spy finds words in whatever it gets, so an empty result can only come from
  // `transcribeRecording` holding the sound back.
  const recognize = vi.spyOn(speechRuntime, "transcribe").mockResolvedValue("Thank you.");
  // A loud click of 20 ms does not count as a voice, though its level of 0.5 is far above that of
  // the word below.
  expect(await transcribeRecording(soundOf((second) => (second < 0.02 ? 0.5 : 0.004)))).toBe("");
  expect(recognize).not.toHaveBeenCalled();
  // A fifth of a second at 0.03, over a background of 0.004, is enough to count.
  const word = soundOf((second) => (second > 1 && second < 1.2 ? 0.03 : 0.004));
  expect(await transcribeRecording(word)).toBe("Thank you.");
});

/** A WAV file: two seconds of a tone that is as loud as `levelAt` says. */
function soundOf(levelAt: (second: number) => number): Blob {
  const rate = 16_000;
  // Two seconds at 16,000 samples a second make 32,000 samples, or 64,000 bytes. A level of 1
  // would reach the largest 16-bit value.
  const samples = Int16Array.from({ length: 2 * rate }, (_, index) => {
    const second = index / rate;
    return 32_767 * levelAt(second) * Math.sin(2 * Math.PI * 220 * second);
  });
  const text = (letters: string) => new TextEncoder().encode(letters);
  const size = samples.byteLength;
  // The length of the format, PCM in one channel, samples and bytes a second, 16 bits a sample.
  const format = Uint32Array.of(16, 0x1_0001, rate, 2 * rate, 0x10_0002);
  // The RIFF length counts what follows its own field: 4 bytes of "WAVE", 4 of "fmt ", 20 of
  // format, 8 of data header, then the samples. For 64,000 bytes of samples that is 64,036.
  const [riff, data] = [Uint32Array.of(36 + size), Uint32Array.of(size)];
  return new Blob([text("RIFF"), riff, text("WAVEfmt "), format, text("data"), data, samples]);
}

/** Each request for the microphone, which the test grants or refuses. */
let microphones: PromiseWithResolvers<MediaStream>[];
let context: AudioContext;
const onError = vi.fn<(message: string) => void>();
const onTurn = vi.fn<(text: string) => Promise<void>>(async () => {});

beforeEach(() => {
  // Ending or interrupting a call also asks the host to stop its speech, so the host has to accept
  // that request.
  new TestHost().accept(systemContracts.stopSpeaking);
  microphones = [];
  context = new AudioContext();
  vi.spyOn(speechRuntime, "warmUp").mockResolvedValue();
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockImplementation(() => {
    microphones.push(Promise.withResolvers());
    return microphones.at(-1)!.promise;
  });
});
afterEach(async () => {
  vi.restoreAllMocks();
  // `onError` and `onTurn` are shared by the tests, and calls left over from one would break the
  // exact comparisons in the next.
  vi.clearAllMocks();
  await context.close();
});

function startCall(): VoiceCall {
  const call = new VoiceCall();
  call.connect({ onTurn, onError });
  // Answer 1 counts as handled from the start, so only other ids can be spoken.
  call.start(1);
  return call;
}

const statusOf = (call: VoiceCall) => call.state.getSnapshot().status;

test("a microphone that is granted after the call has ended is released at once", async () => {
  startCall().end();
  // Gives a real stream without a microphone. It turns inactive once its tracks are stopped, which
  // shows the release.
  const { stream } = context.createMediaStreamDestination();
  microphones[0]?.resolve(stream);
  await expect.poll(() => stream.active).toBe(false);
});

test("a refused microphone ends the call, before any model is fetched", async () => {
  const call = startCall();
  microphones[0]?.reject(new DOMException("", "NotAllowedError"));
  await expect.poll(() => onError.mock.calls).toEqual([["Microphone access was denied."]]);
  expect(statusOf(call)).toBe("idle");
  expect(speechRuntime.warmUp).not.toHaveBeenCalled();
});

test("a recognizer that cannot be loaded ends the recording while the user speaks", async () => {
  // Both warm-ups fail here. The call swallows the synthesizer's failure, and the recognizer's
  // ends the recording, so exactly one error is expected.
  vi.mocked(speechRuntime.warmUp).mockRejectedValue(new Error("No network"));
  const call = startCall();
  const { stream } = context.createMediaStreamDestination();
  microphones[0]?.resolve(stream);
  await expect.poll(() => onError.mock.calls).toEqual([["No network"]]);
  expect(stream.active).toBe(false);
  expect(statusOf(call)).toBe("idle");
});

test("only new answers with prose are spoken, and audio that comes after an interrupt is dropped", async () => {
  const audio = Promise.withResolvers<Blob>();
  const synthesize = vi.spyOn(speechRuntime, "synthesize").mockReturnValue(audio.promise);
  const play = vi.spyOn(HTMLMediaElement.prototype, "play");
  const call = startCall();
  // Sets the state directly, which skips recording and transcribing a turn.
  const think = () => call.state.setState({ status: "thinking", lastTranscript: "Hello" });

  think();
  call.receive({ id: 1, content: "From before the call" });
  expect(statusOf(call)).toBe("thinking");
  call.receive({ id: 2, content: "<think>Only a tag</think>" });
  expect(statusOf(call)).toBe("listening");

  think();
  // The asterisks are dropped and the 3000 letters are cut to the limit of 2000.
  call.receive({ id: 3, content: `**${"a".repeat(3000)}**` });
  expect(synthesize.mock.calls).toEqual([["a".repeat(2000)]]);
  // Aborts the playback while the synthesizer is still at work, so `play` returns before it
  // creates a player.
  call.interrupt();
  audio.resolve(new Blob());
  await audio.promise;
  expect(play).not.toHaveBeenCalled();
  expect(statusOf(call)).toBe("listening");
});
