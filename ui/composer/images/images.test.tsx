/*
 * Browser tests for image generation in the composer, from the dialog through the strip to the
 * message that carries the images. They run against a test host whose machines publish jobs and
 * record the intents that the interface sends. The helper opens a chat with the given jobs, and
 * each test then acts as the user and checks both the page and what reached the host.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { cleanup } from "vitest-browser-react";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import type { ImageGenerationJob } from "#bridge/shared/machines/image-generation.ts";
import { button, ComposerHost, type } from "../test-support/test-composer.tsx";

/**
 * The key of a job serves as its id, its prompt and the stem of its file name: "second" becomes
 * second.png. A job without a status is a finished one with a result, while one that names its
 * status gets no result. The given fields are spread last, so even an explicit undefined replaces
 * a default, as the library job below uses for its chat id.
 */
async function openWithJobs(jobs: Record<string, Partial<ImageGenerationJob>> = {}) {
  const host = new ComposerHost();
  const { chatId } = await host.openChat();
  const app = { appId: host.app.id, appName: "shop" };
  host.machines.publishImageJobs(
    Object.entries(jobs).map(([id, job]) => ({
      id,
      requestId: `request of ${id}`,
      startedAt: 0,
      prompt: id,
      themeMode: "3d-clay",
      targetAppId: app.appId,
      targetAppName: app.appName,
      chatId,
      status: "success",
      ...(!job.status && { result: { fileName: `${id}.png`, ...app } }),
      activeInvocationRef: null,
      ...job,
    })),
  );
  return host;
}

test("the dialog says what is missing, stores the typed model, and stays open when the host refuses a job", async () => {
  const host = await openWithJobs();
  const { machines, app } = host;
  host.answer(languageModelContracts.getProviders, () => [
    { id: "openai", name: "OpenAI", type: "cloud" as const, generatesImages: true },
  ]);
  await button("More actions").click();
  await page.getByText("Generate Image").click();
  // The dialog shows one missing thing at a time, so these checks follow the order in which the
  // form is filled in.
  const says = (text: string) => expect.element(page.getByText(text)).toBeVisible();
  await says("Choose an image model");
  await page.getByRole("combobox", { name: "Image provider" }).click();
  await page.getByRole("option", { name: "OpenAI" }).click();
  await says("Enter the image model's id");
  await page.getByLabelText("Image model id").fill("gpt-image-1");
  await says("Enter a prompt to generate");
  const prompt = page.getByRole("textbox", { name: "Prompt" });
  // One character over the limit, to test the boundary itself.
  await prompt.fill("a".repeat(2001));
  await says("2,001 of 2,000 characters");
  await expect.element(button("Generate")).toBeDisabled();
  // The spaces around the prompt are there to show that it is trimmed: the job below expects "A
  // fox".
  await prompt.fill(" A fox ");
  await page.getByRole("radio", { name: /Isometric/ }).click();

  // The first attempt is refused. The dialog must stay open with the reason, yet the typed model
  // is already stored in the settings.
  machines.answer = () => ({ kind: "rejected", reason: "host-disposing" });
  await button("Generate").click();
  await expect.element(page.getByText(/temporarily unavailable/)).toBeVisible();
  await expect
    .poll(() => host.settings.selectedImageModel)
    .toEqual({ provider: "openai", name: "gpt-image-1" });
  machines.answer = () => ({ kind: "applied" });
  await button("Generate").click();
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();

  const job = { prompt: "A fox", themeMode: "isometric-illustration", targetAppId: app.id };
  // The refused attempt was recorded as well, so the accepted job is the second intent.
  expect((await machines.intents("SUBMIT", 2))[1]).toMatchObject({
    job: { ...job, source: "chat", chatId: expect.any(Number) },
  });

  // A prompt that was accepted must not reappear when the dialog is opened again.
  await button("More actions").click();
  await page.getByText("Generate Image").click();
  await expect.element(prompt).toHaveValue("");
});

test("only this chat's finished images for its app go with a message, and each goes once, also after a reload", async () => {
  // Just "a b" and "second" qualify. The others each fail one condition: cancelled too late, no
  // chat, another chat, another app, or not finished.
  const { machines } = await openWithJobs({
    "a b": {},
    late: { lateAfterCancel: true },
    library: { chatId: undefined },
    "other chat": { chatId: 999 },
    foreign: { targetAppId: 999 },
    second: {},
    slow: { status: "pending" },
  });
  await expect.element(page.getByText("second.png")).toBeVisible();
  // The second Enter meets an emptied composer and adds no turn. "again" goes out without images,
  // because the first message has used them up.
  await type("hello{Enter}{Enter}again{Enter}");
  await expect.element(page.getByText(/not ready yet/).first()).toBeVisible();
  // The space in the file name arrives encoded as %20, which keeps the space between two mentions
  // unambiguous.
  expect((await machines.turns(2)).map(({ prompt }) => prompt)).toEqual([
    "hello\n@media:a%20b.png @media:second.png",
    "again",
  ]);

  // Mounting anew stands in for a reload. The third image is awaited first, since the absence of
  // the second proves nothing until the strip is on screen.
  await cleanup();
  await openWithJobs({ second: {}, third: {} });
  await expect.element(page.getByText("third.png")).toBeVisible();
  await expect.element(page.getByText("second.png")).not.toBeInTheDocument();
});

test("a pending job can be cancelled and a failed one retried", async () => {
  const activeInvocationRef = {
    kind: "image-generation",
    entityKey: "slow",
    operationId: "1",
  } as const;
  const { machines } = await openWithJobs({
    slow: { status: "pending", activeInvocationRef },
    broken: { status: "error", error: "Quota used up" },
  });
  // The cancel request must carry the reference of the running invocation, not just the job's id.
  await button("Cancel generation").click();
  expect(await machines.intents("CANCEL_REQUESTED")).toMatchObject([{ activeInvocationRef }]);
  await button("Retry generation").click();
  expect(await machines.intents("SUBMIT")).toMatchObject([
    { job: { prompt: "broken", themeMode: "3d-clay" } },
  ]);
  // Both chips are gone by now, one by the cancel and one by the accepted retry, and an empty
  // strip removes its list.
  await expect
    .element(page.getByRole("list", { name: "Generated images" }))
    .not.toBeInTheDocument();
});
