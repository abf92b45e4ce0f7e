import type { ModelSelection } from "../settings-record.ts";

/** The name of a model that is in no catalog. Ollama's "deepseek-r1:latest" becomes "Deepseek R 1". */
export function localModelName({
  provider,
  name,
}: Pick<ModelSelection, "provider" | "name">): string {
  if (provider !== "ollama") return name;
  return name
    .replace(/:.*/, "")
    .replaceAll("-", " ")
    .replace(/\d+/, " $& ")
    .replaceAll(/(?<=^| )./g, (first) => first.toUpperCase())
    .trim();
}
