/** A replay turns down what the page asks in a box of the browser, unless it is told to accept. */
export function watchQuestions(onAccept: (answer?: string) => void): void {
  const { confirm, prompt } = window;
  window.confirm = (question) => {
    const isAccepted = confirm.call(window, question);
    if (isAccepted) onAccept();
    return isAccepted;
  };
  window.prompt = (question, suggestion) => {
    const answer = prompt.call(window, question, suggestion);
    if (answer !== null) onAccept(answer);
    return answer;
  };
}
