/*
 * Writes the whole text of a file, new or existing, as one recorded change. A file that was
 * deleted is put back first, changes the model has not seen are merged into its text, and several
 * checks may then refuse the result. What the answer tells about the earlier state is gathered
 * before the write, because it can't be found out afterwards. Last come the notes on what the
 * model now knows and the remarks for it.
 */
import { join } from "node:path";
import { z } from "zod";
import { findApp } from "#host/apps/app-records.ts";
import { keepBytes } from "#host/apps/changes/contents.ts";
import { changeRecordedFile } from "#host/apps/changes/record.ts";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { csvMarkNote, withCsvMark } from "#host/apps/files/csv-mark.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { withoutWrapping } from "#bridge/shared/response-tags/file-text.ts";
import { locateFile } from "#host/chat/applier/locate.ts";
import {
  describeMissingRows,
  findObjection,
  isPartOfText,
} from "#host/chat/applier/omitted-code.ts";
import { addUnseenChanges } from "#host/chat/known-files/replaced-texts.ts";
import { describeUnseenText } from "#host/chat/known-files/unseen-text.ts";
import { putBackDeleted, writeModelText } from "#host/chat/applier/write-text.ts";
import { assertKeepsMission } from "../../missions/guard-ledger.ts";
import { defineTool, ToolFailure } from "../../tool-set/tool.ts";
import { noteOwnFile } from "../app/obeyed-files.ts";
import { changeFiles } from "./change-files.ts";
import { findNamesake } from "./namesake.ts";
import { findOldEncoding } from "./old-encoding.ts";

export const writeFileTool = defineTool({
  name: "write_file",
  effect: "edits",
  isEssential: true,
  summary: "Overwrite a file's entire contents, or create a new file.",
  description: "Create a file, or replace all of one that you have read.",
  input: z.object({
    file_path: z.string(),
    content: z.string(),
  }),
  scopedPaths: ({ file_path }) => [file_path],
  failure: ({ file_path = "file" }) => `Error writing ${file_path}`,
  run: ({ file_path, content }, call) =>
    changeFiles(call, async (folder) => {
      const { relativePath } = await locateFile(folder, file_path);
      // Done before the checks, so that they compare the new text with the file that was deleted.
      // A refusal then leaves that file in place, which is why its message has to say so.
      const isBack = await putBackDeleted(call.knownFiles, folder, relativePath);
      const own = { path: relativePath, written: withoutWrapping(content, relativePath) };
      return changeRecordedFile(folder, relativePath, async (options) => {
        // From here two texts are in play: `own.written` is what the model sent, without wrapping,
        // and `written` also holds the changes of others. The checks and the write use the second.
        const merged = await addUnseenChanges(call.knownFiles, folder, own);
        const written = merged?.text ?? own.written;
        await assertKeepsMission(folder, relativePath, written);
        const text = { path: relativePath, written };
        // A file that doesn't exist or has no readable text counts as empty.
        const before = (await findTextForPrompt(folder, relativePath)) ?? "";
        // The first objection wins, and the later checks are not run. The last one gives false
        // when there is nothing to say.
        const refusal =
          (await describeUnseenText(call.knownFiles, folder, text)) ??
          (await findObjection(folder, text))?.problem ??
          (isPartOfText(relativePath, before, written) &&
            `Nothing was written: most lines of ${relativePath} would be gone. Add or change single ones with search_replace, or write all of the text. If the user wants the others gone, empty the file first.`);
        if (refusal)
          throw new ToolFailure(isBack ? `${refusal} The file that you deleted is back.` : refusal);
        const place = join(folder, relativePath);
        // Has to be asked before the write, after which the file would be found in any case.
        const isNew = !findEntrySync(place);
        const loss = describeMissingRows(relativePath, before, written);
        const namesake = isNew && (await findNamesake(folder, relativePath));
        // A namesake is the likelier explanation and is told first. Otherwise a new file at a path
        // whose text is known means that the earlier one has gone.
        const beside = namesake
          ? `It is a new file: ${namesake} is still there, as it was.`
          : isNew &&
            call.knownFiles.texts[relativePath] &&
            "It is a new file: the one that you knew has been moved or deleted. Look whether your changes belong elsewhere now.";
        // Kept apart from `written`, so that the comparison below can tell whether a mark was
        // added. The byte count in the answer is that of the text without it.
        const marked = withCsvMark(call.appId, { path: relativePath, content: written, before });
        const newEncoding = await writeModelText(folder, relativePath, marked, options);
        // The model makes its next text of its own one, and not of what was added to that.
        if (merged) call.knownFiles.learn(relativePath, await keepBytes(Buffer.from(own.written)));
        if (isNew) await noteOwnFile(place);
        // Only a new CSV file in an app of type "chat" is checked for its commas, and only then is
        // the module for it loaded.
        const isList =
          isNew && /\.csv$/i.test(relativePath) && findApp(call.appId)?.type === "chat";
        const commas = isList && (await import("./csv-fields.ts")).describeCommas(written);
        // After a merge, the model's own text has been learned above, so there is "nothing new" to
        // learn from the file. Remarks that don't apply are false, empty or undefined, and the
        // filter drops them.
        return {
          paths: [relativePath],
          knows: merged ? "nothing new" : "the text",
          result: [
            `Wrote ${relativePath} (${Buffer.byteLength(written)} bytes).`,
            beside,
            loss,
            marked !== written && csvMarkNote,
            commas,
            newEncoding ?? (await findOldEncoding(folder, relativePath)),
            merged?.note,
          ]
            .filter(Boolean)
            .join(" "),
        };
      });
    }),
});
