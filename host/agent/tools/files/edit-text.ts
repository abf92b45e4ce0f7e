/*
 * Edits part of a text file in a fixed order: read, edit, check, write, and then describe the
 * outcome. Everything that can refuse the edit throws before the write, so a refused edit leaves
 * the file as it was. The caller supplies the edit itself as a function, and the recording around
 * it supplies the options for the write.
 */
import type { BlockResult } from "#bridge/shared/response-tags/search-replace.ts";
import { changeRecordedFile } from "#host/apps/changes/record.ts";
import { editShownText } from "#host/chat/applier/edit-shown-text.ts";
import { locateFile } from "#host/chat/applier/locate.ts";
import { describeGap } from "#host/chat/applier/omitted-code.ts";
import { csvMarkNote, withCsvMark } from "#host/apps/files/csv-mark.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { assertKeepsMission } from "../../missions/guard-ledger.ts";
import { ToolFailure } from "../../tool-set/tool.ts";
import { findNamesake } from "./namesake.ts";

/**
 * Changes a part of a file, to be called within `changeFiles`. `edit` receives the text as a model is
 * shown it, without secrets; these stay in the file. Returns what to tell the model.
 */
export async function editText(
  appId: number,
  folder: string,
  path: string,
  edit: (shown: string) => BlockResult,
  failure = "Nothing was changed: ",
) {
  const { relativePath } = await locateFile(folder, path);
  return changeRecordedFile(folder, relativePath, async (options) => {
    const text = await readProjectText(folder, relativePath);
    // Only null means that there is no file; an empty one goes on to the edit.
    if (text === null) {
      const namesake = await findNamesake(folder, relativePath);
      const hint = namesake ? `, but ${namesake} does` : "";
      throw new ToolFailure(`File does not exist: ${path}${hint}`);
    }
    const result = editShownText(relativePath, text, edit);
    if (!result.success) throw new ToolFailure(failure + result.error);
    await assertKeepsMission(folder, relativePath, result.content);
    const edited = { path: relativePath, content: result.content, before: text };
    const content = withCsvMark(appId, edited);
    const { newEncoding } = await writeProjectFile(folder, relativePath, content, options);
    // Compares with the text before the CSV mark, so that the mark can't pass for a part of the
    // model's edit.
    const gap = describeGap(relativePath, text, result.content);
    // False when the mark has changed nothing, and then left out of the message.
    const note = content !== result.content && csvMarkNote;
    const done = [`Applied edit to ${relativePath}.`, gap, note, newEncoding]
      .filter(Boolean)
      .join(" ");
    return { path: relativePath, done };
  });
}
