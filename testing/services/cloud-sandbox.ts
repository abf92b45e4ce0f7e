/*
 * Plays a cloud sandbox API in memory. A request to create puts a new sandbox into a map; later
 * requests find it by the id in their path, and the HTTP method with the next segment selects the
 * action. An upload changes the sandbox's files, and a preview reads the same files back, given
 * the current token. Tests can reach each sandbox too, to look at its uploads or to write into its
 * log.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { LocalService } from "./server.ts";

/**
 * Strict objects refuse unknown keys, so a manifest of another shape throws in `upload` before a
 * file has changed.
 */
const manifestSchema = z.strictObject({
  replaceAll: z.boolean(),
  deletedFiles: z.array(z.string()),
  files: z.array(z.strictObject({ path: z.string(), fieldName: z.string() })),
});

export class Sandbox {
  readonly id = randomUUID();
  readonly files = new Map<string, string>();
  /** Oldest first. */
  readonly uploads: z.infer<typeof manifestSchema>[] = [];
  /**
   * A restart replaces it, and previews with the former token then get a 401.
   */
  previewAuthToken = randomUUID();
  /**
   * The log opened last. `writeLog` reaches this one alone.
   */
  #log: ReadableStreamDefaultController<Uint8Array> | undefined;

  get isLogOpen(): boolean {
    return this.#log !== undefined;
  }

  /** Sends raw text of the event stream. */
  writeLog(text: string): void {
    // Text written before a log is open is dropped, not kept for a later reader, so wait for
    // `isLogOpen` first.
    this.#log?.enqueue(Buffer.from(text));
  }

  openLog(): Response {
    // The stream calls `start` within its constructor, so the log counts as open before the
    // response is returned.
    const body = new ReadableStream<Uint8Array>({ start: (log) => void (this.#log = log) });
    return new Response(body, { headers: { "content-type": "text/event-stream" } });
  }

  async upload(form: FormData): Promise<void> {
    const manifest = manifestSchema.parse(JSON.parse(form.get("manifest") as string));
    // The order matters: a path that is both deleted and sent ends up present, and `replaceAll`
    // leaves nothing but the files sent with it.
    if (manifest.replaceAll) this.files.clear();
    for (const path of manifest.deletedFiles) this.files.delete(path);
    for (const { path, fieldName } of manifest.files)
      this.files.set(path, await (form.get(fieldName) as File).text());
    // Comes last, so that `syncRevision` counts an upload once its files are in place.
    this.uploads.push(manifest);
  }

  preview(request: Request, path: string): Response {
    if (request.headers.get("authorization") !== `Bearer ${this.previewAuthToken}`)
      return new Response("Wrong token", { status: 401 });
    const text = this.files.get(path || "index.html");
    const headers = { "content-type": path ? "text/plain" : "text/html" };
    // Compared with undefined, since an empty file is a hit too and gets a 200.
    return new Response(text, { status: text === undefined ? 404 : 200, headers });
  }
}

/** The maker's cloud sandboxes. The preview of one serves the files that it was given. */
export class CloudSandboxService implements LocalService {
  readonly path = "/engine/v1";
  readonly sandboxes = new Map<string, Sandbox>();
  #url = "";

  env(url: string) {
    return { VELKRIN_STUDIO_ENGINE_URL: url };
  }

  async start(url: string): Promise<void> {
    this.#url = url;
  }

  get newest(): Sandbox {
    // A map keeps the order of insertion. Once the newest is deleted, the one created before it
    // takes its place.
    const sandbox = [...this.sandboxes.values()].at(-1);
    if (!sandbox) throw new Error("There is no sandbox.");
    return sandbox;
  }

  async respond(request: Request, path: string): Promise<Response> {
    if (path === "/sandboxes/reconcile") return Response.json({ reconciledSandboxIds: [] });
    if (path === "/sandboxes") {
      const created = new Sandbox();
      this.sandboxes.set(created.id, created);
      return Response.json(this.#describe(created));
    }
    // `/sandboxes/7/preview/src/a.ts` gives the id `7`, the action `preview` and the rest
    // `src/a.ts`.
    const [, , id = "", action = "", ...rest] = path.split("/");
    const sandbox = this.sandboxes.get(id);
    if (!sandbox) return Response.json({ code: "not_found" }, { status: 404 });
    const now = new Date().toISOString();
    switch (`${request.method} ${action}`) {
      // Without an action the key ends in a space, as `DELETE /sandboxes/7` has nothing after the
      // id.
      case "DELETE ":
        this.sandboxes.delete(id);
        return new Response(null, { status: 204 });
      case "POST files":
        await sandbox.upload(await request.formData());
        return Response.json({});
      case "POST restart":
        sandbox.previewAuthToken = randomUUID();
        return Response.json(this.#describe(sandbox));
      case "POST share-links":
        return enveloped({
          sandboxId: id,
          shareLinkId: "link",
          url: `${this.#url}/shared/${id}`,
          expiresAt: now,
        });
      case "GET status":
        return enveloped({
          ...this.#describe(sandbox),
          status: "running",
          appStatus: "running",
          previewPort: 8080,
          syncRevision: sandbox.uploads.length,
          initialSyncCompleted: sandbox.uploads.length > 0,
          syncAgentHealthy: true,
          createdAt: now,
          lastActiveAt: now,
          lastSuccessfulSyncAt: now,
          expiresAt: now,
          terminationReason: null,
          lastErrorCode: null,
          lastErrorMessage: null,
        });
      case "GET logs":
        return sandbox.openLog();
      default:
        return sandbox.preview(request, rest.join("/"));
    }
  }

  #describe({ id, previewAuthToken }: Sandbox) {
    return { sandboxId: id, previewUrl: `${this.#url}/sandboxes/${id}/preview/`, previewAuthToken };
  }
}

const enveloped = (responseObject: object) =>
  Response.json({ success: true, message: "OK", responseObject, statusCode: 200 });
