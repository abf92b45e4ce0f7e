/*
 * Fetches a generated image and saves it in the target app, with cancellation possible at each
 * stage. A request is checked first, then registered as active, then fetched without a lock, and
 * saved under the lock of the app. Active generations are cancelled through their abort
 * controller. A cancellation that finds no active generation leaves a tombstone, which makes a
 * later start with that id fail.
 */
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { ImageGenerationResult } from "#bridge/shared/machines/image-generation.ts";
import { findApp, folderForWrites } from "#host/apps/app-records.ts";
import { nextMediaTimestamp, saveMediaFile } from "#host/apps/files/save-media-file.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import type { AppOperationGate } from "#host/apps/operation-gate.ts";
import { assertNotRecording } from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import { removeProjectEntry } from "#host/base/project-folder.ts";
import { withTimeLimit } from "#host/base/time-limit.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { cancellation, throwIfImageGenerationAborted } from "./cancellation.ts";
import { fetchImage } from "./fetch-image.ts";
import type { GenerationParams } from "./state.ts";
import { styledPrompt } from "./styles.ts";

const logger = createLogger("image_generation_service");

const maxTombstones = 128;
const settleLimitMs = 1000;
const saveAction = "save a generated image";

export interface ImageGenerationRequest extends GenerationParams {
  requestId: string;
}

/**
 * The settlement is the same promise that generate returns, with the removal from the active map
 * already included.
 */
interface Generation {
  controller: AbortController;
  settlement: Promise<unknown>;
}

/** Runs jobs: fetches an image and saves it in the media folder of its app. */
export class ImageGenerationService {
  readonly #gate: AppOperationGate;
  /** By request id. */
  readonly #active = new Map<string, Generation>();
  /** The requests that were cancelled before they started, oldest first. */
  readonly #tombstones = new Set<string>();

  constructor(gate: AppOperationGate) {
    this.#gate = gate;
  }

  /** Throws unless the app exists and is not being deleted. */
  requireTargetApp(appId: number): AppRecord {
    // The gate is asked before the lookup, so an app that is being deleted is refused even while
    // its record still exists.
    this.#gate.assertAcceptingOperations(appId);
    const app = findApp(appId);
    if (!app) throw new VelkrinStudioError("Target app not found", ErrorKind.NotFound);
    return app;
  }

  async generate(request: ImageGenerationRequest): Promise<ImageGenerationResult> {
    const { requestId, targetAppId } = request;
    // The picture costs money.
    folderForWrites(this.requireTargetApp(targetAppId));
    // Deleting reports whether the id was there, so a tombstone stops one start and is used up by
    // it.
    if (this.#tombstones.delete(requestId)) throw cancellation();
    assertNotRecording(targetAppId, saveAction);
    // No await lies between this check and the entry in the map below, so two calls with one id
    // can't both pass.
    if (this.#active.has(requestId)) {
      const message = "Image generation invocation is already active";
      throw new VelkrinStudioError(message, ErrorKind.Conflict);
    }
    const controller = new AbortController();
    // The cleanup runs asynchronously, even when the execution fails at once, so it comes after
    // the entry has been set and can't leave a stale one behind.
    const settlement = this.#execute(request, controller.signal).finally(() =>
      this.#active.delete(requestId),
    );
    this.#active.set(requestId, { controller, settlement });
    return settlement;
  }

  /** Aborts the generation, or makes it fail when it starts. */
  cancel(requestId: string): void {
    const generation = this.#active.get(requestId);
    if (generation) {
      logger.info(`Image generation cancellation requested: ${requestId}`);
      generation.controller.abort();
      return;
    }
    this.#tombstones.add(requestId);
    // A set keeps insertion order, so its first element is the oldest. With a limit of 128, adding
    // a 129th id drops the first.
    const [oldest] = this.#tombstones;
    if (oldest && this.#tombstones.size > maxTombstones) this.#tombstones.delete(oldest);
  }

  /** Waits for the aborted generations, but not long enough to hold up a quit. */
  async cancelAndSettleAll(): Promise<void> {
    // The list is copied first, because generations remove themselves from the map as they settle.
    const generations = [...this.#active.values()];
    for (const { controller } of generations) controller.abort();
    const settled = Promise.allSettled(generations.map(({ settlement }) => settlement));
    // allSettled doesn't reject, so the catch concerns the time limit: after 1000 ms the method
    // goes on without the remaining generations.
    await withTimeLimit(settled, settleLimitMs).catch(() => {});
    this.#tombstones.clear();
  }

  async #execute(request: ImageGenerationRequest, signal: AbortSignal) {
    const { requestId, targetAppId: appId } = request;
    // The fetch happens before the coordinator is entered, so a slow provider doesn't block other
    // media work on the app.
    const image = await fetchImage({ requestId, prompt: styledPrompt(request), signal });
    // Spares a cancelled request the wait for the lock. The save checks again, since an abort can
    // also come during that wait.
    throwIfImageGenerationAborted(signal);
    return appOperationCoordinator.run(
      {
        appId,
        operation: "save-generated-image",
        resources: [readResourceClaim("app-path"), "media", "files"],
        refuseWhenRecording: saveAction,
      },
      () => this.#save(request, image, signal),
    );
  }

  async #save(
    { targetAppId, prompt }: ImageGenerationRequest,
    image: Buffer,
    signal: AbortSignal,
  ): Promise<ImageGenerationResult> {
    throwIfImageGenerationAborted(signal);
    // Read again: the app may have been renamed or moved meanwhile.
    const app = this.requireTargetApp(targetAppId);
    const fileName = `generated_${slugOf(prompt)}_${nextMediaTimestamp()}.png`;
    const folder = folderForWrites(app);
    const { relativePath } = await saveMediaFile(folder, fileName, image);
    // An abort during the write can't stop it any more, so the file is removed and the caller sees
    // a cancellation instead of a result.
    if (signal.aborted) {
      await removeProjectEntry(folder, relativePath);
      throw cancellation();
    }
    logger.info(`Generated image saved: ${relativePath}`);
    return { fileName, appId: app.id, appName: app.name };
  }
}

function slugOf(prompt: string): string {
  // Takes runs of ASCII letters and digits from the first 30 characters, which may cut a word: "A
  // watercolor of a fox in the snow" gives "a_watercolor_of_a_fox_in_the_s". A prompt without such
  // characters has no match and gives "image".
  const words = prompt.slice(0, 30).match(/[A-Za-z0-9]+/g);
  return words?.join("_").toLowerCase() ?? "image";
}
