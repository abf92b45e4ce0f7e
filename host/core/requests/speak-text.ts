/*
 * Forwards requests to speak a text, or to stop, to the `SystemSpeech` passed in; what its methods
 * return becomes the handler's result.
 */
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { SystemSpeech } from "../speech.ts";

export function registerSpeechHandlers(speech: SystemSpeech): void {
  registerContractHandler(systemContracts.speakText, (_event, { text, language }) =>
    speech.speakWithSystemEngine(text, language),
  );
  registerContractHandler(systemContracts.stopSpeaking, () => speech.stopSpeaking());
}
