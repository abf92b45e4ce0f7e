/*
 * Builds the complete HTML page of a message box along with the window size that suits it. The
 * texts are escaped before they enter the markup, each button carries its index as its value, and
 * a click or Escape passes that index to answer, which whoever shows the page has to provide. The
 * height is estimated from the length of the texts, because nothing is laid out at this point.
 */
import { escapeHtml } from "#host/base/escape-html.ts";

interface MessageBox {
  message: string;
  detail?: string | undefined;
  /**
   * The order counts: the index is the answer, and the footer's row-reverse puts the first button
   * at the right.
   */
  buttons: string[];
  /** The button that Enter presses; Escape presses the last one. */
  defaultId: number;
}

/**
 * The line lengths passed to linesOf are estimates for this width, so change them together.
 */
const width = 440;
/**
 * Longer texts scroll inside main, while the buttons stay in view.
 */
const tallest = 560;

/** The page of a message box, which returns the index of the pressed button. */
export function messageBoxPage(box: MessageBox): { html: string; width: number; height: number } {
  const { message, detail, buttons, defaultId } = box;
  const buttonTags = buttons.map((label, index) => {
    // Enter works through the focus: autofocus puts it on this button, and the browser presses a
    // focused button. An index outside the list leaves no button marked.
    const isDefault = index === defaultId ? " class=default autofocus" : "";
    // The value is text, so answer receives "1" and not the number 1.
    return `<button value="${index}"${isDefault}>${escapeHtml(label)}</button>`;
  });
  const html = `<html lang="en"><meta charset="utf-8"><meta name="color-scheme" content="light dark">
<style>${style}</style>
<main role="alertdialog" aria-labelledby="message" aria-describedby="detail">
  <h1 id="message">${escapeHtml(message)}</h1>
  <p id="detail">${escapeHtml(detail ?? "")}</p>
</main>
<footer>${buttonTags.join("")}</footer>
<script>
  for (const button of document.querySelectorAll("button"))
    button.onclick = () => answer(button.value);
  addEventListener("keydown", ({ key }) => key === "Escape" && answer("${buttons.length - 1}"));
</script>`;
  const height = 150 + 22 * linesOf(message, 48) + 20 * linesOf(detail ?? "", 58);
  return { html, width, height: Math.min(height, tallest) };
}

/** How many lines a text takes when about `length` characters fit into one. */
function linesOf(text: string, length: number): number {
  // Splitting an empty text would give one empty line, so a missing detail is counted as none.
  const lines = text === "" ? [] : text.split("\n");
  // Blank lines inside a text still take up one line: "a\n\nb" counts as 3.
  return lines.reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / length)), 0);
}

// The colours and sizes of the product's own dialogs, whose styles this page cannot load.
const style = `
  :root {
    --surface: light-dark(#ffffff, #232529);
    --text: light-dark(#17181b, #e9eaec);
    --text-2: light-dark(#50535a, #b0b3ba);
    --line: light-dark(#cbcdd1, #3d4046);
    --hover: light-dark(rgba(24, 26, 30, 0.055), rgba(235, 238, 244, 0.06));
    --accent: light-dark(#0a56d1, #7aaeff);
    --accent-hover: light-dark(#0848b0, #9dc4ff);
    --on-accent: light-dark(#ffffff, #0a1426);
  }
  body {
    box-sizing: border-box;
    display: flex;
    flex-direction: column;
    gap: 24px;
    height: 100vh;
    margin: 0;
    padding: 24px;
    background: var(--surface);
    color: var(--text);
    font: 13px/20px "Segoe UI", system-ui, sans-serif;
  }
  main { flex: 1; overflow: auto; overflow-wrap: anywhere; }
  h1, p { white-space: pre-wrap; }
  h1 { margin: 0 0 8px; font-size: 15px; font-weight: 600; line-height: 22px; }
  p { margin: 0; color: var(--text-2); }
  footer { display: flex; flex-flow: row-reverse wrap; gap: 8px; }
  button {
    height: 28px;
    padding: 0 12px;
    border: 1px solid var(--line);
    border-radius: 5px;
    background: transparent;
    color: inherit;
    font: inherit;
    font-weight: 500;
  }
  button:hover { background: var(--hover); }
  .default { border-color: transparent; background: var(--accent); color: var(--on-accent); }
  .default:hover { background: var(--accent-hover); }
  :focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
`;
