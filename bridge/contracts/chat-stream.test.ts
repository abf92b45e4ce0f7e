/*
 * Checks the limits of a chat turn by parsing requests with the stream contract's input schema.
 * Each case overrides parts of a minimal valid request and compares the issues that come back,
 * first at the limits and then just beyond them.
 */
import { expect, test } from "vitest";
import { chatStreamContract } from "./chat-stream.ts";
import { type EncodedAttachment } from "#bridge/shared/chat-turns/request.ts";

const mebibyte = 1024 * 1024;
const attachment = (data: string, name = "a.png"): EncodedAttachment => ({
  name,
  type: "image/png",
  data,
  attachmentType: "chat-context",
});
/**
 * Base64 writes 3 bytes as 4 characters. Nine MiB are 9,437,184 bytes, hence 3,145,728 groups and
 * 12,582,912 characters; rounding up keeps the groups whole where the size isn't divisible by 3.
 */
const attachmentOf = (mebibytes: number) =>
  attachment(`data:;base64,${"A".repeat(Math.ceil((mebibytes * mebibyte) / 3) * 4)}`);
const component = { id: "a", name: "a", relativePath: "a", lineNumber: 1, columnNumber: 1 };

/**
 * Gives undefined, not an empty list, when the request is accepted. A nested path is joined with
 * dots, as in `attachments.1.data`.
 */
const issuesOf = (request: object) =>
  chatStreamContract.input
    .safeParse({ chatId: 1, prompt: "", ...request })
    .error?.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);

test("a turn may reach its limits", () => {
  const request = {
    prompt: "a".repeat(1_048_576),
    attachments: Array.from({ length: 10 }, () => attachmentOf(1)),
    selectedComponents: Array.from({ length: 256 }, () => component),
  };
  expect(issuesOf(request)).toBeUndefined();
});

// One issue each: the message becomes one line of the error that the user reads.
test.each<[string, object, string]>([
  [
    "more attachments than allowed, whatever they hold",
    { attachments: Array.from({ length: 11 }, () => ({})) },
    "attachments: You can attach up to 10 files at a time.",
  ],
  [
    "an attachment that is no data URL",
    { attachments: [attachmentOf(1), attachment("hello")] },
    'attachments.1.data: "a.png" is not a valid base64 attachment.',
  ],
  [
    "attachments that are too large together",
    { attachments: [attachmentOf(9), attachmentOf(9), attachmentOf(9)] },
    "attachments: Attachments total 27 MiB. The combined limit is 25 MiB.",
  ],
])("a turn with %s is refused", (_, request, issue) => {
  // Comparing the whole list also fails on a second issue, so the eleven empty objects must yield
  // the count message alone.
  expect(issuesOf(request)).toEqual([issue]);
});

test.each<[string, object]>([
  ["prompt", { prompt: "a".repeat(1_048_577) }],
  ["selectedComponents", { selectedComponents: Array.from({ length: 257 }, () => component) }],
  ["attachments", { attachments: "a.png" }],
  ["intentId", { intentId: "" }],
])("a turn with a bad value of %s is refused", (key, request) => {
  // The colon after the key pins the issue to the field itself, not to something nested in it; the
  // wording is left open.
  expect(issuesOf(request)).toEqual([expect.stringMatching(`^${key}: `)]);
});
