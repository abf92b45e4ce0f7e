/** A part of a model's name, and US dollars per million input and output tokens. */
const modelPriceTable: [fragment: string, input: number, output: number][] = [
  ["gpt-4.1-nano", 0.1, 0.4],
  ["gpt-4.1-mini", 0.4, 1.6],
  ["gpt-4o-mini", 0.15, 0.6],
  ["gpt-4.1", 2, 8],
  ["gpt-4o", 2.5, 10],
  ["o4-mini", 1.1, 4.4],
  ["o3-mini", 1.1, 4.4],
  ["o3", 2, 8],
  ["claude-opus", 15, 75],
  ["claude-sonnet", 3, 15],
  ["claude-haiku", 0.8, 4],
  ["gemini-2.5-flash", 0.3, 2.5],
  ["gemini-2.0-flash", 0.1, 0.4],
  ["gemini-flash", 0.3, 2.5],
  ["gemini-2.5-pro", 1.25, 10],
  ["gemini-pro", 1.25, 5],
  ["deepseek-reasoner", 0.55, 2.19],
  ["deepseek-chat", 0.27, 1.1],
  ["deepseek", 0.27, 1.1],
  ["grok-3-mini", 0.3, 0.5],
  ["grok-3", 3, 15],
  ["grok-2", 2, 10],
];

/** By the most specific row that matches the name; null for an unknown model. */
export function estimateModelCostUsd(
  modelName: string,
  inputTokens: number,
  outputTokens: number,
): number | null {
  const name = modelName.toLowerCase();
  const [row] = modelPriceTable
    .filter(([fragment]) => name.includes(fragment))
    .toSorted(([a], [b]) => b.length - a.length);
  if (!row) return null;
  const [, inputPrice, outputPrice] = row;
  return roundUsd((inputTokens * inputPrice + outputTokens * outputPrice) / 1_000_000);
}

export function roundUsd(amount: number): number {
  return Math.round(amount * 10_000) / 10_000;
}
