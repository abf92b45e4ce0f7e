const timesMs = { warmUp: 150, silence: 1600, withoutSpeech: 8000, longest: 30_000 };
const minSpeechLevel = 0.028;

/** Returns a function that takes each measured level and tells whether the utterance is over. */
export function createEndOfSpeechDetector(): (level: number, elapsedMs: number) => boolean {
  let noiseFloor = 0.015;
  let lastVoiceMs: number | null = null;
  return (level, elapsedMs) => {
    const isVoice =
      elapsedMs > timesMs.warmUp && level > Math.max(minSpeechLevel, 2.2 * noiseFloor);
    if (isVoice) lastVoiceMs = elapsedMs;
    else noiseFloor = 0.95 * noiseFloor + 0.05 * level;
    const endMs = lastVoiceMs === null ? timesMs.withoutSpeech : lastVoiceMs + timesMs.silence;
    return elapsedMs >= Math.min(endMs, timesMs.longest);
  };
}

const frameMs = 16;

/** Calls back when the user has stopped speaking. The returned function stops watching. */
export function watchForSilence(microphone: MediaStream, onSilence: () => void): () => void {
  const context = new AudioContext();
  context.resume().catch(() => {});
  const analyser = new AnalyserNode(context, { fftSize: 1024 });
  context.createMediaStreamSource(microphone).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  const isOver = createEndOfSpeechDetector();
  const startedAt = performance.now();

  // Not by animation frames: they stop while the window is covered, and the call would hang.
  const timer = setInterval(() => {
    analyser.getFloatTimeDomainData(samples);
    let squares = 0;
    for (const sample of samples) squares += sample * sample;
    if (isOver(Math.sqrt(squares / samples.length), performance.now() - startedAt)) onSilence();
  }, frameMs);

  return () => {
    clearInterval(timer);
    void context.close();
  };
}
