/*
 * Checks uploads to signed addresses with a fake in place of the network call. The fake records
 * its arguments and returns whatever `response` holds at that moment.
 */
import { expect, test } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { registerUploadHandlers } from "./signed-url-upload.ts";

const sent: unknown[] = [];
let response = new Response();
registerUploadHandlers(async (...request) => {
  sent.push(request);
  return response;
});

const upload = (url: string, contentType = "application/json") =>
  new TestWindow().request(systemContracts.uploadToSignedUrl, { url, contentType, data: { a: 1 } });

test("a document goes out as JSON, to secure addresses only", async () => {
  await expect(upload("http://store.test/a")).rejects.toThrow("Invalid signed URL provided");
  await expect(upload("https://store.test/a", "")).rejects.toThrow("Invalid content type provided");
  await upload("https://store.test/a?signature=b");
  // The one entry shows that both refused uploads stopped before sending, and that the address
  // kept its query, signature included.
  expect(sent).toEqual([
    [
      "https://store.test/a?signature=b",
      { method: "PUT", headers: { "Content-Type": "application/json" }, body: '{"a":1}' },
    ],
  ]);
  // An answer outside the 2xx range must become an error with its status and text.
  response = new Response(null, { status: 403, statusText: "Forbidden" });
  await expect(upload("https://store.test/a")).rejects.toThrow(
    "Upload failed with status 403: Forbidden",
  );
});
