/*
 * Pins down the payload text and hash of a turn, which intents the codec lets through, and what a
 * projected snapshot contains. The fixtures are shared between tests, which spread them into new
 * objects and leave the originals alone. The hash tests depend on the exact members of the turn
 * fixture, so a change there calls for a new expected hash.
 */
import { expect, test } from "vitest";
import {
  chatStreamIntentSchema,
  chatStreamSnapshotSchema,
  idleChatStreamState,
  projectChatStreamSnapshot,
} from "./chat-stream.ts";
import {
  canonicalChatTurnPayload,
  type ChatTurnPayload,
  chatTurnIntentSchema,
  hashChatTurnPayload,
} from "./intent.ts";

const turn: ChatTurnPayload = { schemaVersion: 1, intentId: "t1", chatId: 7, prompt: "hi" };
const component = {
  id: "c",
  name: "Button",
  relativePath: "src/b",
  lineNumber: 1,
  columnNumber: 2,
};
const attachment = (name: string) => ({
  name,
  type: "text/plain",
  data: "data:text/plain;base64,aGk=",
  attachmentType: "chat-context" as const,
});

test("the payload text has a fixed order and leaves out what is absent", () => {
  // Taking the id out and adding it last gives the component another order than the expected text
  // has.
  const { id, ...rest } = component;
  // The members are shuffled here too. The prompt mixes a letter that stays as it is with a quote,
  // a line break, a control character and a lone surrogate, which JSON.stringify escapes.
  const text = canonicalChatTurnPayload({
    prompt: 'é "\n\u0001\ud800',
    selectedComponents: [{ ...rest, id }],
    owner: { handoffId: "h", kind: "plan-handoff" },
    requestedChatMode: null,
    chatId: 7,
    schemaVersion: 1,
    intentId: "t1",
  });
  expect(text).toBe(
    '{"schemaVersion":1,"intentId":"t1","chatId":7,' +
      String.raw`"prompt":"é \"\n\u0001\ud800",` +
      '"selectedComponents":[{"id":"c","name":"Button","relativePath":"src/b","lineNumber":1,"columnNumber":2}],' +
      '"requestedChatMode":null,"owner":{"kind":"plan-handoff","handoffId":"h"}}',
  );
});

test("the hash seals the payload, and nothing else", async () => {
  // The SHA-256 of {"schemaVersion":1,"intentId":"t1","chatId":7,"prompt":"hi"}.
  const sealed = "e07e5c7748b6a18cbe067f2618712ed557ca6d39f48d73c694776511969a30b3";
  // Neither member is in the list of payload members, so the hash must equal that of the bare
  // turn.
  const unsealed = { originWindowSessionId: "w", streamId: 3 };
  expect(await hashChatTurnPayload({ ...turn, ...unsealed })).toBe(sealed);
  const files = [attachment("a"), attachment("b")];
  // False and null must differ from an absent member, and the order of attachments counts. Two
  // equal hashes would make the set smaller than the list.
  const hashes = await Promise.all(
    [
      turn,
      { ...turn, redo: false },
      { ...turn, requestedChatMode: null },
      { ...turn, attachments: files },
      { ...turn, attachments: files.toReversed() },
    ].map(hashChatTurnPayload),
  );
  expect(new Set(hashes).size).toBe(hashes.length);
});

/**
 * The codec checks only the form of the hash, 64 lowercase hex digits, and does not compare it
 * with the payload.
 */
const intent = { ...turn, payloadHash: "0".repeat(64) };
const queueEdit = { expectedQueueRevision: 0, mutationId: "m" };

// Unknown members are treated in two ways: the schema of a turn drops them and passes, while the
// strict schema of a queue edit refuses them.
test.each<[string, object, boolean]>([
  ["a turn", { type: "SUBMIT", intent }, true],
  ["a turn with an unknown member", { type: "SUBMIT", intent: { ...intent, more: 1 } }, true],
  [
    "a hash in capitals",
    { type: "SUBMIT", intent: { ...intent, payloadHash: "A".repeat(64) } },
    false,
  ],
  ["an empty error", { type: "REPORT_ERROR", error: "" }, false],
  ["a queue edit", { type: "PAUSE_QUEUE", ...queueEdit }, true],
  ["a queue edit with an unknown member", { type: "PAUSE_QUEUE", ...queueEdit, more: 1 }, false],
])("%s passes the codec: %s", (_, value, passes) => {
  expect(chatStreamIntentSchema.safeParse(value).success).toBe(passes);
});

test("a turn names its own chat", () => {
  // The turn belongs to chat 7, so an entityKey of 8 must be reported at that very member.
  const invocationRef = { kind: "chat-stream", entityKey: 8, operationId: "o" };
  const result = chatTurnIntentSchema.safeParse({ ...intent, invocationRef });
  expect(result.error?.issues).toMatchObject([
    { message: "Invocation must belong to the routed chat", path: ["invocationRef", "entityKey"] },
  ]);
});

test.each([
  ["admitting", true],
  ["streaming", true],
  ["cancelling", false],
  ["finalizing", false],
] as const)("a turn that is %s can be cancelled: %s", (phase, canCancel) => {
  const snapshot = projectChatStreamSnapshot({ ...idleChatStreamState, phase }, 7, 3);
  // Parsing with the strict schema proves that no internal member, such as pendingQueueMutationId,
  // slips into the projection.
  expect(chatStreamSnapshotSchema.parse(snapshot)).toEqual(snapshot);
  expect(snapshot).toMatchObject({ revision: 3, capabilities: { canCancel, canSubmit: true } });
});
