import { speechRuntime } from "./speech-runtime.ts";
import { phrase } from "#ui/base/translations/translator.ts";

/** What the recognizer writes where it hears no words. */
const nonSpeech =
  /\[(?:blank_audio|silence|music|noise)\]|\((?:blank audio|silence|music|noise)\)/gi;

/** Resolves to the words of a recording, in the user's language; empty when it has none. */
export async function transcribeRecording(recording: Blob): Promise<string> {
  const samples = await decodeAudioTo16kMono(recording);
  // For silence the recognizer makes up words, such as the thanks at the end of a film.
  if (!holdsSpeech(samples)) return "";
  const text = await speechRuntime.transcribe(samples, navigator.languages);
  return text.replaceAll(nonSpeech, "").trim();
}

const sampleRate = 16_000;

async function decodeAudioTo16kMono(recording: Blob): Promise<Float32Array> {
  const bytes = await recording
    .arrayBuffer()
    .catch(failWith(String(phrase("chat:composer.voice.unableReadRecordedAudio"))));
  // Decoding resamples to the rate of the context.
  const audio = await new OfflineAudioContext({ length: 1, sampleRate })
    .decodeAudioData(bytes)
    .catch(failWith(String(phrase("chat:composer.voice.unableDecodeRecordedAudio"))));
  const channels = Array.from({ length: audio.numberOfChannels }, (_, index) =>
    audio.getChannelData(index),
  );
  return new Float32Array(audio.length).map(
    (_, index) =>
      channels.reduce((sum, channel) => sum + (channel[index] ?? 0), 0) / channels.length,
  );
}

/**
 * Whether anything is as loud as a voice for a tenth of a second. Browsers raise a quiet voice far above
 * this level, and leave noise far below.
 */
function holdsSpeech(samples: Float32Array): boolean {
  const [frame, level, fewest] = [sampleRate / 50, 0.015, 5];
  let loud = 0;
  for (let start = 0; start < samples.length && loud < fewest; start += frame) {
    const squares = samples.subarray(start, start + frame).reduce((sum, one) => sum + one * one, 0);
    if (Math.sqrt(squares / frame) > level) loud++;
  }
  return loud === fewest;
}

const failWith = (message: string) => (cause: unknown) => {
  throw new Error(message, { cause });
};
