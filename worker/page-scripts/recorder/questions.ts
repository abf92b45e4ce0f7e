/*
 * Wraps the window's alert, confirm and prompt: the browser's own box still opens, and once it has
 * closed the outcome goes to the callback before the page gets its value.
 */
import type { RecordedAction } from "#bridge/shared/recorder/records.ts";
import { withoutSecret } from "./secrets.ts";

/** Reports how the user answers what the page asks in a box of the browser. */
export function watchQuestions(onAnswer: (action: RecordedAction) => void): void {
  const { alert, confirm, prompt } = window;
  window.alert = (...message) => {
    alert.apply(window, message);
    onAnswer({ kind: "dismiss" });
  };
  window.confirm = (question) => {
    const isAccepted = confirm.call(window, question);
    onAnswer({ kind: isAccepted ? "accept" : "dismiss" });
    return isAccepted;
  };
  window.prompt = (question, suggestion) => {
    const answer = prompt.call(window, question, suggestion);
    // An empty answer still counts as accepted; null alone means dismissed.
    onAnswer(
      answer === null
        ? { kind: "dismiss" }
        : { kind: "accept", answer: withoutSecret(String(question), answer) },
    );
    return answer;
  };
}
