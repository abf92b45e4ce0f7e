import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { createEndOfSpeechDetector } from "./silence.ts";
import { speechRuntime } from "./speech-runtime.ts";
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
  while (!isOver(levelAt(ms), ms)) ms += 20;
  expect(ms).toBe(endMs);
});

/** Each request for the microphone, which the test grants or refuses. */
let microphones: PromiseWithResolvers<MediaStream>[];
let context: AudioContext;
const onError = vi.fn<(message: string) => void>();
const onTurn = vi.fn<(text: string) => Promise<void>>(async () => {});

beforeEach(() => {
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
  vi.clearAllMocks();
  await context.close();
});

function startCall(): VoiceCall {
  const call = new VoiceCall();
  call.connect({ onTurn, onError });
  call.start(1);
  return call;
}

const statusOf = (call: VoiceCall) => call.state.getSnapshot().status;

test("a microphone that is granted after the call has ended is released at once", async () => {
  startCall().end();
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
  const think = () => call.state.setState({ status: "thinking", lastTranscript: "Hello" });

  think();
  call.receive({ id: 1, content: "From before the call" });
  expect(statusOf(call)).toBe("thinking");
  call.receive({ id: 2, content: "<think>Only a tag</think>" });
  expect(statusOf(call)).toBe("listening");

  think();
  call.receive({ id: 3, content: `**${"a".repeat(3000)}**` });
  expect(synthesize.mock.calls).toEqual([["a".repeat(2000)]]);
  call.interrupt();
  audio.resolve(new Blob());
  await audio.promise;
  expect(play).not.toHaveBeenCalled();
  expect(statusOf(call)).toBe("listening");
});
