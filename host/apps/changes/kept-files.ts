import type { KeepFiles } from "#host/git/index.ts";
import { keepCopies } from "./kept-copies.ts";

/** Keeps what a git step replaces in a folder, and tells the user where. */
export function keepFilesOf(folder: string) {
  const names = new Set<string>();
  const places: string[] = [];
  const keepFiles: KeepFiles = async (files, options) => {
    const place = await keepCopies(folder, files, options);
    if (place !== null) places.push(place);
    for (const file of files) names.add(file);
  };
  const note = () => {
    if (places.length === 0) return null;
    const some = [...names].slice(0, 5).join(", ") + (names.size > 5 ? ", ..." : "");
    return `Changes in ${some} were replaced. They are kept in the folder ${places.join(" and ")}`;
  };
  return { keepFiles, note, place: () => places[0] ?? null };
}
