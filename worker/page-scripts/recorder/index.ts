import { whenParsed } from "../dom.ts";
import { onRecorderCommands, postToPanel } from "../panel.ts";
import { Recorder } from "./recorder.ts";

/** Only an embedder can set this before the script runs, to drive the recorder with made events. */
const untrustedSwitch = "__VELKRIN_STUDIO_RECORDER_ALLOW_UNTRUSTED__";
const tokenAttribute = "data-velkrin-studio-recorder-token";
const { textContent: text = "", nonce = "" } = document.currentScript ?? {};
const recorder = new Recorder({
  allowUntrusted: Reflect.get(window, untrustedSwitch) === true,
  script: { text: text ?? "", nonce, tokenAttribute },
});
Reflect.deleteProperty(window, untrustedSwitch);

onRecorderCommands(tokenAttribute, {
  "activate-velkrin-studio-recorder": ({ token }) => recorder.activate(token),
  "deactivate-velkrin-studio-recorder": () => recorder.deactivate(),
  // Messages keep their order, so this reply follows every step that was recorded.
  "flush-velkrin-studio-recorder": ({ requestId }) => {
    recorder.settle();
    postToPanel({ type: "velkrin-studio-recorder-flushed", requestId });
  },
});

whenParsed(() => {
  postToPanel({ type: "velkrin-studio-recorder-initialized" });
  console.debug("VelkrinStudio recorder client initialized");
});
